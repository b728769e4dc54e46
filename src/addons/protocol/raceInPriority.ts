export interface PriorityWin<Value> {
  value: Value;
  /** The winning task's position in the list. */
  index: number;
  /** Whether earlier tasks in the list were still pending at the end of the grace period. */
  viaGrace: boolean;
}

type Task<Value> = (signal: AbortSignal) => Promise<Value | null | undefined>;
type Slot<Value> = { state: 'pending' } | { state: 'empty' } | { state: 'filled'; value: Value };

/**
 * Runs all tasks in parallel and returns the value of the first one in the list that has any. Once a later task has a
 * value, those before it get `graceMs` more. When a task has won, the others are aborted. Returns null if no task has a
 * value. Never throws.
 */
export function raceInPriority<Value>(
  tasks: readonly Task<Value>[],
  graceMs: number,
): Promise<PriorityWin<Value> | null> {
  return new Promise((resolve) => {
    const slots: Slot<Value>[] = tasks.map(() => ({ state: 'pending' }));
    const controls = tasks.map(() => new AbortController());
    let grace: ReturnType<typeof setTimeout> | undefined;
    let isSettled = false;

    function settle(win: PriorityWin<Value> | null): void {
      isSettled = true;
      clearTimeout(grace);
      controls.forEach((control, index) => {
        if (index !== win?.index) control.abort();
      });
      resolve(win);
    }

    function winnerAt(index: number, viaGrace: boolean): void {
      const slot = slots[index];
      if (slot?.state === 'filled') settle({ value: slot.value, index, viaGrace });
    }

    const firstFilled = () => slots.findIndex(({ state }) => state === 'filled');

    function evaluate(): void {
      if (isSettled) return;
      const filled = firstFilled();
      const pending = slots.findIndex(({ state }) => state === 'pending');
      if (filled >= 0 && (pending < 0 || filled < pending)) winnerAt(filled, false);
      else if (pending < 0) settle(null);
      else if (filled >= 0) grace ??= setTimeout(() => winnerAt(firstFilled(), true), graceMs);
    }

    async function run(task: Task<Value>, index: number): Promise<void> {
      let value: Value | null | undefined;
      try {
        value = await task(controls[index]!.signal);
      } catch {
        // A failed task counts as one without a value.
      }
      slots[index] = value == null ? { state: 'empty' } : { state: 'filled', value };
      evaluate();
    }

    tasks.forEach(run);
    evaluate();
  });
}
