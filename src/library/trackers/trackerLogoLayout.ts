/** Names a tracker's mark: what a tracker's description keeps as its `logo`. */
export interface TrackerLogoName {
  kind: 'simkl-logo' | 'pindle-mark';
}

const SIMKL_LOGO_ASPECT = 1;
const PINDLE_MARK_ASPECT = 438.48 / 214;
const PINDLE_MARK_MIN_HEIGHT = 16;
/** What a mark is drawn at when nobody asks for more, and never less. */
export const TRACKER_LOGO_HEIGHT = PINDLE_MARK_MIN_HEIGHT;

/** The room kept free beside a mark. */
const trackerLogoClearSpace = (height: number): number => height;
export const TRACKER_LOGO_CLEAR_SPACE = trackerLogoClearSpace(TRACKER_LOGO_HEIGHT);

/** The row's left padding, the width of its icon slot, and from there to the label. */
const SETTINGS_ROW_LOGO_SLOT = { padding: 20, slot: 32, gap: 14 } as const;

export const trackerLogoAspect = ({ kind }: TrackerLogoName): number =>
  kind === 'simkl-logo' ? SIMKL_LOGO_ASPECT : PINDLE_MARK_ASPECT;

/**
 * A mark in the icon slot of a Settings row: centred, but a wide one gives way to the left until its clear space before
 * the label is kept.
 */
export function rowLogoLayout(logo: TrackerLogoName) {
  const { padding, slot, gap } = SETTINGS_ROW_LOGO_SLOT;
  const aspect = trackerLogoAspect(logo);
  const isWide = aspect > 1.2;
  const height = isWide ? PINDLE_MARK_MIN_HEIGHT : 28;
  const width = height * aspect;
  const left = padding + (slot - width) / 2;
  const labelStart = padding + slot + gap;
  const reserve = isWide ? trackerLogoClearSpace(height) : 0;
  const shiftX = Math.min(0, labelStart - reserve - (left + width));
  const clearLeft = left + shiftX;
  return { height, width, shiftX, clearLeft, clearRight: labelStart - (clearLeft + width) };
}
