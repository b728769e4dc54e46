import { type Clock, systemClock, withinBudget } from '#/core/clock';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { omitNullish } from '#/core/values/records';
import type { HistoryItem } from '#/library/history/historyItem';
import type { MediaServerClient } from '../client/mediaServerClient';
import { progressEvents } from '../progressEvents';
import { clientForEntry } from '../registry/mediaServerRegistry';
import { lastPlayedVersion, type ServerItem, serverResumeSeconds } from '../rules/serverItems';
import { preferredAudioIndex, type ServerStreamOption, serverStreamOptions } from './streamOptions';

/** A conversion that renders no frame within this time counts as failed. */
export const SERVER_CONVERSION_START_MS = 15_000;
const STOP_WAIT_MS = 3000;
/** Without the server's position, the film starts over, and its reports replace that position. */
const RESUME_WAIT_MS = 6000;

export interface ConvertedPlay {
  url: string;
  headers: Record<string, string>;
  ref: ServerPlayRef;
}

interface ActivePlay {
  ref: ServerPlayRef;
  positionMs(): number;
  stopped: boolean;
}

export type ServerPlays = ReturnType<typeof createServerPlays>;

/** Keeps the active playback, one at a time, and reports its end to the server once. */
export function createServerPlays(clientOf: (entryId: string) => Promise<MediaServerClient | null>, clock: Clock) {
  let active: ActivePlay | null = null;
  let pendingStop: Promise<void> = Promise.resolve();
  const finished = new WeakSet<ServerPlayRef>();

  /** Never throws. Without this report, the server ends the play by itself after a while. */
  async function stop(ref: ServerPlayRef, positionMs: number, failed = false): Promise<void> {
    if (active?.ref === ref) active.stopped = true;
    const client = await clientOf(ref.entryId);
    const keepPlayed = !failed && finished.has(ref);
    await client?.reportStopped({ ...ref, positionMs, failed }, { keepPlayed }).catch(() => {});
    if (!failed) progressEvents.emit(ref.entryId);
    if (ref.method === 'transcode') await client?.stopEncoding(ref.playSessionId).catch(() => {});
  }

  const plays = {
    clientOf,
    finished,

    /** Returns a function that unregisters the play. */
    registerActiveServerPlay(ref: ServerPlayRef, positionMs: () => number): () => void {
      const own = { ref, positionMs, stopped: false };
      active = own;
      return () => {
        if (active === own) active = null;
      };
    },

    serverPlayStopped: (ref: ServerPlayRef): boolean => active?.ref !== ref || active.stopped,

    /** Reports the active play as stopped. Waits three seconds at most, and never throws. */
    async stopActiveServerPlay(): Promise<void> {
      if (active && !active.stopped) pendingStop = stop(active.ref, active.positionMs());
      await withinBudget(pendingStop, STOP_WAIT_MS, clock);
    },

    endServerPlay(ref: ServerPlayRef, positionMs: number): void {
      if (active?.ref !== ref || !active.stopped) pendingStop = stop(ref, positionMs);
    },

    async failServerPlay(ref: ServerPlayRef): Promise<void> {
      await withinBudget(stop(ref, 0, true), STOP_WAIT_MS, clock);
    },

    /** Requests a converted stream of `ref`'s file. Returns null if the server can't convert it or doesn't respond. */
    async convertedPlay(
      ref: ServerPlayRef,
      { startMs, audio, subtitle }: { startMs: number; audio?: number; subtitle?: number },
    ): Promise<ConvertedPlay | null> {
      const { entryId, itemId, mediaSourceId, serverName } = ref;
      const client = await clientOf(entryId);
      const info = await client
        ?.playbackInfo(itemId, {
          forceTranscode: true,
          startMs,
          mediaSourceId,
          audioStreamIndex: audio,
          subtitleStreamIndex: subtitle,
        })
        .catch(() => null);
      if (!client || !info) return null;
      const source = info.sources.find(({ id }) => id === mediaSourceId) ?? info.sources[0];
      const sources = source ? [source] : [];
      const asked = omitNullish({ audioStreamIndex: audio, subtitleStreamIndex: subtitle });
      const [option] = serverStreamOptions(client, { id: entryId, name: serverName }, { ...info, sources }, asked);
      return option ? { url: option.url, headers: client.requestHeaders(), ref: option.mediaServer } : null;
    },

    /**
     * The stream with the audio that the viewer chose last, such as "audio:fre". A converted stream has only one audio
     * track, so another one is requested.
     */
    async withSavedAudio(option: ServerStreamOption, saved: string | undefined): Promise<ServerStreamOption> {
      const { mediaServer: ref } = option;
      const { audioStreams, audioStreamIndex: defaultAudioIndex = null } = ref;
      const audio = preferredAudioIndex({ audioStreams, defaultAudioIndex }, saved?.replace(/^audio:/, ''));
      if (audio === undefined) return option;
      if (ref.method === 'direct') return { ...option, mediaServer: { ...ref, preferredAudioIndex: audio } };
      const converted = await plays.convertedPlay(ref, { startMs: 0, audio });
      return converted ? { ...option, url: converted.url, mediaServer: converted.ref } : option;
    },

    /**
     * Loads the version of a film or episode that was played last, since all versions resume where it was left. Returns
     * null if the server doesn't respond within six seconds.
     */
    async loadLastVersion({ entryId, itemId }: Pick<ServerPlayRef, 'entryId' | 'itemId'>): Promise<ServerItem | null> {
      const client = clientOf(entryId);
      const film = client.then((server) => server?.item(itemId));
      const versions = film.then(async (item) => (item ? (await client)?.otherVersions(item) : []));
      const [item, others] = await Promise.all([
        withinBudget(film, RESUME_WAIT_MS, clock),
        withinBudget(versions, RESUME_WAIT_MS, clock),
      ]);
      return item ? lastPlayedVersion(item, others ?? []) : null;
    },

    /** Returns the server's resume position in whole seconds, or null if this device played the item later. */
    serverResumeFor: async (ref: ServerPlayRef, local: HistoryItem | undefined): Promise<number | null> =>
      serverResumeSeconds((await plays.loadLastVersion(ref))?.UserData, local),
  };
  return plays;
}

export const serverPlays = createServerPlays(clientForEntry, systemClock);
export const { loadLastVersion, stopActiveServerPlay, serverResumeFor, withSavedAudio } = serverPlays;
