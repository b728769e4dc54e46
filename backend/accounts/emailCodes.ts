import { randomInt } from 'node:crypto';
import type { Clock } from '../clock';
import { randomCode } from '../friends/friendCodes';
import { refusal } from '../http/refusal';
import type { Store } from '../store/store';

interface EmailCode {
  code: string;
  sentAt: number;
  triesLeft: number;
}

export type SendMail = (mail: { to: string; code: string }) => void;

const CODE_LIFE = 15 * 60_000;
const BETWEEN_CODES = 60_000;
const MOST_PASSWORD_CODES = 20;

export type EmailCodes = ReturnType<typeof createEmailCodes>;

/** The codes that show that somebody reads an account's e-mail. */
export function createEmailCodes(store: Store, clock: Clock, sendMail: SendMail) {
  /** Six digits that confirm the address. Only the account itself can ask for them and try them. */
  const codes = store.table<EmailCode>('emailCodes');
  /** When codes for a new password were sent. Anybody can ask for them, so none ends another, and nobody can guess them. */
  const passwordCodes = store.table<number>('passwordCodes');
  const isOld = (sentAt: number) => clock.now() - sentAt > CODE_LIFE;

  function send(accountId: string, to: string) {
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    codes.set(accountId, 'email', { code, sentAt: clock.now(), triesLeft: 5 });
    sendMail({ to, code });
  }

  return {
    send,

    /** Returns the seconds until the next one may be asked for. */
    sendAgain(accountId: string, to: string): number {
      const last = codes.get(accountId, 'email');
      const wait = last ? Math.ceil((last.sentAt + BETWEEN_CODES - clock.now()) / 1000) : 0;
      if (wait > 0) {
        const more = { code: 'VERIFICATION_RESEND_COOLDOWN', retryAfterSeconds: wait };
        throw refusal(429, 'pleaseWaitBeforeRequestingAnotherCode', more, { 'Retry-After': String(wait) });
      }
      send(accountId, to);
      return BETWEEN_CODES / 1000;
    },

    /** Refuses a wrong or old code. After five wrong ones only a new code helps. */
    use(accountId: string, code: string) {
      const sent = codes.get(accountId, 'email');
      if (!/^\d{6}$/.test(code)) throw refusal(400, 'aValid6DigitCodeIs');
      if (!sent || sent.triesLeft === 0 || isOld(sent.sentAt)) {
        throw refusal(400, 'invalidOrExpiredVerificationCode');
      }
      if (sent.code !== code) {
        codes.set(accountId, 'email', { ...sent, triesLeft: sent.triesLeft - 1 });
        throw refusal(400, 'invalidOrExpiredVerificationCode');
      }
      codes.delete(accountId, 'email');
    },

    sendForPassword(accountId: string, to: string) {
      const sent = passwordCodes.of(accountId);
      for (const [code, sentAt] of [...sent]) if (isOld(sentAt)) passwordCodes.delete(accountId, code);
      const latest = [...sent.keys()].at(-1);
      const code = latest && sent.size >= MOST_PASSWORD_CODES ? latest : randomCode(8);
      // Sent again, it is valid anew.
      passwordCodes.set(accountId, code, clock.now());
      sendMail({ to, code });
    },

    redeemForPassword(accountId: string, typed: string) {
      // It may have been read out, and written down in groups.
      const code = typed.toUpperCase().replace(/[\s-]/g, '');
      const sentAt = passwordCodes.get(accountId, code);
      if (sentAt === undefined || isOld(sentAt)) throw refusal(400, 'invalidOrExpiredVerificationCode');
      for (const sent of [...passwordCodes.of(accountId).keys()]) passwordCodes.delete(accountId, sent);
    },
  };
}
