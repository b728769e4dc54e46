import { HttpFailure } from '#/platform/http';

const USUAL_LIMIT = 6;
const LIMIT_AFTER_SILENCE = 2;

interface Line {
  underWay: number;
  /** Each starts one request. */
  waiting: (() => void)[];
  /** When it last answered anything. */
  heardAt: number;
  isSilent: boolean;
}

interface Patience {
  timeoutMs: number;
  signal?: AbortSignal | undefined;
}

/**
 * Lets the requests to one add-on go a few at a time. The device keeps only so many connections, and a handful of add-ons
 * that take requests and never answer would soon hold them all; so whoever left a request without an answer gets fewer
 * still, until it is heard again. Waiting counts towards the request's time-out.
 */
export function createAddonTurns() {
  const lines = new Map<string, Line>();

  const hasRoom = (line: Line) => line.underWay < (line.isSilent ? LIMIT_AFTER_SILENCE : USUAL_LIMIT);

  function untilTurn(line: Line, { timeoutMs, signal }: Patience): Promise<void> {
    return new Promise((resolve, reject) => {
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
      const timer = setTimeout(() => leave(new HttpFailure('timeout', `No turn within ${timeoutMs} ms`)), timeoutMs);
      const end = () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', giveUp);
      };
      signal?.addEventListener('abort', giveUp);
      line.waiting.push(start);
    });
  }

  function leaveLine(name: string, line: Line): void {
    line.underWay -= 1;
    while (hasRoom(line) && line.waiting.length > 0) {
      line.underWay += 1;
      line.waiting.shift()?.();
    }
    if (line.underWay === 0 && !line.isSilent) lines.delete(name);
  }

  return async function inTurn<Answer>(
    name: string,
    patience: Patience,
    send: (timeoutMs: number) => Promise<Answer>,
  ): Promise<Answer> {
    const line = lines.get(name) ?? { underWay: 0, waiting: [], heardAt: 0, isSilent: false };
    lines.set(name, line);
    const asked = Date.now();
    if (hasRoom(line)) line.underWay += 1;
    else await untilTurn(line, patience);
    const sent = Date.now();
    try {
      const answer = await send(patience.timeoutMs - (sent - asked));
      line.heardAt = Date.now();
      line.isSilent = false;
      return answer;
    } catch (error) {
      if (error instanceof HttpFailure && error.kind === 'timeout' && line.heardAt < sent) line.isSilent = true;
      throw error;
    } finally {
      leaveLine(name, line);
    }
  };
}
