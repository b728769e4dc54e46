import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { createLatestRun } from '#/core/latestRun';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { type ConvertedPlay, SERVER_CONVERSION_START_MS, type ServerPlays } from '#/mediaservers/play/serverPlay';
import { MS_TEXT } from '#/mediaservers/rules/serverTexts';
import type { PlayerEngineState } from '#/playback/engineTypes';
import { playerErrorText } from '#/playback/failures/playerErrors';
import type { ServerTrackSelection } from '../tracks/trackChoices';

type StartState = Pick<PlayerEngineState, 'loaded' | 'error'>;

interface ConversionServices {
  plays: Pick<ServerPlays, 'convertedPlay' | 'failServerPlay' | 'stopActiveServerPlay'>;
  clock: Clock;
  engine: { getState(): StartState; subscribe(listener: () => void): () => void };
  /** In seconds. */
  position(): number;
  /** Replaces the playing stream with this one. */
  play(conversion: ConvertedPlay): void;
  onSwitchFailed(): void;
  reportFailure(area: string, code: string, context: string): void;
  isServerSignedOut(entryId: string): boolean;
}

/**
 * Handles transcoded streams for playback from a media server. If the original file fails before it has loaded, a
 * transcoded stream is requested, once. If that fails too or sends nothing, playback stops. Another audio track or
 * burned-in subtitle needs a new stream. Responses after the end of the playback are ignored.
 */
export function createServerConversions(services: ConversionServices) {
  const { plays, clock, engine, position, reportFailure } = services;
  /** `message` is shown instead of the engine's error. */
  const store = createStore<{ message: string | null }>(() => ({ message: null }));
  const runs = createLatestRun();
  let current: ServerPlayRef | undefined;

  async function convert(
    ref: ServerPlayRef,
    tracks: ServerTrackSelection,
    isCurrent: () => boolean,
    onFailed: () => void,
  ) {
    const conversion = await plays.convertedPlay(ref, { startMs: position() * 1000, ...tracks });
    if (!isCurrent()) return;
    if (!conversion) return onFailed();
    await plays.stopActiveServerPlay();
    if (isCurrent()) services.play(conversion);
  }

  async function fallBack(ref: ServerPlayRef): Promise<void> {
    const isCurrent = runs.begin();
    await plays.failServerPlay(ref);
    if (!isCurrent()) return;
    await convert(ref, { audio: ref.preferredAudioIndex }, isCurrent, () => {
      reportFailure('playback', 'RETRY_FAILED', 'step=conversion_retry');
      const isSignedOut = services.isServerSignedOut(ref.entryId);
      store.setState({ message: isSignedOut ? playerErrorText('signed_out', 'shown') : MS_TEXT.playerNoAnswer });
    });
  }

  function giveUp(ref: ServerPlayRef): void {
    sessionBreadcrumbs.mediaServer('media_server:conversion:FAILED');
    void plays.failServerPlay(ref);
    store.setState({ message: MS_TEXT.noCompatible });
  }

  return {
    store,

    /** Monitors the start of a playback from a media server. Call the returned function when the playback ends. */
    follow(ref: ServerPlayRef): () => void {
      current = ref;
      const isConverted = ref.method === 'transcode';
      const ends: (() => void)[] = [];
      const stopWatching = () => {
        for (const end of ends.splice(0)) end();
      };
      function look(): void {
        const { loaded, error } = engine.getState();
        if (!loaded && !error) return;
        stopWatching();
        // After a sign-out, the server refuses all requests, and the engine's error already says so.
        if (loaded || error?.code === 'signed_out') return;
        if (isConverted) giveUp(ref);
        else void fallBack(ref);
      }
      function onSilence(): void {
        stopWatching();
        reportFailure('playback', 'NO_FIRST_FRAME', 'step=conversion');
        giveUp(ref);
      }
      ends.push(engine.subscribe(look));
      if (isConverted) ends.push(clock.after(SERVER_CONVERSION_START_MS, onSilence));
      look();
      return () => {
        stopWatching();
        runs.end();
        current = undefined;
        store.setState({ message: null });
      };
    },

    async switchServerTracks(tracks: ServerTrackSelection): Promise<void> {
      if (!current) return;
      await convert(current, tracks, runs.begin(), () => {
        reportFailure('playback', 'TRACK_SWITCH_FAILED', 'step=conversion_tracks');
        services.onSwitchFailed();
      });
    },
  };
}
