// Delays of requests to the backend. Failed requests without a delay here are repeated when `backendOnline` emits.

/** Delay before a local change is sent, so that further changes are sent with it. */
export const SYNC_DEBOUNCE_MS = 2000;
/** Minimum time between the starts of two library syncs. */
export const LIBRARY_SYNC_THROTTLE_MS = 10_000;

/** Delay before the only retry of a request that failed because the backend was briefly unreachable. */
export const TRANSIENT_RETRY_MS = 750;
/** Delay after a 429 response without a retry time. Doubles with each retry. */
export const RATE_LIMIT_WAIT_MS = 1500;
/** Limits the retry time that a 429 response asks for. */
export const MAX_RATE_LIMIT_WAIT_MS = 8000;
/** Delay after the second refusal of the same request. Doubles with each further one. */
export const REFUSED_WAIT_MS = 600_000;

/** Retry delays of `backendOnline`. They double, so that devices don't flood a recovering backend. */
export const BACKEND_FIRST_DELAY_MS = 2000;
export const BACKEND_MAX_DELAY_MS = 60_000;

/** Reconnect delays of the sync socket. Their limit is low, since other devices' changes arrive through it. */
export const SOCKET_FIRST_DELAY_MS = 1000;
export const SOCKET_MAX_DELAY_MS = 20_000;
/** Time between messages that keep the sync socket open, since proxies may close an idle one. */
export const SOCKET_KEEP_ALIVE_MS = 25_000;
/** Time between polls for changes that the sync socket missed. */
export const CHANGES_POLL_MS = 30_000;
