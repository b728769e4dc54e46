export interface TrackerLogoDescriptor {
  kind: 'simkl-logo' | 'pindle-mark';
}

const SIMKL_LOGO_ASPECT = 1;
const PINDLE_MARK_ASPECT = 438.48 / 214;
const PINDLE_MARK_MIN_HEIGHT = 16;
/** The default and minimum height of a logo. */
export const TRACKER_LOGO_HEIGHT = PINDLE_MARK_MIN_HEIGHT;

/** The space to keep free beside a logo. */
const trackerLogoClearSpace = (height: number): number => height;
export const TRACKER_LOGO_CLEAR_SPACE = trackerLogoClearSpace(TRACKER_LOGO_HEIGHT);

/** The row's left padding, the width of its icon slot, and the gap between slot and label. */
const SETTINGS_ROW_LOGO_SLOT = { padding: 20, slot: 32, gap: 14 } as const;

export const trackerLogoAspect = ({ kind }: TrackerLogoDescriptor): number =>
  kind === 'simkl-logo' ? SIMKL_LOGO_ASPECT : PINDLE_MARK_ASPECT;

/**
 * Centres a logo in the icon slot of a Settings row. A wide one moves to the left, to keep its clear space before the
 * label.
 */
export function rowLogoLayout(logo: TrackerLogoDescriptor) {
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
