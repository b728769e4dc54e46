/** A task that depends on inputs. When one of them changes, the task is aborted and started again. */
export function createKeyedTask() {
  let current: { inputs: readonly unknown[]; control: AbortController } | undefined;

  function stop(): void {
    const ended = current;
    current = undefined;
    ended?.control.abort();
  }

  return {
    stop,
    run(inputs: readonly unknown[], start: (signal: AbortSignal) => unknown): void {
      if (current?.inputs.every((input, index) => Object.is(input, inputs[index]))) return;
      stop();
      current = { inputs, control: new AbortController() };
      start(current.control.signal);
    },
  };
}

export const onAbort = (signal: AbortSignal, end: () => void): void => signal.addEventListener('abort', end);
