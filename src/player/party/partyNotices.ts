import { t } from '#/i18n/messages';
import type { PartyMember } from '#/party/partyProtocol';
import type { RoomState } from '#/party/state/roomState';
import { namesOf } from '#/party/timing/partyTiming';

/** Tells which connection is lost. Null while both the member and the host are connected. */
export function lostConnectionText({
  connectionLost,
  hostConnected,
}: Pick<RoomState, 'connectionLost' | 'hostConnected'>) {
  if (connectionLost) return t('Connection lost. Reconnecting...');
  return hostConnected ? null : t('Host disconnected. Waiting for them to return.');
}

/** Text while the room waits for stalled members. Never contains the member's own name. */
export function holdNoticeText(
  stalledUserIds: readonly string[],
  participants: readonly Pick<PartyMember, 'userId' | 'username'>[],
  myUserId: string | null,
): string | null {
  if (stalledUserIds.length === 0) return null;
  const others = stalledUserIds.filter((id) => id !== myUserId);
  if (others.length === 0) return t('Catching up…');
  const names = namesOf(others, participants);
  const [one, other] = names;
  if (!one) return t('Waiting for someone to catch up…');
  if (!other) return t('Waiting for {name} to catch up…', { name: one });
  return names.length > 2
    ? t('Waiting for {n} people to catch up…', { n: String(names.length) })
    : t('Waiting for {one} and {other} to catch up…', { one, other });
}

export function runtimeNoticeText(match: 'same' | 'different' | 'unknown'): string | null {
  if (match === 'unknown') return null;
  return match === 'same'
    ? t('Same length as the host. You should stay in step.')
    : t('Different cut from the host: you may drift a few seconds. You can pick another source.');
}
