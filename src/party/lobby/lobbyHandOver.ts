import { releaseTitleOf } from '#/addons/streams/sourceIdentity';
import type { Clock } from '#/core/clock';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import { omitNullish } from '#/core/values/records';
import { partyStreamsParams } from '#/library/episodes/partyEpisodes';
import type { Unsubscribe } from '#/platform/subscription';
import { resolvePlayerSession } from '#/playback/session/playerSession';
import { playerParamsForRow } from '#/sources/opening/playerRoute';
import { downloadedRow } from '#/sources/screen/streamsStore';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import type { PartyMedia } from '../partyProtocol';
import { armingOf, pendingStart } from '../rules/startGate';
import type { RoomState } from '../state/roomState';
import type { LobbyCandidate } from './lobbyCandidates';

/** Upper limit of the countdown. On a device with a wrong clock, the start may seem to be minutes away. */
const MAX_COUNTDOWN_MS = 8000;

export const episodeOf = ({ type, season, episode }: PartyMedia) =>
  type === 'series' && season != null && episode != null ? { season, episode } : null;

/** Without a selected source, requests the host's file, or else the best one. */
function sourceParams(
  { matchKey, hostSource }: RoomState,
  selected: LobbyCandidate | null,
): Partial<StreamsRouteParams> {
  if (!selected) {
    const partyMatchToken = hostSource?.matchToken;
    return matchKey && partyMatchToken ? { partyMatchKey: matchKey, partyMatchToken } : { launch: { kind: 'best' } };
  }
  const { infoHash, stream } = selected;
  // The release title comes first, since many add-ons use one name for all their rows.
  const torrentTitle = releaseTitleOf(stream) ?? stream.addonName;
  return {
    launch: { kind: 'resume', ...omitNullish({ chosenUrl: stream.url }) },
    ...(infoHash && { torrentInfoHash: infoHash }),
    ...(stream.fileIdx !== undefined && { torrentFileIdx: stream.fileIdx }),
    ...(torrentTitle && { torrentTitle }),
  };
}

export function lobbyStreamsParams(
  room: RoomState,
  media: PartyMedia,
  selected: LobbyCandidate | null,
): StreamsRouteParams {
  const start = armingOf(room.gate) ?? pendingStart(room.gate);
  const position = start?.position ?? room.joinedInProgressAt ?? 0;
  return {
    ...partyStreamsParams(media),
    title: media.title,
    ...(media.poster && { poster: media.poster }),
    ...(position > 0 && { resumeTime: position }),
    launch: { kind: 'resume' },
    ...sourceParams(room, selected),
  };
}

/**
 * The player's parameters if a download is selected, else null. The sources screen would search first, and might play
 * something else.
 */
export function lobbyDownloadParams(
  params: StreamsRouteParams,
  selected: LobbyCandidate | null,
  settings: Pick<ProfileSettings, 'videoPlayerEngine'>,
): PlayerRouteParams | null {
  if (!selected?.url.startsWith('file://')) return null;
  // Without the row's name, which the history would save as the release to search for.
  const row = downloadedRow(selected.url);
  const session = resolvePlayerSession(row, settings);
  return session && playerParamsForRow(params, row, session);
}

interface Countdown {
  clock: Clock;
  remainingMs(): number;
  show(seconds: number): void;
  onEnd(): void;
}

export function runCountdown({ clock, remainingMs, show, onEnd }: Countdown): Unsubscribe {
  const begunAt = clock.now();
  let cancel = () => {};
  function tick(): void {
    const remaining = remainingMs();
    if (remaining <= 0 || clock.now() - begunAt > MAX_COUNTDOWN_MS) {
      onEnd();
      return;
    }
    show(Math.ceil(remaining / 1000));
    cancel = clock.after(Math.min((remaining % 1000 || 1000) + 5, remaining), tick);
  }
  tick();
  return () => cancel();
}
