import { randomInt } from 'node:crypto';
import type { Clock } from '../clock';
import { Refusal, refusal } from '../http/refusal';
import type { Store } from '../store/store';

interface EmailCode {
  code: string;
  sentAt: number;
  triesLeft: number;
}

/** What a code is good for: to confirm the address, or to choose a new password. */
type Purpose = 'email' | 'password';

export type SendMail = (mail: { to: string; code: string }) => void;

const CODE_LIFE = 15 * 60_000;
const BETWEEN_CODES = 60_000;

export type EmailCodes = ReturnType<typeof createEmailCodes>;

/** The six digits that show that somebody reads an account's e-mail. */
export function createEmailCodes(store: Store, clock: Clock, sendMail: SendMail) {
  const codes = store.table<EmailCode>('emailCodes');

  function send(accountId: string, to: string, purpose: Purpose = 'email') {
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    codes.set(accountId, purpose, { code, sentAt: clock.now(), triesLeft: 5 });
    sendMail({ to, code });
  }

  return {
    send,

    /** Returns the seconds until the next one may be asked for. */
    sendAgain(accountId: string, to: string): number {
      const last = codes.get(accountId, 'email');
      const wait = last ? Math.ceil((last.sentAt + BETWEEN_CODES - clock.now()) / 1000) : 0;
      if (wait > 0) {
        const text = 'Please wait before requesting another code';
        throw new Refusal(
          429,
          {
            success: false,
            error: text,
            message: text,
            code: 'VERIFICATION_RESEND_COOLDOWN',
            retryAfterSeconds: wait,
          },
          { 'Retry-After': String(wait) },
        );
      }
      send(accountId, to);
      return BETWEEN_CODES / 1000;
    },

    /** Refuses a wrong or old code. After five wrong ones only a new code helps. */
    use(accountId: string, code: string, purpose: Purpose = 'email') {
      const sent = codes.get(accountId, purpose);
      if (!/^\d{6}$/.test(code)) throw refusal(400, 'aValid6DigitCodeIs');
      if (!sent || sent.triesLeft === 0 || clock.now() - sent.sentAt > CODE_LIFE) {
        throw refusal(400, 'invalidOrExpiredVerificationCode');
      }
      if (sent.code !== code) {
        codes.set(accountId, purpose, { ...sent, triesLeft: sent.triesLeft - 1 });
        throw refusal(400, 'invalidOrExpiredVerificationCode');
      }
      codes.delete(accountId, purpose);
    },
  };
}
