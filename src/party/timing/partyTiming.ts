import { t } from '#/i18n/messages';
import type { MatchReason, PartyMember } from '../partyProtocol';

export const READY_POSITION_TOLERANCE_SEC = 0.5;
export const READY_BUFFER_AHEAD_SEC = 2;
export const RELEASE_PLAY_ONLY_SEC = 0.3;
const HOLD_FRAME_TOLERANCE_SEC = 0.05;
const LATE_RELEASE_MS = 300;
/** Tolerance for floating-point errors, such as 0.1 + 0.2 > 0.3. */
const ROUNDING = 1e-9;

interface ReadinessProbe {
  loaded?: boolean;
  position: number;
  armPosition: number;
  buffering: boolean;
  /** Seconds buffered beyond `armPosition`. */
  bufferedAhead: number;
  hasRenderedFrame?: boolean;
  paused: boolean;
}

export function notReadyStage(probe: ReadinessProbe): 'opening' | 'seeking' | 'buffering' | 'no_frame' | null {
  if (probe.loaded === false) return 'opening';
  if (Math.abs(probe.position - probe.armPosition) > READY_POSITION_TOLERANCE_SEC) return 'seeking';
  if (probe.buffering || probe.bufferedAhead < READY_BUFFER_AHEAD_SEC) return 'buffering';
  if (probe.hasRenderedFrame === false) return 'no_frame';
  return probe.paused ? null : 'seeking';
}

export const isPartyReady = (probe: ReadinessProbe): boolean => notReadyStage(probe) === null;

type Named = Pick<PartyMember, 'userId' | 'username'>;

/** Names in the order of `userIds`, without members who have left. */
export const namesOf = (userIds: readonly string[], participants: readonly Named[]): string[] =>
  userIds.flatMap((id) => participants.find(({ userId }) => userId === id)?.username || []);

export function partyGateWaitingLabel(
  pending: readonly string[],
  participants: readonly Named[],
  myUserId: string | null,
): string {
  if (pending.length === 0) return t("Everyone's ready, starting together…");
  const others = pending.filter((id) => id !== myUserId);
  if (others.length === 0) return t('Getting ready…');
  const [first, second, ...more] = namesOf(others, participants);
  if (!first) return t('Waiting for the others to finish loading…');
  if (!second) return t('Waiting for {value} to finish loading…', { value: first });
  if (more.length === 0) return t('Waiting for {value} and {value2}…', { value: first, value2: second });
  return t('Waiting for {names} and {value} more…', { names: `${first}, ${second}`, value: String(more.length) });
}

export const releaseAction = (
  position: number,
  target: number,
): { kind: 'play' } | { kind: 'seek_play'; seekTo: number } =>
  Math.abs(position - target) <= RELEASE_PLAY_ONLY_SEC + ROUNDING
    ? { kind: 'play' }
    : { kind: 'seek_play', seekTo: target };

/** Position at which this device starts. If it starts late, the delay and the duration of the seek are added. */
export function lateReleaseTarget(release: { target: number; lateMs: number; seekLatencyMs: number }): number {
  const { target, lateMs, seekLatencyMs } = release;
  return lateMs > LATE_RELEASE_MS ? target + (lateMs + Math.max(0, seekLatencyMs)) / 1000 : target;
}

/** Where to seek for a start on time. Playback starts later after a seek, so the extra delay is added. */
export function onTimeReleaseSeekTarget(release: { target: number; leadMs: number; afterSeekLeadMs: number }): number {
  return release.target + Math.max(0, release.afterSeekLeadMs - release.leadMs) / 1000;
}

export function holdSeekTarget(position: number, holdPosition: number | undefined): number | null {
  if (holdPosition === undefined || !Number.isFinite(holdPosition) || holdPosition < 0) return null;
  return Math.abs(position - holdPosition) <= HOLD_FRAME_TOLERANCE_SEC ? null : holdPosition;
}

export interface MatchReportResult {
  matchable: boolean;
  matched: boolean;
  reason: MatchReason;
}

/** Whether a guest has found the host's file. Null until the host has chosen one and the guest's sources are known. */
export function matchReport(info: {
  hostChose: boolean;
  candidatesKnown: boolean;
  hostToken: string | null | undefined;
  candidateCount: number;
  anyMatched: boolean;
}): MatchReportResult | null {
  if (!info.hostChose || !info.candidatesKnown) return null;
  if (!info.hostToken) return { matchable: false, matched: false, reason: 'host_no_token' };
  if (info.candidateCount === 0) return { matchable: true, matched: false, reason: 'no_candidates' };
  return { matchable: true, matched: info.anyMatched, reason: info.anyMatched ? 'matched' : 'different_file' };
}
