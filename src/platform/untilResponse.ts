const RETRY_MS = 1000;

/** For what must reach the companion, be it away for a while. `ask` fails only when it does not answer. */
export async function untilResponse<Result>(ask: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await ask();
    } catch {
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }
}
