import { clamp } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { yearFrom } from '#/library/titles/titleText';

const joined = (parts: readonly (string | null | undefined)[]) => parts.filter(Boolean).join(' · ');

/** "1h 30m". At least one minute. */
function formatRemaining(seconds: number): string {
  const minutes = Math.max(1, Math.ceil(seconds / 60));
  const h = Math.floor(minutes / 60);
  const m = minutes % 60;
  if (h === 0) return t('{m}m', { m });
  return m === 0 ? t('{h}h', { h }) : t('{h}h {m}m', { h, m });
}

interface ProgressInput {
  /** Percent. */
  progress?: number | null;
  runtimeSeconds?: number | null;
  positionSeconds?: number | null;
}

const finite = (value: number | null | undefined) =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** "42m left", or "37% watched" if the runtime is unknown. */
export function progressSubline(input: ProgressInput): string | null {
  const progress = finite(input.progress);
  const runtime = finite(input.runtimeSeconds) ?? 0;
  const position = finite(input.positionSeconds) ?? 0;
  const watched =
    position > 0 ? position : progress === undefined ? undefined : (clamp(progress, 0, 100) / 100) * runtime;
  if (runtime > 0 && watched !== undefined) {
    return t('{formatRemaining} left', { formatRemaining: formatRemaining(runtime - watched) });
  }
  return progress !== undefined && progress > 0
    ? t('{min}% watched', { min: clamp(Math.round(progress), 1, 99) })
    : null;
}

interface BackdropLineInput {
  type?: string | null;
  season?: number | null;
  episode?: number | null;
  year?: number | string | null;
  isNextUp?: boolean;
  subline?: string | null;
}

/** "S1 E2 · 42m left" */
export function backdropCardLine({ type, season, episode, year, isNextUp, subline }: BackdropLineInput): string | null {
  const isEpisode = type === 'series' && season != null && episode != null;
  const what = isEpisode ? `S${season} E${episode}` : type === 'movie' && year ? String(year) : null;
  return joined([what, isNextUp ? t('Ready to watch') : subline]) || null;
}

/** The first year of a range such as "2019–2023". Other text is returned unchanged. */
export function releaseYearText(release: string | null | undefined): string {
  const year = yearFrom(/^\s*(\d{4})(?!\d)/.exec(release ?? '')?.[1]);
  return year?.toString() ?? release ?? '';
}
