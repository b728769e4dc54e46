import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { classifyEmbeddedSubtitleTrack } from '#/subtitles/choice/embeddedTrackKind';
import { decideStartSubtitle, subtitleDecisionInput } from '#/subtitles/choice/subtitleRanking';
import { normLangCode } from '#/subtitles/languages/languageLookup';
import {
  type AudioPanelEntry,
  OFF_KEY,
  type SubtitlePanelEntry,
  subtitleKindHint,
} from '#/subtitles/panel/trackPanelModel';
import type { TrackCommand, TrackSettings, TrackState } from '#/subtitles/trackTypes';

export type PanelTracks = Pick<
  TrackState,
  | 'audioTracks'
  | 'selectedAudioTrackId'
  | 'subtitleTracks'
  | 'selectedSubtitleId'
  | 'onlineSubtitles'
  | 'activeOnlineSubIdx'
>;

/**
 * Tracks for the media server's next transcoded stream. By default, it has the server's default audio track and no
 * burned-in subtitle.
 */
export interface ServerTrackSelection {
  audio?: number;
  subtitle?: number;
}

/** Effect of choosing a track: a command for the engine, a request to the media server, or both. */
export interface TrackChange {
  command?: TrackCommand;
  server?: ServerTrackSelection;
}

type Server = ServerPlayRef | undefined;

/** `server` if it transcodes. Other audio tracks and bitmap subtitles must then be requested from the server. */
const conversionOf = (server: Server) => (server?.method === 'transcode' ? server : undefined);

const idAfter = (prefix: string, key: string) => (key.startsWith(prefix) ? key.slice(prefix.length) : undefined);

export function audioListProps(
  tracks: PanelTracks,
  server: Server,
): { entries: AudioPanelEntry[]; selected: string | null } {
  const { audioStreams = [] } = conversionOf(server) ?? {};
  const fromServer = audioStreams.length > 1;
  const options = fromServer
    ? audioStreams.map(({ index, label }) => ({ id: `server-audio:${index}`, language: '', title: label }))
    : tracks.audioTracks;
  return {
    entries: options.map(({ id, language, title }, order) => ({ key: id, id, languageCode: language, title, order })),
    selected: fromServer ? `server-audio:${server?.audioStreamIndex}` : tracks.selectedAudioTrackId,
  };
}

export function audioChange(key: string, server: Server): TrackChange {
  const index = idAfter('server-audio:', key);
  if (index === undefined) return { command: { type: 'selectAudioTrack', id: key } };
  if (Number(index) === server?.audioStreamIndex) return {};
  return { server: { audio: Number(index), subtitle: server?.subtitleStreamIndex ?? undefined } };
}

const PLAIN = { forced: false, hearingImpaired: false, default: false };

/** `languageOrder` lists the profile's languages in order of preference. */
export function subtitleEntries(
  { subtitleTracks, onlineSubtitles }: PanelTracks,
  server: Server,
  languageOrder: readonly string[],
  duration: number,
): SubtitlePanelEntry[] {
  const burnable = (conversionOf(server)?.imageSubtitleStreams ?? []).map(({ index, label, language }) => ({
    ...PLAIN,
    key: `server-sub:${index}`,
    languageCode: language ?? '',
    title: label,
    format: 'pgs',
  }));
  const rankOf = (language: string) => {
    const index = languageOrder.indexOf(normLangCode(language));
    return index < 0 ? languageOrder.length : index;
  };
  const embedded = subtitleTracks
    .toSorted((a, b) => rankOf(a.language) - rankOf(b.language) || +a.isBitmap - +b.isBitmap || a.index - b.index)
    .map((track) => {
      const { kind } = classifyEmbeddedSubtitleTrack(track, subtitleTracks, duration || null);
      return {
        key: `embedded:${track.id}`,
        languageCode: track.language,
        title: track.title,
        format: track.isBitmap ? 'pgs' : null,
        forced: track.isForced || kind === 'forced',
        hearingImpaired: track.isHearingImpaired,
        default: track.isDefault,
        tag: subtitleKindHint(kind),
      };
    });
  return [
    ...[...burnable, ...embedded].map((entry, order) => ({ ...entry, source: 'embedded' as const, order })),
    ...onlineSubtitles.map(
      ({ id, languageCode, language, label, partialKind: kind = 'full', sourceAddonName }, order) => ({
        ...PLAIN,
        key: `online:${id}`,
        source: 'online' as const,
        languageCode,
        language,
        title: label,
        forced: kind === 'forced',
        tag: subtitleKindHint(kind),
        addonName: sourceAddonName,
        order,
      }),
    ),
  ];
}

/** The subtitle that the app would choose automatically. Null if none fits the profile. */
export function automaticSubtitleKey(
  { subtitleTracks: embedded, onlineSubtitles: addons }: PanelTracks,
  settings: TrackSettings,
  duration: number,
): string | null {
  const input = { ...subtitleDecisionInput({ embedded, addons }, settings, duration), offByDefault: false };
  const decision = decideStartSubtitle(input);
  if (decision.kind === 'none') return null;
  return decision.kind === 'embedded' ? `embedded:${decision.track.id}` : `online:${decision.entry.id}`;
}

/** Null while subtitles are off, or nothing is chosen yet. */
export function selectedSubtitleKey(tracks: PanelTracks, server: Server) {
  const { onlineSubtitles, activeOnlineSubIdx, selectedSubtitleId } = tracks;
  const burnedIn = conversionOf(server)?.subtitleStreamIndex;
  if (burnedIn != null) return `server-sub:${burnedIn}`;
  if (activeOnlineSubIdx !== null) return `online:${onlineSubtitles[activeOnlineSubIdx]?.id}`;
  return selectedSubtitleId === null || selectedSubtitleId === OFF_KEY ? null : `embedded:${selectedSubtitleId}`;
}

export function subtitleChange(
  key: string,
  server: Server,
  { onlineSubtitles }: Pick<PanelTracks, 'onlineSubtitles'>,
): TrackChange {
  const audio = server?.audioStreamIndex ?? undefined;
  const toBurn = idAfter('server-sub:', key);
  if (toBurn !== undefined) return { server: { audio, subtitle: Number(toBurn) } };
  const online = idAfter('online:', key);
  const command: TrackCommand =
    online === undefined
      ? { type: 'selectSubtitle', id: idAfter('embedded:', key) ?? null }
      : { type: 'selectOnlineSubtitle', idx: onlineSubtitles.findIndex(({ id }) => id === online) };
  // Removing a burned-in subtitle needs a new transcoded stream.
  return conversionOf(server)?.subtitleStreamIndex == null ? { command } : { command, server: { audio } };
}
