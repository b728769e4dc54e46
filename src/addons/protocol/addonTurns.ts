import { HttpFailure } from '#/platform/http';

const USUAL_LIMIT = 6;
const LIMIT_IN_SILENCE = 2;
const LIMIT_IN_A_CROWD = 1;
/** So many requests to all add-ons together. */
const CROWD = 16;
/** An add-on that answers nothing for so long may never do. */
const TIMEOUT_MS = 2000;

interface Line {
  underWay: number;
  /** Each starts one request. */
  waiting: (() => void)[];
  /** Since when requests are out without any sign of an answer; it stays when they were given up. Null when nothing is owed. */
  silentSince: number | null;
  /** When a part of an answer came last, or an end of one. */
  receivedAt: number;
  /** Answers that have begun and are not all there yet. */
  comingIn: number;
}

interface Timeouts {
  /** The longest silence. */
  timeoutMs: number;
  signal?: AbortSignal | undefined;
}

function limitOf({ silentSince }: Line, underWayInAll: number): number {
  if (underWayInAll >= CROWD) return LIMIT_IN_A_CROWD;
  const isSilent = silentSince !== null && Date.now() - silentSince > TIMEOUT_MS;
  return isSilent ? LIMIT_IN_SILENCE : USUAL_LIMIT;
}

/** What is left of a request's patience: while the add-on still answers those before it, all of it. */
const leftOf = (line: Line, timeoutMs: number, asked: number) =>
  timeoutMs - (Date.now() - Math.max(asked, line.receivedAt));

function untilTurn(line: Line, { timeoutMs, signal }: Timeouts): Promise<void> {
  return new Promise((resolve, reject) => {
    const asked = Date.now();
    const start = () => {
      end();
      resolve();
    };
    const leave = (failure: HttpFailure) => {
      end();
      line.waiting = line.waiting.filter((one) => one !== start);
      reject(failure);
    };
    const giveUp = () => leave(new HttpFailure('aborted', 'The request was given up'));
    const look = () => {
      const left = leftOf(line, timeoutMs, asked);
      if (left > 0) timer = setTimeout(look, left);
      else leave(new HttpFailure('timeout', `No turn within ${timeoutMs} ms`));
    };
    let timer = setTimeout(look, timeoutMs);
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', giveUp);
    };
    signal?.addEventListener('abort', giveUp);
    line.waiting.push(start);
  });
}

/**
 * Lets the requests to one add-on go a few at a time, and fewer still while it is silent or many others are asked. The
 * device keeps only so many connections, and a handful of add-ons that take requests and never answer would soon hold
 * them all. Waiting for one that is silent counts towards a request's time-out.
 */
export function createAddonTurns() {
  const lines = new Map<string, Line>();
  let underWayInAll = 0;

  const hasRoom = (line: Line) => line.underWay < limitOf(line, underWayInAll);
  const count = (line: Line, change: 1 | -1) => {
    line.underWay += change;
    underWayInAll += change;
  };

  async function inTurn<Result>(
    name: string,
    timeout: Timeouts,
    send: (timeoutMs: number, onProgress: () => void) => Promise<Result>,
  ): Promise<Result> {
    const line = lines.get(name) ?? { underWay: 0, waiting: [], silentSince: null, receivedAt: 0, comingIn: 0 };
    lines.set(name, line);
    const asked = Date.now();
    if (hasRoom(line)) count(line, 1);
    else await untilTurn(line, timeout);
    line.silentSince ??= Date.now();
    const hear = () => {
      line.receivedAt = Date.now();
      line.silentSince = line.receivedAt;
    };
    let [isTimeout, hasBegun] = [false, false];
    const onProgress = () => {
      if (!hasBegun) line.comingIn += 1;
      hasBegun = true;
      hear();
    };
    try {
      return await send(leftOf(line, timeout.timeoutMs, asked), onProgress);
    } catch (error) {
      isTimeout = error instanceof HttpFailure && error.kind === 'timeout';
      throw error;
    } finally {
      count(line, -1);
      if (hasBegun) line.comingIn -= 1;
      if (!isTimeout) {
        hear();
        if (line.underWay === 0) line.silentSince = null;
      }
      while (line.waiting.length > 0 && hasRoom(line)) {
        count(line, 1);
        line.waiting.shift()?.();
      }
      if (line.underWay === 0 && line.silentSince === null) lines.delete(name);
    }
  }

  return {
    inTurn,
    /** Whether an answer is coming in. One that has ended says nothing of the next. */
    isAnswering(name: string): boolean {
      const line = lines.get(name);
      return line !== undefined && line.comingIn > 0 && Date.now() - line.receivedAt < TIMEOUT_MS;
    },
  };
}
