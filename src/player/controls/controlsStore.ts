import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { CONTROLS_TIMEOUT } from '#/playback/session/playerSession';
import { addSkip, type SeekJump, SKIP_FEEDBACK_FADE_OUT_MS, SKIP_FEEDBACK_HOLD_MS } from './skipFeedback';

export const CONTROLS_FADE_IN_MS = 200;
export const CONTROLS_FADE_OUT_MS = 300;
const ASPECT_NOTICE_MS = 1500;
/** Whoever steers by keyboard may need long from one key to the next. */
const KEYBOARD_TIMEOUT_FACTOR = 10;

export type PlayerPanel = 'speed' | 'audio' | 'subtitles' | 'episodes' | 'sources';

export type SubtitleView = 'tracks' | 'timing' | 'style';

interface ControlsState {
  /** While they fade out they are still drawn and can be pressed. */
  visibility: 'shown' | 'fading' | 'hidden';
  panel: PlayerPanel | null;
  /** What the subtitles panel shows. */
  subtitleView: SubtitleView;
  /** Unlike a panel, the party's chat does not keep the controls up. */
  chatOpen: boolean;
  /** Whatever floats over the picture stands above the deck, also while it is hidden. */
  deckHeight: number;
  feedback: { jump: SeekJump; leaving: boolean } | null;
  aspectNotice: string | null;
  /** Also starts the time until they hide anew. */
  showControls(): void;
  toggleControls(): void;
  /** The film stands, in a pause or at its end. */
  setStill(still: boolean): void;
  setScrubbing(scrubbing: boolean): void;
  /** The loading cover lies over them: their time begins once they are seen. */
  setCovered(covered: boolean): void;
  /** The keyboard's focus is on one of them. */
  setFocused(focused: boolean): void;
  openPanel(panel: PlayerPanel): void;
  setSubtitleView(view: SubtitleView): void;
  closePanel(): void;
  setChatOpen(open: boolean): void;
  setDeckHeight(height: number): void;
  showJump(seconds: number): void;
  showAspectNotice(label: string): void;
  /** Ends the timers. */
  stop(): void;
}

export type ControlsStore = StoreApi<ControlsState>;

/** The timing or the look of the subtitles is being set: they must be seen, and where they will stand. */
export const isSettingSubtitles = ({ panel, subtitleView }: ControlsState): boolean =>
  panel === 'subtitles' && subtitleView !== 'tracks';

/** When the controls are seen: they hide after a quiet while, unless a film that stands, an open panel, a drag or the loading cover keeps them. */
export function createControlsStore(clock: Clock): ControlsStore {
  const hideTimer = createTimer(clock);
  const feedbackTimer = createTimer(clock);
  const noticeTimer = createTimer(clock);
  const keptBy = { still: false, drag: false, cover: false };
  let isFocused = false;

  return createStore<ControlsState>()((set, get) => {
    function hideControls() {
      isFocused = false;
      set({ visibility: 'fading' });
      hideTimer.start(CONTROLS_FADE_OUT_MS, () => set({ visibility: 'hidden' }));
    }

    function scheduleControlsHide() {
      const { visibility, panel } = get();
      if (visibility !== 'shown') return;
      if (keptBy.still || keptBy.drag || keptBy.cover || panel) hideTimer.cancel();
      else hideTimer.start(CONTROLS_TIMEOUT * (isFocused ? KEYBOARD_TIMEOUT_FACTOR : 1), hideControls);
    }

    function showControls() {
      if (get().visibility !== 'shown') set({ visibility: 'shown' });
      scheduleControlsHide();
    }

    return {
      visibility: 'shown',
      panel: null,
      subtitleView: 'tracks',
      setSubtitleView: (subtitleView) => set({ subtitleView }),
      chatOpen: false,
      setChatOpen: (chatOpen) => set({ chatOpen }),
      deckHeight: 0,
      feedback: null,
      aspectNotice: null,
      showControls,
      toggleControls: () => (get().visibility === 'shown' ? hideControls() : showControls()),
      setStill(still) {
        keptBy.still = still;
        if (still) showControls();
        else scheduleControlsHide();
      },
      setScrubbing(scrubbing) {
        keptBy.drag = scrubbing;
        showControls();
      },
      setCovered(covered) {
        keptBy.cover = covered;
        scheduleControlsHide();
      },
      setFocused(focused) {
        isFocused = focused;
        scheduleControlsHide();
      },
      openPanel(panel) {
        set({ panel, subtitleView: 'tracks' });
        showControls();
      },
      closePanel() {
        set({ panel: null });
        scheduleControlsHide();
      },
      setDeckHeight: (deckHeight) => set({ deckHeight }),
      showJump(seconds) {
        const { feedback } = get();
        const jump = addSkip(feedback && !feedback.leaving ? feedback.jump : null, seconds);
        set({ feedback: { jump, leaving: false } });
        feedbackTimer.start(SKIP_FEEDBACK_HOLD_MS, () => {
          set({ feedback: { jump, leaving: true } });
          feedbackTimer.start(SKIP_FEEDBACK_FADE_OUT_MS, () => set({ feedback: null }));
        });
      },
      showAspectNotice(label) {
        set({ aspectNotice: label });
        noticeTimer.start(ASPECT_NOTICE_MS, () => set({ aspectNotice: null }));
      },
      stop() {
        noticeTimer.cancel();
        hideTimer.cancel();
        feedbackTimer.cancel();
      },
    };
  });
}
