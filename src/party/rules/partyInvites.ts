import { orRestartHint } from '#/core/requests/restartHint';
import { asRecord } from '#/core/values/records';
import { t } from '#/i18n/messages';

export type InviteOutcome = { kind: 'sent'; approvalRequired: boolean } | { kind: 'failed'; message: string };
/** "waiting": sent, but the host must still approve the friend. */
export type InviteState = 'sending' | 'waiting' | 'sent';

export function inviteOutcome(response: unknown): InviteOutcome {
  const { error, success, approvalRequired } = asRecord(response);
  if (typeof error === 'string' && error.trim()) return { kind: 'failed', message: error.trim() };
  if (success === true) return { kind: 'sent', approvalRequired: approvalRequired === true };
  return { kind: 'failed', message: orRestartHint(t('No answer from the server. Try again in a moment.')) };
}

/** An empty name means that the backend invites the user back after their page was closed during a party. */
export const invitedText = (fromUsername: string): string =>
  fromUsername ? t('{fromUsername} invited you', { fromUsername }) : t('You left this party');

export const inviteSentText = (username: string, approvalRequired: boolean, isHost: boolean): string =>
  approvalRequired && !isHost
    ? t('Invited {username}. The host lets them in when they arrive.', { username })
    : t('Invited {username} to the party.', { username });

export function inviteRowLabel(state: InviteState | null | undefined, inParty: boolean): string {
  if (inParty) return t('In party');
  if (state === 'sending') return t('Sending');
  if (state === 'waiting') return t('Host approves');
  return state === 'sent' ? t('Invited') : t('Invite');
}
