// When the account is asked again, in milliseconds. Whatever else could not ask or send has no delay of its own: it waits
// for the signal of `backendOnline`.

/** After a change here, so that further ones go with it. */
export const SYNC_DEBOUNCE_MS = 2000;
/** Between the starts of two rounds of the library: several pieces of news at once are one reason. */
export const LIBRARY_GAP_MS = 10_000;

/** The backend was away for a moment, and somebody waits for the answer. */
export const TRANSIENT_RETRY_MS = 750;
/** The account asks for patience and does not say how much, which doubles with each try. */
export const RATE_LIMIT_WAIT_MS = 1500;
/** It may ask for more than a write can wait. */
export const LONGEST_RATE_LIMIT_WAIT_MS = 8000;
/** After the second refusal of the same thing. It doubles, as the account would mostly say the same again. */
export const REFUSED_WAIT_MS = 600_000;

/** The signal after a failure. The delay doubles, as an account that stays away is soon asked by all devices at once. */
export const REACH_FIRST_DELAY_MS = 2000;
export const REACH_LAST_DELAY_MS = 60_000;

/** The live line after it has ended. It doubles as well, and less far: without the line nothing is heard of others. */
export const SOCKET_FIRST_DELAY_MS = 1000;
export const SOCKET_LONGEST_DELAY_MS = 20_000;
/** Something between the two ends may close a line on which nothing is said. */
export const SOCKET_KEEP_ALIVE_MS = 25_000;
/** The changes themselves, for news that the line has lost. */
export const CHANGES_POLL_MS = 30_000;
