import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AddonVideo } from '#/addons/addonTypes';
import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import {
  activeSkipSegment,
  isOutro,
  type SkipSegment,
  type SkipSegments,
  segmentCategory,
  upNextStartAfterScene,
} from '#/playback/segments/skipSegments';
import { appearedTooLate, findEndOutro, upNextCountdown, upNextPromptStart } from '#/playback/segments/upNextTiming';
import { isAtEndOfFilm, PAST_END_TOLERANCE_S } from '../filmEnd';

const SKIP_OFFER_SECONDS = 15;
const SKIP_NOTICE_MS = 3000;
const UP_NEXT_MIN_DURATION = 90;
const UP_NEXT_HIDES_BEFORE = 5;
/**
 * Subtracted from `shownAt`. After a seek, a view may report a position slightly before the target, and the countdown
 * only runs from `shownAt` on.
 */
const SEEK_SLACK = 0.05;

/** Times are in seconds. */
export interface PromptInput {
  time: number;
  duration: number;
  /** After a seek, the player neither closes nor starts the next episode until the film has played up to here. */
  endCountsFrom: number;
  isLive: boolean;
  segments: SkipSegments;
  /** Skip intros and recaps automatically. */
  skipIntro: boolean;
  next: AddonVideo | undefined;
  /** Whether the next episode may start by itself. */
  autoNext: boolean;
  isInParty: boolean;
  /** Guests can't skip, since only the host can seek. */
  isPartyGuest?: boolean;
  /** An open panel covers the card, so the player neither closes nor continues by itself. */
  isPanelOpen?: boolean;
}

export interface UpNext {
  video: AddonVideo;
  promptStart: number;
  fromOutro: boolean;
  /** The position at which the card appeared. */
  shownAt: number;
  /** Whether the card appeared right after a seek. */
  afterSeek: boolean;
}

interface PromptsState {
  /** The segment that the Skip button skips. */
  offered: SkipSegment | null;
  /** Category of the segment that was just skipped automatically. */
  skipped: string | null;
  upNext: UpNext | null;
  /** Call on every change of the input. */
  update(input: PromptInput): void;
  playNext(): void;
  /** Final: the next episode no longer starts by itself. */
  dismissUpNext(): void;
  stop(): void;
}

export type PromptsStore = StoreApi<PromptsState>;

interface PromptActions {
  seek(time: number): void;
  advance(video: AddonVideo): void;
  close(): void;
}

/** Decides by the position when to offer a skip, show the next-episode card or close the player. */
export function createPromptsStore(clock: Clock, actions: PromptActions): PromptsStore {
  const noticeTimer = createTimer(clock);
  const autoSkipped = new Set<string>();
  /** The player closes at the end, unless it has offered a next episode. After `left`, updates are ignored. */
  let ending: 'closes' | 'offered' | 'dismissed' | 'left' = 'closes';

  return createStore<PromptsState>()((set, get) => {
    function decideSkip({ time, duration, isLive, segments, skipIntro, isPartyGuest }: PromptInput) {
      const segment = duration > 0 && !isLive && !isPartyGuest ? activeSkipSegment(segments, time) : undefined;
      const key = `${segment?.type}:${segment?.startTime}`;
      if (segment && skipIntro && !isOutro(segment) && !autoSkipped.has(key)) {
        autoSkipped.add(key);
        set({ offered: null, skipped: segmentCategory(segment.type) });
        noticeTimer.start(SKIP_NOTICE_MS, () => set({ skipped: null }));
        actions.seek(segment.endTime);
        return;
      }
      const offered = segment && time < segment.startTime + SKIP_OFFER_SECONDS ? segment : null;
      if (offered !== get().offered) set({ offered });
    }

    function decideUpNext({ time, duration, endCountsFrom, segments, next, autoNext }: PromptInput) {
      if (ending === 'dismissed' || duration < UP_NEXT_MIN_DURATION) return;
      const promptStart = upNextStartAfterScene(upNextPromptStart(segments, duration), segments);
      const fromOutro = findEndOutro(segments, duration) !== undefined;
      const shown = get().upNext;
      if (time < promptStart) {
        if (shown && time < promptStart - UP_NEXT_HIDES_BEFORE) set({ upNext: null });
        return;
      }
      const video = shown?.video ?? next;
      if (!video) return;
      ending = 'offered';
      const { shownAt, afterSeek } = shown ?? { shownAt: time - SEEK_SLACK, afterSeek: time < endCountsFrom };
      const upNext = { video, promptStart, fromOutro, shownAt, afterSeek };
      if (shown?.promptStart !== promptStart || shown.fromOutro !== fromOutro) set({ upNext });
      if (!autoNext || time < endCountsFrom || appearedTooLate(upNext, duration)) return;
      if (upNextCountdown({ ...upNext, position: time, duration }).advance) playNext();
    }

    function playNext() {
      const { upNext } = get();
      if (!upNext) return;
      ending = 'left';
      set({ upNext: null });
      actions.advance(upNext.video);
    }

    function decideEnd(input: PromptInput) {
      if (ending !== 'closes' || input.isInParty || input.time < input.endCountsFrom || !isAtEndOfFilm(input)) return;
      ending = 'left';
      actions.close();
    }

    return {
      offered: null,
      skipped: null,
      upNext: null,
      update(input) {
        if (ending === 'left') return;
        decideSkip(input);
        if (input.isPanelOpen && get().upNext) set({ upNext: null });
        if (input.isPanelOpen || input.isLive || input.time > input.duration + PAST_END_TOLERANCE_S) return;
        decideUpNext(input);
        decideEnd(input);
      },
      playNext,
      dismissUpNext() {
        ending = 'dismissed';
        set({ upNext: null });
      },
      stop: noticeTimer.cancel,
    };
  });
}
