import { t } from '#/i18n/messages';
import { downloadErrorMessage } from './downloadErrors';
import type { DownloadRecord } from './downloadTypes';

export interface SeasonBlock {
  /** Null for a film, and for an episode without a season. */
  season: number | null;
  items: DownloadRecord[];
}

/** The downloads of one title. */
export interface DownloadGroup {
  imdbId: string;
  title: string;
  type: string;
  poster: string | undefined;
  posterPath: string | undefined;
  /** By season, then episode. */
  items: DownloadRecord[];
  seasons: SeasonBlock[];
  lastActivity: string;
}

function groupOf(records: [DownloadRecord, ...DownloadRecord[]]): DownloadGroup {
  const { imdbId, title, type } = records[0];
  const items = [...records].sort((a, b) => (a.season ?? 0) - (b.season ?? 0) || (a.episode ?? 0) - (b.episode ?? 0));
  const seasons: SeasonBlock[] = [];
  for (const item of items) {
    const season = type === 'series' ? (item.season ?? null) : null;
    const last = seasons.at(-1);
    if (last?.season === season) last.items.push(item);
    else seasons.push({ season, items: [item] });
  }
  return {
    imdbId,
    title,
    type,
    items,
    seasons,
    poster: records.find(({ poster }) => poster)?.poster,
    posterPath: records.find(({ posterPath }) => posterPath)?.posterPath,
    lastActivity:
      records
        .map(({ updatedAt }) => updatedAt)
        .sort()
        .at(-1) ?? '',
  };
}

/** Groups are sorted by their latest activity. */
export function groupDownloads(records: readonly DownloadRecord[]): DownloadGroup[] {
  const byTitle = new Map<string, [DownloadRecord, ...DownloadRecord[]]>();
  for (const record of records) {
    const group = byTitle.get(record.imdbId);
    if (group) group.push(record);
    else byTitle.set(record.imdbId, [record]);
  }
  return [...byTitle.values()]
    .map(groupOf)
    .sort((a, b) => b.lastActivity.localeCompare(a.lastActivity) || a.title.localeCompare(b.title));
}

const outlineOf = ({ posterPath, items }: DownloadGroup) => JSON.stringify([posterPath, items.map(({ key }) => key)]);

/**
 * Updates the groups on screen. They keep their order, since downloads that run at the same time would keep changing
 * places. New titles are added at the top. Unchanged groups and lists stay the same object.
 */
export function regroupDownloads(shown: DownloadGroup[], records: readonly DownloadRecord[]): DownloadGroup[] {
  const indexes = new Map(shown.map(({ imdbId }, index) => [imdbId, index]));
  const indexOf = ({ imdbId }: DownloadGroup) => indexes.get(imdbId) ?? -1;
  const groups = groupDownloads(records)
    .sort((a, b) => indexOf(a) - indexOf(b))
    .map((group) => {
      const before = shown[indexOf(group)];
      return before && outlineOf(before) === outlineOf(group) ? before : group;
    });
  return groups.length === shown.length && groups.every((group, index) => group === shown[index]) ? shown : groups;
}

export function seasonHeading(season: number | null | undefined): string | undefined {
  if (season == null) return undefined;
  return season === 0 ? t('Specials') : t('Season {season}', { season: String(season) });
}

export function episodeRowLabel({ type, episode, episodeTitle }: DownloadRecord): string {
  const title = episodeTitle?.trim();
  if (type !== 'series' || episode == null) return title || t('Movie');
  return title
    ? t('E{episode} · {title}', { episode: String(episode), title })
    : t('Episode {episode}', { episode: String(episode) });
}

type DownloadRowState =
  | { kind: 'completed' }
  | { kind: 'progress' }
  | { kind: 'neutral'; icon: 'pause' | 'queue' | 'wifi'; label: string }
  | { kind: 'failed'; label: string };

export function downloadRowState(record: DownloadRecord): DownloadRowState {
  const { status } = record;
  if (status === 'completed') return { kind: 'completed' };
  if (status === 'failed') return { kind: 'failed', label: downloadErrorMessage(record.error, record.errorCode) };
  if (status === 'paused') return { kind: 'neutral', icon: 'pause', label: t('Paused') };
  if (status === 'queued' && record.waitingForSlot) return { kind: 'neutral', icon: 'queue', label: t('Queued') };
  if (record.waitingForConnection) return { kind: 'neutral', icon: 'wifi', label: t('Waiting for connection') };
  return { kind: 'progress' };
}

interface NamedVideo {
  name?: string | null;
  title?: string | null;
}

export const knownEpisodeTitle = ({ name, title }: NamedVideo): string | undefined =>
  name?.trim() || title?.trim() || undefined;
