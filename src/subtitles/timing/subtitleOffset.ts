import type { SubtitleTimingSupport } from '../trackTypes';

/** In seconds, in both directions. */
export const SUBTITLE_OFFSET_LIMIT_S = 300;

/** The offset only applies to the subtitle that it was set for. */
export interface SubtitleOffsetState {
  value: number;
  /** "addon:" with an online subtitle's id, "embedded" for any embedded track, "off", or null. */
  owner: string | null;
}

export function savedSubtitleOffsetKey(savedChoice: string | null | undefined): string | null {
  const choice = savedChoice?.trim();
  if (!choice) return null;
  return choice === 'off' || choice.startsWith('addon:') ? choice : 'embedded';
}

export const offsetForSelection = ({ value, owner }: SubtitleOffsetState, key: string | null): number =>
  key === null || key === owner ? value : 0;

/** The "exo" engine delivers embedded text only when it is due. Such text can be delayed, but not shown earlier. */
export function subtitleTimingSupport(subtitle: {
  source: 'off' | 'addon' | 'embedded';
  engine: 'exo' | 'mpv';
  isBitmap?: boolean;
}): SubtitleTimingSupport {
  if (subtitle.source === 'off') return 'none';
  if (subtitle.source === 'addon' || subtitle.engine === 'mpv') return 'both';
  return subtitle.isBitmap ? 'none' : 'laterOnly';
}

export function effectiveSubtitleOffset(offset: number, support: SubtitleTimingSupport): number {
  if (!Number.isFinite(offset) || support === 'none') return 0;
  return support === 'laterOnly' ? Math.max(0, offset) : offset;
}
