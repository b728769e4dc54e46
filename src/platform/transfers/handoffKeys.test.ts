import { expect, test } from 'vitest';
import { handoffKeys } from './handoffKeys';

const { handoffNewKey, handoffSeal, handoffOpen } = handoffKeys;

test('a sealed sign-in can be opened once, by its request and its key only', async () => {
  const asking = await handoffNewKey();
  const other = await handoffNewKey();
  const payload = JSON.stringify({ token: 'geheim, ключ' });
  const { approverPublicKey, iv, ciphertext } = await handoffSeal(asking.publicKey, 'request 1', payload);
  const open = (keyId: string, requestId: string, text = ciphertext) =>
    handoffOpen(keyId, approverPublicKey, requestId, iv, text);

  const altered = (ciphertext.startsWith('A') ? 'B' : 'A') + ciphertext.slice(1);
  await expect(open(asking.keyId, 'request 2')).rejects.toThrow();
  await expect(open(other.keyId, 'request 1')).rejects.toThrow();
  await expect(open(asking.keyId, 'request 1', altered)).rejects.toThrow();
  expect(await open(asking.keyId, 'request 1')).toBe(payload);
  await expect(open(asking.keyId, 'request 1')).rejects.toThrow('The key is gone');
});
