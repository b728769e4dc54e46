const RETRY_MS = 1000;

/** For what must reach the companion, be it away for a while. `ask` fails only when it does not answer. */
export async function untilHeard<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await ask();
    } catch {
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }
}
