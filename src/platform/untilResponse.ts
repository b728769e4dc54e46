const RETRY_MS = 1000;

/** Retries `ask` every second until the companion responds. `ask` may reject only if there was no response. */
export async function untilResponse<Result>(ask: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await ask();
    } catch {
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }
}
