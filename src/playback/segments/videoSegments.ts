import { chapterSegments, type FileChapter } from './chapterTitles';
import { type MediaSegmentRecord, mergeSkipSegments, serverSkipSegments } from './mediaServerSkipSegments';
import { mergeChapterSegments, type SkipSegments } from './skipSegments';
import { dropImpossibleSkipSegments } from './upNextTiming';

interface SegmentSources {
  chapters: readonly FileChapter[] | null;
  serverRecords?: readonly MediaSegmentRecord[] | null;
  /** Segments from `SkipIntroService`. */
  services: SkipSegments;
  duration: number;
  isFilm: boolean;
}

/** The playing video's segments, for the seek bar, the Skip button, the next-episode card and the watched mark. */
export function videoSegments({ chapters, serverRecords, services, duration, isFilm }: SegmentSources): SkipSegments {
  const merged = mergeSkipSegments(serverSkipSegments(serverRecords, duration), services);
  const possible = dropImpossibleSkipSegments(merged, duration);
  return mergeChapterSegments(
    chapterSegments(chapters ?? [], duration).map((segment) => ({ ...segment, source: 'chapter' })),
    possible.filter(({ source }) => source !== 'server'),
    duration,
    isFilm,
    possible.filter(({ source }) => source === 'server'),
  );
}
