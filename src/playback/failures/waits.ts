// Timeouts of the player, in the order in which they apply.

/** An error is shown if a new source sends no data for this long, since a silent host causes no error event. */
export const START_TIMEOUT_MS = 30_000;
export const STARTUP_CHECK_MS = 5000;

/** Delay before an error is shown: the view may recover by itself, or the device may notice that it is offline. */
export const ERROR_FINAL_DELAY_MS = 2000;
/** Timeout for checking whether the add-on is down, while the error is already shown. */
export const ADDON_PROBE_TIMEOUT_MS = 6000;

/** A film whose position hasn't advanced for this long counts as stalled. */
export const STALLED_AFTER_MS = 2000;
/**
 * Delay before a stalled film is reopened, growing with each retry. The view may still recover by itself, while a new
 * request would go to the end of the host's queue. Longer timeouts of the film's requests have no effect while the
 * picture is frozen.
 */
export const STUCK_MS = 20_000;
export const MAX_STUCK_GAP_MS = 60_000;
/**
 * Delay before a failed view is reopened, growing with each retry. Shorter than `STUCK_MS`, since a failed view can't
 * recover by itself.
 */
export const RETRY_MS = 2000;
export const MAX_RETRY_GAP_MS = 10_000;
/** Links that expire last longer than this. If one fails sooner, the file is missing, and reopening it doesn't help. */
export const MIN_LINK_LIFE_MS = 60_000;
/** After reconnecting for this long, the viewer is offered other sources. */
export const OFFER_OTHER_SOURCES_AFTER_MS = 20_000;
