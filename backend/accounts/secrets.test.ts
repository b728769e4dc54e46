import { expect, test } from 'vitest';
import { hashSecret, verifySecret } from './secrets';

test('aborted checks are skipped, so that the next one runs sooner', async () => {
  const hashed = await hashSecret('1234');
  const caller = new AbortController();
  const gone = Promise.allSettled(Array.from({ length: 100 }, () => verifySecret('0000', hashed, caller.signal)));
  caller.abort();
  expect(await verifySecret('1234', hashed)).toBe(true);
  expect((await gone).filter(({ status }) => status === 'fulfilled').length).toBeLessThan(5);
});
