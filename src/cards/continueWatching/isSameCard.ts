import { type EpisodeAvailabilitySummary, episodeSignal } from '#/library/episodes/episodeAvailability';
import type { CardSize } from '#/ui/layout/cardShape';
import type { ContinueEntry, ContinueLayout } from './continueCardData';

export interface ContinueCardInput {
  entry: ContinueEntry;
  layout: ContinueLayout;
  size: CardSize;
  summary: EpisodeAvailabilitySummary | undefined;
  isDownloaded: boolean;
  onPress: (entry: ContinueEntry) => void;
  onLongPress: ((entry: ContinueEntry) => void) | undefined;
}

function isSameEntry(a: ContinueEntry, b: ContinueEntry): boolean {
  const keys = Object.keys(a) as (keyof ContinueEntry)[];
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key]);
}

function chipOf(summary: EpisodeAvailabilitySummary | undefined, now: Date): string {
  const signal = episodeSignal(summary, now, { suppressSeasonLabel: true });
  return signal.kind === 'none' ? '' : `${signal.kind} ${signal.label}`;
}

/** Compares by content, since the library recreates all entries and summaries with each save. */
export function isSameCard(a: ContinueCardInput, b: ContinueCardInput, now = new Date()): boolean {
  return (
    a.layout === b.layout &&
    a.size.width === b.size.width &&
    a.size.height === b.size.height &&
    a.isDownloaded === b.isDownloaded &&
    a.onPress === b.onPress &&
    a.onLongPress === b.onLongPress &&
    isSameEntry(a.entry, b.entry) &&
    (a.summary === b.summary || chipOf(a.summary, now) === chipOf(b.summary, now))
  );
}
