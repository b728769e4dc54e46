import { isSecretUrl } from '#/core/servers/secretBases';
import type { HistoryItem, HistoryUpdateSource } from '#/library/history/historyItem';
import {
  isSaveablePlaybackProgress,
  MIN_HISTORY_DURATION_SECONDS,
  resumeSecondsFor,
  STARTED_RATIO,
} from '#/library/history/historyProgressRules';
import type { EngineContext } from '../engine/engineContext';
import { isLive, playingLink, SETTLING_S } from '../engine/engineTransitions';
import { createFinishedMarks } from './finishedMarks';
import {
  isPastWatchedPoint,
  isTitlePosition,
  positionRow,
  progressAt,
  sourceFields,
  type TrackedVideo,
  titleLength,
  trackedVideo,
} from './historyRow';
import { initialResumeGuard, isAlreadyAtResume, resumeTargetForSource } from './resumeRules';

const AUTOSAVE_MS = 5000;
const AUTOSAVES_PER_PUSH = 6;
const SEEK_PUSH_MS = 1000;
const RESUME_SEEK_MS = 300;
/** By then the save of a pause has long been sent. */
const STOOD_STILL_MS = 30_000;
/** Browsers let a hidden page's clock tick once a minute. */
const ASLEEP_MS = 120_000;
const WATCHED_AGAIN_S = 60;
/** A paused film that is dragged to its end stands a moment before it, and does not end. */
const AT_END_S = 1;
/** The account keeps whole seconds. */
const SAME_PLACE_S = 5;
/** Lengths of one film differ a little from file to file. */
const RESUME_SLACK_S = 5;
/** Whoever has watched so much of a shorter file takes it for the film, and of a party's film wants to go on there. */
const ACCEPTED_AFTER_S = 120;
/** By then a device that has just woken knows what was watched on the others. */
const NEWS_S = 10;

const isSamePlace = (one: number | undefined, other: number | undefined): boolean =>
  one !== undefined && other !== undefined && Math.abs(one - other) <= SAME_PLACE_S;

const missingTrackingIdWarned = new Set<string>();

/** Decides what is written to the history and when, and what of it the account hears at once. */
export function createProgressSaving(engine: EngineContext) {
  const { library, isLibraryLoading, clock, log, saveCachedLink, activeProfileId } = engine.services;
  const markIfFinished = createFinishedMarks(engine);
  /** What the account was last sent, and when. */
  let sent = { at: Number.NEGATIVE_INFINITY, position: 0, source: '' };
  let tickedAt = clock.now();
  let savedPosition: number | undefined;
  /**
   * Set when the viewer may have gone on with the film on another device: it was paused here and the history names
   * another place, or this device slept. So it is when a film is begun anew, which may have been a slip. Nothing is saved
   * until the film has played on from here for a while, as that would overwrite the other place.
   */
  let heldAt: number | undefined;
  /** Also once the party is over, when its film is still to be closed. */
  let isPartyFilm = false;
  /** The earliest place in it that was played here. */
  let partyFrom = Number.POSITIVE_INFINITY;

  /** A party plays where its host is. A look at that changes nothing for whoever was further on, or has seen it all. */
  function isLookInParty({ imdbId, season, episode }: TrackedVideo, position: number, duration: number): boolean {
    if (!isPartyFilm) return false;
    partyFrom = Math.min(partyFrom, position);
    if (position >= Math.max(partyFrom + ACCEPTED_AFTER_S, duration * STARTED_RATIO)) return false;
    return position < (library.getProgress(imdbId, season, episode)?.currentTime ?? 0);
  }

  function rowInHistory(): HistoryItem | undefined {
    const video = trackedVideo(engine.input);
    return video && library.getProgress(video.imdbId, video.season, video.episode);
  }

  /** What the history said as the player opened. */
  const resumedPlace = engine.input.lastTime?.currentTime;

  /** Whether the film has hardly moved from there. */
  function hasOnlyResumed(): boolean {
    const { resumeTime = 0 } = engine.input;
    const { pendingResume, pendingSeek, time } = engine.cells;
    if (resumeTime === 0 || savedPosition !== undefined || pendingSeek !== undefined || isPartyFilm) return false;
    return isSamePlace(resumedPlace, resumeTime) && Math.abs((pendingResume ?? time) - resumeTime) < NEWS_S;
  }

  /** Whoever goes on right after a start may have pressed before this device heard how far they are. */
  function followOtherDevice(): void {
    if (!hasOnlyResumed()) return;
    const row = rowInHistory();
    const newest = row?.currentTime ?? resumedPlace;
    const isNews = !isSamePlace(newest, resumedPlace);
    if (!isNews && isLibraryLoading()) return;
    savedPosition = newest;
    if (!isNews) return;
    const place = resumeSecondsFor(row);
    // It was seen to its end there.
    if (place === undefined) heldAt = engine.cells.pendingResume ?? engine.cells.time;
    else {
      engine.change({ pendingResume: place, resumeGuard: initialResumeGuard(place) });
      // On the way back the film still stands in its credits for a moment, and must not be finished there.
      if (place > engine.cells.time) engine.change({ settledFrom: 0 });
      resume(engine.cells.time);
    }
  }

  function isMovedElsewhere(): boolean {
    const place = rowInHistory()?.currentTime;
    return place !== undefined && savedPosition !== undefined && !isSamePlace(place, savedPosition);
  }

  /** What was watched here until a moment ago is the newer place, whatever the history says. */
  function noteOtherDevices({ isJustPaused = false } = {}): void {
    const { paused, time } = engine.cells;
    const now = clock.now();
    if (paused) {
      if (heldAt === undefined && !isJustPaused && isMovedElsewhere()) heldAt = time;
    } else if (now - tickedAt > ASLEEP_MS) heldAt = time;
    tickedAt = now;
  }

  function warnOfMissingId(): void {
    const { imdbId, catalogId = '(none)' } = engine.input;
    if (imdbId || engine.cells.duration <= 0 || isLive(engine.cells) || missingTrackingIdWarned.has(catalogId)) return;
    missingTrackingIdWarned.add(catalogId);
    log(`progress save skipped: no IMDb tracking id (yet) for ${catalogId}`);
  }

  function saveProgress(reason: HistoryUpdateSource, { position = engine.cells.time, skipPush = false } = {}): void {
    const { input, cells } = engine;
    const duration = titleLength(input, cells, position);
    const video = trackedVideo(input);
    warnOfMissingId();
    if (!video || !isTitlePosition(cells, position)) return;
    const progress = progressAt(input, cells, position);
    const isFinished = progress === 'finished';
    if (progress === 'unclear' || (!isFinished && !isSaveablePlaybackProgress(position, duration))) return;
    if (!isFinished && isLookInParty(video, position, duration)) return;
    if (!isFinished && isLibraryLoading() && hasOnlyResumed()) return;
    noteOtherDevices({ isJustPaused: reason === 'pause' });
    if (heldAt !== undefined && !isFinished && Math.abs(position - heldAt) < WATCHED_AGAIN_S) return;
    heldAt = undefined;
    savedPosition = isFinished ? duration : position;
    const now = clock.now();
    const source = { ...video, ...sourceFields(input, cells, engine.tracks.choicesForHistory()) };
    const isSent = Math.abs(position - sent.position) < 1 && JSON.stringify(source) === sent.source;
    // One that was paused here a while ago may have been watched elsewhere, before this device could hear of it.
    if (reason === 'exit' && isSent && now - sent.at > STOOD_STILL_MS) return;
    if (!skipPush) sent = { at: now, position, source: JSON.stringify(source) };
    const row = positionRow(video, input, { position: savedPosition, duration, now });
    library.updateProgress({ ...row, ...source }, skipPush, reason);
  }

  function reportNowPlayingIfDue(): void {
    const { input, cells } = engine;
    const { time: position, duration } = cells;
    if (!cells.nowPlayingDue || cells.paused || duration < MIN_HISTORY_DURATION_SECONDS) return;
    const video = trackedVideo(input);
    if (!video || !isTitlePosition(cells, position)) return;
    engine.change({ nowPlayingDue: false });
    const row = positionRow(video, input, { position, duration, now: clock.now() });
    library.reportNowPlaying(row, position, cells.isRewatch);
  }

  function autosaveIfDue(): void {
    const { time, lastAutosave, autosaves, paused } = engine.cells;
    // A film that stands still saves nothing, or it would overwrite what is watched on another device meanwhile.
    // A clock that is put right may go back by days.
    if (paused || time === lastAutosave.position || Math.abs(clock.now() - lastAutosave.at) < AUTOSAVE_MS) return;
    engine.change({ lastAutosave: { at: clock.now(), position: time }, autosaves: autosaves + 1 });
    saveProgress('autosave', { skipPush: (autosaves + 1) % AUTOSAVES_PER_PUSH !== 0 });
  }

  function rememberLink(): void {
    const { session, torrentTitle, title } = engine.input;
    const { responseHeaders, infoHash, fileIdx, addonId } = session.primary;
    const { url, headers } = playingLink(engine.cells, session.primary);
    const video = trackedVideo(engine.input);
    if (!video || !url || isSecretUrl(url)) return;
    const link = { url, headers, responseHeaders, infoHash, fileIdx, title: torrentTitle ?? title, addonId };
    saveCachedLink(activeProfileId(), video.imdbId, video.season, video.episode, link);
  }

  function resume(loadedAt: number): void {
    const { pendingResume, pendingSeek, duration, finishedReached, settledFrom } = engine.cells;
    if (pendingResume === undefined && pendingSeek === undefined) return;
    // Of a shorter file, such as a saved copy, only the end would be seen, and the film would count as watched.
    if (pendingSeek === undefined && duration > 0 && pendingResume! > duration + RESUME_SLACK_S) {
      // It may be another film, or a trailer, and its beginning must not take the place of where the viewer was. A party
      // waits for everybody who has not reached their place.
      const resumeGuard = engine.input.sourceFacts.inParty ? undefined : ACCEPTED_AFTER_S;
      engine.change({ pendingResume: undefined, resumeGuard });
      engine.seekView(0);
      return;
    }
    const target = pendingSeek ?? resumeTargetForSource(pendingResume, duration);
    // It may be the place in another cut, or in a scene that is looked at again. Then it says no more than a seek there.
    // So it is while the length is unknown: some files show it only once they have been read to their end.
    const isLikeSeek =
      target !== undefined &&
      settledFrom === 0 &&
      (finishedReached || duration === 0 || isPastWatchedPoint(engine.input, engine.cells, target));
    engine.change({
      pendingResume: undefined,
      pendingSeek: undefined,
      ...(target === undefined && { resumeGuard: undefined }),
      ...(isLikeSeek && { settledFrom: target + SETTLING_S }),
    });
    if (target === undefined || isLive(engine.cells) || isAlreadyAtResume(loadedAt, target)) return;
    engine.after('resumeSeek', RESUME_SEEK_MS, () => engine.seekView(target));
  }

  function noteFinished(): void {
    const { input, cells } = engine;
    if (!isTitlePosition(cells, cells.time)) return;
    if (!cells.finishedReached) {
      // Only a seek from here on makes it finite again.
      const settledFrom = Number.POSITIVE_INFINITY;
      if (progressAt(input, cells, cells.time) === 'finished') engine.change({ finishedReached: true, settledFrom });
      return;
    }
    // Whoever has slept through the end goes back and watches on. A look at a scene takes nothing back.
    const isWatchedAgain =
      cells.time - cells.settledFrom > WATCHED_AGAIN_S && !isPastWatchedPoint(input, cells, cells.time);
    if (isWatchedAgain) engine.change({ finishedReached: false, finishMarkFrom: 0 });
  }

  /** So that the history names the new source even if the viewer leaves at once. */
  function saveSourceSwitch(): void {
    const { switchSaveDue, time, duration } = engine.cells;
    if (!switchSaveDue) return;
    engine.change({ switchSaveDue: false });
    const position = resumeTargetForSource(engine.input.resumeTime ?? time, duration);
    if (position !== undefined) saveProgress('seek', { position });
  }

  function onProgress(): void {
    if (engine.cells.error) return;
    followOtherDevice();
    noteFinished();
    reportNowPlayingIfDue();
    autosaveIfDue();
    markIfFinished();
  }

  /** A film that stays at its end, or is left there, is where the viewer wants it. Whoever has slipped takes it back. */
  function finishAtEnd(): void {
    const { ended, time, duration } = engine.cells;
    if (!ended && !(duration > 0 && duration - time < AT_END_S)) return;
    if (!engine.cells.finishedReached) engine.change({ settledFrom: 0 });
    onProgress();
  }

  /** A file that ends before the viewer's place may be another film, and a short look at its end costs nobody that place. */
  function finishWhenLeft(): void {
    const place = savedPosition ?? engine.input.resumeTime ?? 0;
    if (place <= engine.cells.duration + RESUME_SLACK_S) finishAtEnd();
  }

  return {
    onSecond: () => noteOtherDevices(),
    saveFinal: () => saveProgress('exit'),
    finishAtEnd: finishWhenLeft,
    /** At a pause, and when the app goes out of sight. */
    onInterrupted(reason: 'pause' | 'exit'): void {
      engine.change({ nowPlayingDue: true });
      if (engine.cells.error) return;
      if (reason === 'exit') finishWhenLeft();
      saveProgress(reason);
    },
    onLoad(loadedAt: number): void {
      isPartyFilm ||= engine.input.sourceFacts.inParty;
      rememberLink();
      const isBegunAnew = savedPosition === undefined && !engine.input.resumeTime;
      if (isBegunAnew && (resumeSecondsFor(rowInHistory()) ?? 0) > WATCHED_AGAIN_S) heldAt ??= 0;
      followOtherDevice();
      resume(loadedAt);
      saveSourceSwitch();
    },
    onProgress,
    /** After a seek into its last seconds a film can't play on for long enough. */
    onEnd: () => engine.after('standsAtEnd', SETTLING_S * 1000, finishAtEnd),
    /** Someone who looks for a scene seeks many times; the account hears of the last. */
    onSeek(): void {
      if (!engine.cells.error) saveProgress('seek', { skipPush: true });
      engine.after('seekPush', SEEK_PUSH_MS, () => engine.cells.error || saveProgress('seek'));
    },
  };
}

export type ProgressSaving = ReturnType<typeof createProgressSaving>;
