import { expect, test } from 'vitest';
import { isSecret, keepSecret } from './secrets';

test('aborted checks are skipped, so that the next one runs sooner', async () => {
  const kept = await keepSecret('1234');
  const caller = new AbortController();
  const gone = Promise.allSettled(Array.from({ length: 100 }, () => isSecret('0000', kept, caller.signal)));
  caller.abort();
  expect(await isSecret('1234', kept)).toBe(true);
  expect((await gone).filter(({ status }) => status === 'fulfilled').length).toBeLessThan(5);
});
