import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { startHost, stopHosts } from '../../tests/support/companionHttp';

// Hoisted above the imports, since `http.ts` reads the companion's address when it loads.
const httpRequest = await vi.hoisted(async () =>
  (await import('../../tests/support/companionHttp')).startCompanionHttp(),
);

afterEach(() => void vi.useRealTimers());
afterAll(stopHosts);

test('a response may take any time while data arrives, and times out when it nearly stops', async () => {
  let response: ServerResponse | undefined;
  const url = await startHost((_, given) => {
    response = given;
    given.write('0');
  });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let received = 0;
  const request = httpRequest({ url, timeoutMs: 1000, onProgress: () => ++received });
  const failure = request.catch((error) => error);
  // `received` also counts the start of the response.
  const untilResponse = async (pieces: number) => {
    while (received < pieces) await wait(10);
  };
  for (const [piece, bytes] of [512, 512, 1].entries()) {
    await untilResponse(piece + 2);
    vi.advanceTimersByTime(900);
    response!.write('0'.repeat(bytes));
  }
  await untilResponse(5);
  vi.advanceTimersByTime(200);
  expect(await failure).toMatchObject({ kind: 'timeout' });
});

test('an upload may take any time, and times out when no response follows', async () => {
  const timeoutMs = 3000;
  const url = await startHost(async (request, response) => {
    let size = 0;
    for await (const chunk of request) {
      const before = size;
      size += chunk.length;
      if (size >> 22 > before >> 22) await wait(500);
    }
    if (request.url === '/heard') response.end(String(size));
  });
  const body = new Uint8Array(40 * 1024 * 1024);
  const began = performance.now();
  const [taken, silent] = await Promise.allSettled([
    httpRequest({ url: `${url}/heard`, method: 'POST', body, timeoutMs }).then((response) => response.text()),
    httpRequest({ url, method: 'POST', body: 'x', timeoutMs }),
  ]);
  expect(taken).toMatchObject({ value: String(body.length) });
  expect(performance.now() - began).toBeGreaterThan(timeoutMs);
  expect(silent).toMatchObject({ reason: { reason: 'timeout' } });
});
