import { randomInt } from 'node:crypto';
import type { Clock } from '../clock';
import { randomCode } from '../friends/friendCodes';
import { httpError } from '../http/httpError';
import { createThrottle } from '../http/throttle';
import type { Store } from '../store/store';

interface EmailCode {
  code: string;
  sentAt: number;
  triesLeft: number;
}

export type SendMail = (mail: { to: string; code: string }) => void;

const CODE_LIFE_MS = 15 * 60_000;
const BETWEEN_CODES_MS = 60_000;
const MAX_PASSWORD_CODES = 20;
const PASSWORD_CODE_LENGTH = 8;
/**
 * Limits wrong codes per network address, since each new account, and each new code, brings further tries. The limit is
 * high enough for the typing errors of a family, which shares one address.
 */
const WRONG_CODES = { limit: 30, windowMs: 3_600_000 };

export type EmailCodes = ReturnType<typeof createEmailCodes>;

/** Codes that prove access to an account's email address. */
export function createEmailCodes(store: Store, clock: Clock, sendMail: SendMail) {
  /** Six-digit codes that confirm the address. Only the signed-in account can request and try them. */
  const codes = store.table<EmailCode>('emailCodes');
  /**
   * Codes for a new password, with the time when each was sent. Anyone can request them, so a new code doesn't
   * invalidate earlier ones, and they are too long to be guessed.
   */
  const passwordCodes = store.table<number>('passwordCodes');
  const wrongCodes = createThrottle(clock, WRONG_CODES);
  const isOld = (sentAt: number) => clock.now() - sentAt > CODE_LIFE_MS;

  function send(accountId: string, to: string) {
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    codes.set(accountId, 'email', { code, sentAt: clock.now(), triesLeft: 5 });
    sendMail({ to, code });
  }

  return {
    send,

    /** Returns the seconds until another code may be requested. */
    sendAgain(accountId: string, to: string): number {
      const last = codes.get(accountId, 'email');
      const wait = last ? Math.ceil((last.sentAt + BETWEEN_CODES_MS - clock.now()) / 1000) : 0;
      if (wait > 0) {
        const more = { code: 'VERIFICATION_RESEND_COOLDOWN', retryAfterSeconds: wait };
        throw httpError(429, 'pleaseWaitBeforeRequestingAnotherCode', more, { 'Retry-After': String(wait) });
      }
      send(accountId, to);
      return BETWEEN_CODES_MS / 1000;
    },

    /**
     * Throws if the code is wrong or expired. After five wrong tries, only a new code works. `from` is the caller's
     * network address.
     */
    use(accountId: string, code: string, from: string) {
      const sent = codes.get(accountId, 'email');
      if (!/^\d{6}$/.test(code)) throw httpError(400, 'aValid6DigitCodeIs');
      if (!sent || sent.triesLeft === 0 || isOld(sent.sentAt)) {
        throw httpError(400, 'invalidOrExpiredVerificationCode');
      }
      wrongCodes.check(from);
      if (sent.code !== code) {
        wrongCodes.count(from);
        codes.set(accountId, 'email', { ...sent, triesLeft: sent.triesLeft - 1 });
        throw httpError(400, 'invalidOrExpiredVerificationCode');
      }
      codes.delete(accountId, 'email');
    },

    sendForPassword(accountId: string, to: string) {
      const sent = passwordCodes.of(accountId);
      for (const [code, sentAt] of [...sent]) if (isOld(sentAt)) passwordCodes.delete(accountId, code);
      const latest = [...sent.keys()].at(-1);
      const code = latest && sent.size >= MAX_PASSWORD_CODES ? latest : randomCode(PASSWORD_CODE_LENGTH);
      // Sending a code again renews its validity.
      passwordCodes.set(accountId, code, clock.now());
      sendMail({ to, code });
    },

    redeemForPassword(accountId: string, typed: string) {
      // Users may type the code in lower case and in groups, or paste the line that ends with it.
      const code = typed.toUpperCase().replace(/[\s-]/g, '').slice(-PASSWORD_CODE_LENGTH);
      const sentAt = passwordCodes.get(accountId, code);
      if (sentAt === undefined || isOld(sentAt)) throw httpError(400, 'invalidOrExpiredVerificationCode');
      for (const sent of [...passwordCodes.of(accountId).keys()]) passwordCodes.delete(accountId, sent);
    },
  };
}
