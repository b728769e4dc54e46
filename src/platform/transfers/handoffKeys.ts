/** A text encrypted for one other device. */
export interface SealedText {
  approverPublicKey: string;
  iv: string;
  ciphertext: string;
}

const CURVE = { name: 'ECDH', namedCurve: 'P-256' };
const encode = (text: string) => new TextEncoder().encode(text);

const toText = (bytes: ArrayBuffer | Uint8Array) => btoa(String.fromCharCode(...new Uint8Array(bytes)));
const toBytes = (text: string) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));

/** Key pairs that wait for a sealed text, by `keyId`. Their private keys are not extractable. */
const waiting = new Map<string, CryptoKeyPair>();

async function publicText({ publicKey }: CryptoKeyPair): Promise<string> {
  return toText(await crypto.subtle.exportKey('raw', publicKey));
}

/** Derives the encryption key of one request from this device's key pair and the other one's public key. */
async function sharedKey(own: CryptoKeyPair, otherPublic: string, requestId: string): Promise<CryptoKey> {
  const other = await crypto.subtle.importKey('raw', toBytes(otherPublic), CURVE, false, []);
  const secret = await crypto.subtle.deriveBits({ name: 'ECDH', public: other }, own.privateKey, 256);
  const material = await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveKey']);
  const purpose = { name: 'HKDF', hash: 'SHA-256', salt: encode(requestId), info: encode('kinzo sign-in hand-off') };
  return crypto.subtle.deriveKey(purpose, material, { name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
}

const cipher = (iv: Uint8Array<ArrayBuffer>, requestId: string) => ({
  name: 'AES-GCM',
  iv,
  additionalData: encode(requestId),
});

/** End-to-end encryption for passing a sign-in to another device through a backend that must not read it. */
export const handoffKeys = {
  async handoffNewKey(): Promise<{ keyId: string; publicKey: string }> {
    const pair = await crypto.subtle.generateKey(CURVE, false, ['deriveBits']);
    const keyId = crypto.randomUUID();
    waiting.set(keyId, pair);
    return { keyId, publicKey: await publicText(pair) };
  },

  async handoffSeal(requesterPublicKey: string, requestId: string, text: string): Promise<SealedText> {
    const pair = await crypto.subtle.generateKey(CURVE, false, ['deriveBits']);
    const key = await sharedKey(pair, requesterPublicKey, requestId);
    const iv = crypto.getRandomValues(new Uint8Array(12));
    const ciphertext = await crypto.subtle.encrypt(cipher(iv, requestId), key, encode(text));
    return { approverPublicKey: await publicText(pair), iv: toText(iv), ciphertext: toText(ciphertext) };
  },

  /** Rejects any text that was not sealed for this request and this key. Each key opens a single text. */
  async handoffOpen(
    keyId: string,
    approverPublicKey: string,
    requestId: string,
    iv: string,
    ciphertext: string,
  ): Promise<string> {
    const pair = waiting.get(keyId);
    if (!pair) throw new Error('The key is gone');
    const key = await sharedKey(pair, approverPublicKey, requestId);
    const text = await crypto.subtle.decrypt(cipher(toBytes(iv), requestId), key, toBytes(ciphertext));
    waiting.delete(keyId);
    return new TextDecoder().decode(text);
  },

  async handoffForget(keyId: string): Promise<void> {
    waiting.delete(keyId);
  },
};
