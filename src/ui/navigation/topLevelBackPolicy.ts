const EXIT_CONFIRM_WINDOW_MS = 2000;
export const EXIT_CONFIRM_MESSAGE = 'Press back again to exit';
export const HOME_TAB = 'Home';

export interface TopLevelBack {
  /** Something that can be closed lies over the tab. */
  overlayOpen: boolean;
  /** The tab has a step of its own to undo. */
  hasInnerStep: boolean;
  tab: string;
  /** There is a screen beneath the tabs. */
  rootCanGoBack: boolean;
  /** When the first press of a pending exit was made. */
  armedAt: number | null;
  now: number;
}

type TopLevelBackAction = 'closeOverlay' | 'innerStep' | 'goHome' | 'passThrough' | 'exit' | 'armExit';

/** What a press of the back button means on a tab. Every way leads over Home, and out of the app only by two presses. */
export function decideTopLevelBack(press: TopLevelBack): { action: TopLevelBackAction; armedAt: number | null } {
  const { overlayOpen, hasInnerStep, tab, rootCanGoBack, armedAt, now } = press;
  // After a clock that was set back, the next press is a first one again.
  const isConfirmed = armedAt !== null && now >= armedAt && now - armedAt <= EXIT_CONFIRM_WINDOW_MS;
  const steps: [boolean, TopLevelBackAction][] = [
    [overlayOpen, 'closeOverlay'],
    [hasInnerStep, 'innerStep'],
    [tab !== HOME_TAB, 'goHome'],
    [rootCanGoBack, 'passThrough'],
    [isConfirmed, 'exit'],
  ];
  const action = steps.find(([applies]) => applies)?.[1] ?? 'armExit';
  return { action, armedAt: action === 'armExit' ? now : null };
}
