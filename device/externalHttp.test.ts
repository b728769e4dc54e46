import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { withTimeout } from './externalHttp';

test('a timeout outlasts garbage collection', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const aborted = new Promise((resolve) => {
    withTimeout(new AbortController().signal, 100).addEventListener('abort', () => resolve('aborted'));
  });
  await wait(10);
  collectGarbage();
  expect(await Promise.race([aborted, wait(5000, 'still waiting')])).toBe('aborted');
});
