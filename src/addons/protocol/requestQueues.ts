import { HttpFailure } from '#/platform/http';

const USUAL_LIMIT = 6;
const SILENT_LIMIT = 2;
const BUSY_LIMIT = 1;
/** While this many requests are running in all queues together, each queue is limited to `BUSY_LIMIT`. */
const BUSY_TOTAL = 16;
/** After this long without data, an add-on counts as silent. */
const SILENT_AFTER_MS = 2000;

interface Queue {
  running: number;
  /** Each callback starts one request. */
  waiting: (() => void)[];
  /** Start of the current period without data. Null while no request is running, unless the last one timed out. */
  silentSince: number | null;
  /** When data last arrived, or a request last ended. */
  receivedAt: number;
  /** Number of responses that are arriving. */
  receiving: number;
}

interface Timeouts {
  timeoutMs: number;
  signal?: AbortSignal;
}

function limitOf({ silentSince }: Queue, runningInAll: number): number {
  if (runningInAll >= BUSY_TOTAL) return BUSY_LIMIT;
  const isSilent = silentSince !== null && Date.now() - silentSince > SILENT_AFTER_MS;
  return isSilent ? SILENT_LIMIT : USUAL_LIMIT;
}

/** The rest of a request's timeout, which restarts whenever the queue receives data. */
const remainingMs = (queue: Queue, timeoutMs: number, asked: number) =>
  timeoutMs - (Date.now() - Math.max(asked, queue.receivedAt));

function waitInQueue(queue: Queue, { timeoutMs, signal }: Timeouts): Promise<void> {
  return new Promise((resolve, reject) => {
    const asked = Date.now();
    const start = () => {
      end();
      resolve();
    };
    const leave = (failure: HttpFailure) => {
      end();
      queue.waiting = queue.waiting.filter((one) => one !== start);
      reject(failure);
    };
    const giveUp = () => leave(new HttpFailure('aborted', 'The request was given up'));
    const check = () => {
      const left = remainingMs(queue, timeoutMs, asked);
      if (left > 0) timer = setTimeout(check, left);
      else leave(new HttpFailure('timeout', `No turn within ${timeoutMs} ms`));
    };
    let timer = setTimeout(check, timeoutMs);
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', giveUp);
    };
    signal?.addEventListener('abort', giveUp);
    queue.waiting.push(start);
  });
}

/**
 * Limits the parallel requests to an add-on, and more so while it is silent or many other requests are running. The
 * device has few connections, and add-ons that never respond would soon occupy them all. Waiting for a silent add-on
 * counts towards a request's timeout.
 */
export function createRequestQueues() {
  const queues = new Map<string, Queue>();
  let runningInAll = 0;

  const hasRoom = (queue: Queue) => queue.running < limitOf(queue, runningInAll);
  const count = (queue: Queue, change: 1 | -1) => {
    queue.running += change;
    runningInAll += change;
  };

  async function enqueue<Result>(
    name: string,
    timeout: Timeouts,
    send: (timeoutMs: number, onProgress: () => void) => Promise<Result>,
  ): Promise<Result> {
    const queue = queues.get(name) ?? { running: 0, waiting: [], silentSince: null, receivedAt: 0, receiving: 0 };
    queues.set(name, queue);
    const asked = Date.now();
    if (hasRoom(queue)) count(queue, 1);
    else await waitInQueue(queue, timeout);
    queue.silentSince ??= Date.now();
    const markReceived = () => {
      queue.receivedAt = Date.now();
      queue.silentSince = queue.receivedAt;
    };
    let [isTimeout, hasBegun] = [false, false];
    const onProgress = () => {
      if (!hasBegun) queue.receiving += 1;
      hasBegun = true;
      markReceived();
    };
    try {
      return await send(remainingMs(queue, timeout.timeoutMs, asked), onProgress);
    } catch (error) {
      isTimeout = error instanceof HttpFailure && error.kind === 'timeout';
      throw error;
    } finally {
      count(queue, -1);
      if (hasBegun) queue.receiving -= 1;
      if (!isTimeout) {
        markReceived();
        if (queue.running === 0) queue.silentSince = null;
      }
      // Requests in other queues may have waited for the total to fall. Add-ons that respond come first.
      for (const next of [...queues.values()].sort((a, b) => b.receivedAt - a.receivedAt)) {
        while (next.waiting.length > 0 && hasRoom(next)) {
          count(next, 1);
          next.waiting.shift()?.();
        }
      }
      if (queue.running === 0 && queue.silentSince === null) queues.delete(name);
    }
  }

  return {
    enqueue,
    /** Whether a response is arriving right now. */
    isReceiving(name: string): boolean {
      const queue = queues.get(name);
      return queue !== undefined && queue.receiving > 0 && Date.now() - queue.receivedAt < SILENT_AFTER_MS;
    },
  };
}
