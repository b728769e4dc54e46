/** The stored data can't be used. The message is for the user, and says what to do. */
export class UnusableDataError extends Error {}
