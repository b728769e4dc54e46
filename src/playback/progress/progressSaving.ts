import type { HistoryItem, HistoryUpdateSource } from '#/library/history/historyItem';
import { isSaveablePlaybackProgress, MIN_HISTORY_DURATION_SECONDS } from '#/library/history/historyProgressRules';
import type { EngineContext } from '../engine/engineContext';
import { AT_END_S, isClip, isLive, playingLink, SETTLING_S } from '../engine/engineTransitions';
import { createFinishedMarks } from './finishedMarks';
import { countsAsProgress, positionRow, progressAt, sourceFields, titleDuration, trackedVideo } from './historyRow';
import { createPositionGuard, SAVE_AFTER_S } from './positionGuard';
import { isAlreadyAtResume, resumeTargetForSource } from './resumeRules';

const AUTOSAVE_MS = 5000;
const AUTOSAVES_PER_PUSH = 6;
const SEEK_PUSH_MS = 1000;
const RESUME_SEEK_MS = 300;
/** A resume position may be this far beyond the file's end, since files of the same film differ slightly in length. */
const RESUME_SLACK_S = 5;

const missingTrackingIdWarned = new Set<string>();

/** Decides what is saved to the history and when, and which saves are pushed to the backend at once. */
export function createProgressSaving(engine: EngineContext) {
  const { library, clock, log, saveCachedLink, activeProfileId } = engine.services;
  const guard = createPositionGuard(engine);
  const marks = createFinishedMarks(engine, guard.write);

  function warnOfMissingId(): void {
    const { imdbId, catalogId = '(none)' } = engine.input;
    if (imdbId || engine.state.duration <= 0 || isLive(engine.state) || missingTrackingIdWarned.has(catalogId)) return;
    missingTrackingIdWarned.add(catalogId);
    log(`progress save skipped: no IMDb tracking id (yet) for ${catalogId}`);
  }

  function saveProgress(reason: HistoryUpdateSource, { position = engine.state.time, skipPush = false } = {}): void {
    const { input, state } = engine;
    const video = trackedVideo(input);
    warnOfMissingId();
    const progress = progressAt(input, state, position);
    if (!video || progress === 'unclear' || !guard.maySavePosition()) return;
    const duration = titleDuration(input, state, position);
    // Add-ons may play a short notice, such as "Downloading", in place of an episode.
    if (duration < MIN_HISTORY_DURATION_SECONDS) return;
    const isFinished = progress === 'finished';
    if (!isFinished && !isSaveablePlaybackProgress(position, duration)) return;
    const row = positionRow(video, input, { position: isFinished ? duration : position, duration, now: clock.now() });
    guard.write({ ...row, ...sourceFields(input, state, engine.tracks.savedChoices()) }, skipPush, reason);
  }

  function saveFinal(finished?: HistoryItem | null): void {
    const { input, state, tracks } = engine;
    if (!finished) saveProgress('exit');
    else if (guard.isAccepted()) {
      // A seek just before would save its position over the finished episode.
      engine.cancel('seekPush');
      guard.write({ ...sourceFields(input, state, tracks.savedChoices()), ...finished }, false, 'exit');
    }
  }

  function reportNowPlayingIfDue(): void {
    const { input, state } = engine;
    const { time: position, duration } = state;
    if (!state.nowPlayingDue || state.paused || duration < MIN_HISTORY_DURATION_SECONDS) return;
    const video = trackedVideo(input);
    if (!video || !countsAsProgress(state, position)) return;
    engine.change({ nowPlayingDue: false });
    const row = positionRow(video, input, { position, duration, now: clock.now() });
    library.reportNowPlaying(row, position, state.isRewatch);
  }

  function autosaveIfDue(): void {
    const { time, lastAutosave, autosaves, paused } = engine.state;
    // Saves only a changed position, since the old one would overwrite newer progress from another device. Uses
    // `Math.abs` because the system clock may be set back.
    if (paused || time === lastAutosave.position || Math.abs(clock.now() - lastAutosave.at) < AUTOSAVE_MS) return;
    engine.change({ lastAutosave: { at: clock.now(), position: time }, autosaves: autosaves + 1 });
    saveProgress('autosave', { skipPush: (autosaves + 1) % AUTOSAVES_PER_PUSH !== 0 });
  }

  function rememberLink(): void {
    const { session, torrentTitle, title } = engine.input;
    const { responseHeaders, infoHash, fileIdx, addonId } = session.primary;
    const { url, headers } = playingLink(engine.state, session.primary);
    const video = trackedVideo(engine.input);
    if (!video || !url) return;
    const link = { url, headers, responseHeaders, infoHash, fileIdx, title: torrentTitle ?? title, addonId };
    saveCachedLink(activeProfileId(), video.imdbId, video.season, video.episode, link);
  }

  function resume(loadedAt: number): void {
    const { pendingResume, pendingSeek, duration } = engine.state;
    if (pendingResume === undefined && pendingSeek === undefined) return;
    engine.change({ pendingResume: undefined, pendingSeek: undefined });
    // The file ends before the resume position. It starts from the beginning, since it may be another film or a
    // trailer.
    if (pendingSeek === undefined && duration > 0 && pendingResume! > duration + RESUME_SLACK_S) {
      guard.wait();
      // Protects the saved position. Not in a party, which would wait for a member who still counts as resuming.
      engine.change({ resumeGuard: engine.input.sourceInfo.inParty ? undefined : SAVE_AFTER_S });
      // The link may lead to the film again when it is next opened.
      if (isClip(engine.state)) engine.change({ pendingResume });
      engine.seekView(0);
      return;
    }
    const target = pendingSeek ?? resumeTargetForSource(pendingResume, duration);
    // In another cut of the film, the resume position may lie in the credits. The film then has to play on for a while
    // before it counts as finished.
    engine.change(target === undefined ? { resumeGuard: undefined } : { endCountsFrom: target + SETTLING_S });
    if (target === undefined || isLive(engine.state) || isAlreadyAtResume(loadedAt, target)) return;
    engine.after('resumeSeek', RESUME_SEEK_MS, () => engine.seekView(target));
  }

  /** A finished film stays finished until it has played for a while after a seek. */
  function waitIfFinished(): void {
    if (marks.isMade()) guard.wait();
  }

  /** Saves the new source at once, in case the viewer leaves. */
  function saveSourceSwitch(): void {
    const { switchSaveDue, time, duration } = engine.state;
    if (!switchSaveDue) return;
    engine.change({ switchSaveDue: false });
    const position = resumeTargetForSource(engine.input.resumeTime ?? time, duration);
    if (position !== undefined) saveProgress('seek', { position });
  }

  function onProgress(): void {
    const { input, state } = engine;
    if (state.error) return;
    reportNowPlayingIfDue();
    if (!guard.isAccepted()) return;
    autosaveIfDue();
    const progress = progressAt(input, state, state.time);
    if (progress === 'finished') marks.make();
    if (progress === 'watching') marks.forget();
  }

  /**
   * Marks the film as finished if it stays at its end or is closed there, even after a seek: the viewer would have
   * undone an accidental one.
   */
  function finishAtEnd(): void {
    const { ended, time, duration } = engine.state;
    if (!ended && !(duration > 0 && duration - time <= AT_END_S)) return;
    engine.change({ endCountsFrom: 0 });
    onProgress();
  }

  return {
    onSecond: guard.onSecond,
    saveFinal,
    beforeSeek: waitIfFinished,
    finishAtEnd,
    /** Called on pause, and when the app goes to the background. */
    onInterrupted(reason: 'pause' | 'exit'): void {
      engine.change({ nowPlayingDue: true });
      if (engine.state.error) return;
      if (reason === 'exit') finishAtEnd();
      saveProgress(reason);
    },
    onLoad(loadedAt: number): void {
      rememberLink();
      waitIfFinished();
      resume(loadedAt);
      saveSourceSwitch();
    },
    onProgress,
    /**
     * Marks the film as finished once it has been at its end for `SETTLING_S`. After a seek to its last seconds, it
     * can't play up to `endCountsFrom`.
     */
    onEnd: () => engine.after('finishAtEnd', SETTLING_S * 1000, finishAtEnd),
    /** Pushes only the last of several seeks to the backend. */
    onSeek(): void {
      if (!engine.state.error) saveProgress('seek', { skipPush: true });
      engine.after('seekPush', SEEK_PUSH_MS, () => engine.state.error || saveProgress('seek'));
    },
  };
}

export type ProgressSaving = ReturnType<typeof createProgressSaving>;
