// How long the player waits for a source, in milliseconds and in the order in which it comes to it.

/** Before the start. A host that sends nothing causes no error of its own, and after so long it never will send. */
export const NEVER_STARTS_MS = 30_000;
export const STARTUP_CHECK_MS = 5000;

/** Until an error is shown: the view may recover by itself, or the device notice that it has gone offline. */
export const ERROR_FINAL_DELAY_MS = 2000;
/** For the add-on's sign of life that may explain the error. The viewer has long begun to read. */
export const ADDON_PROBE_MS = 6000;

/** So long without movement, a film stands still. Less is a moment's data. */
export const STILL_MS = 2000;
/**
 * Until a film that stands still is opened again, longer from one try to the next. A view that is silent may still go on
 * by itself, and loses its place in the host's queue when it is opened anew.
 */
export const STUCK_MS = 20_000;
export const MAX_STUCK_GAP_MS = 60_000;
/** One that has failed does not, so the host is asked again soon. */
export const RETRY_MS = 2000;
export const MAX_RETRY_GAP_MS = 10_000;
/** Some tries. A host that is still silent then may have gone for good, and the viewer is offered the other sources. */
export const OFFERS_OTHERS_AFTER_MS = 20_000;
