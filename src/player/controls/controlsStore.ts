import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { addSkip, type SeekJump, SKIP_FEEDBACK_FADE_OUT_MS, SKIP_FEEDBACK_HOLD_MS } from './skipFeedback';

export const CONTROLS_FADE_IN_MS = 200;
export const CONTROLS_FADE_OUT_MS = 300;
/** Milliseconds from the last touch until the controls hide. */
const CONTROLS_TIMEOUT = 4000;
const ASPECT_NOTICE_MS = 1500;
/** Keeps the controls visible longer for keyboard users, who need more time. */
const KEYBOARD_TIMEOUT_FACTOR = 10;

export type PlayerPanel = 'speed' | 'audio' | 'subtitles' | 'episodes' | 'sources';

export type SubtitleView = 'tracks' | 'timing' | 'style';

interface ControlsState {
  /** While `fading`, the controls are still rendered and can be pressed. */
  visibility: 'shown' | 'fading' | 'hidden';
  panel: PlayerPanel | null;
  subtitleView: SubtitleView;
  /** Unlike a panel, the party's chat doesn't keep the controls visible. */
  chatOpen: boolean;
  /** Height of the bottom controls. Overlays leave this space free even while the controls are hidden. */
  bottomBarHeight: number;
  feedback: { jump: SeekJump; leaving: boolean } | null;
  aspectNotice: string | null;
  /** Also restarts the hide timer. */
  showControls(): void;
  toggleControls(): void;
  /** `still` is true while the film is paused or at its end. */
  setStill(still: boolean): void;
  setScrubbing(scrubbing: boolean): void;
  /** `covered` is true while the loading cover hides the controls. The hide timer starts once the cover is gone. */
  setCovered(covered: boolean): void;
  /** `focused` is true while a control has keyboard focus. */
  setFocused(focused: boolean): void;
  openPanel(panel: PlayerPanel): void;
  setSubtitleView(view: SubtitleView): void;
  closePanel(): void;
  setChatOpen(open: boolean): void;
  setBottomBarHeight(height: number): void;
  showJump(seconds: number): void;
  showAspectNotice(label: string): void;
  /** Cancels the timers. */
  stop(): void;
}

export type ControlsStore = StoreApi<ControlsState>;

/** Whether the timing or style of the subtitles is being edited. They must then be visible at their real position. */
export const isAdjustingSubtitles = ({ panel, subtitleView }: ControlsState): boolean =>
  panel === 'subtitles' && subtitleView !== 'tracks';

/**
 * Shows and hides the controls. They hide after a timeout, except while the film is paused or ended, a panel is open,
 * the seek bar is dragged, or the loading cover is shown.
 */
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
      bottomBarHeight: 0,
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
      setBottomBarHeight: (bottomBarHeight) => set({ bottomBarHeight }),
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
