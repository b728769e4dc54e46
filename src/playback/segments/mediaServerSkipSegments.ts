import {
  inOtherCategories,
  type SkipSegment,
  type SkipSegments,
  type SkipSegmentType,
  sortedByStart,
} from './skipSegments';

export interface MediaSegmentRecord {
  Type?: string | null;
  StartTicks?: number | null;
  EndTicks?: number | null;
}

const TICKS_PER_SECOND = 10_000_000;
const TYPES = new Map<unknown, SkipSegmentType>([
  ['Intro', 'intro'],
  ['Recap', 'recap'],
  ['Outro', 'outro'],
]);

/** False if length or position is unlikely. Servers detect segments by comparing audio, and are sometimes wrong. */
function isPlausible({ type, startTime, endTime }: SkipSegment, duration: number): boolean {
  const length = endTime - startTime;
  if (!(startTime >= 0 && endTime <= duration + 5)) return false;
  if (type === 'outro') return startTime > duration * 0.6 && length >= 10 && length <= 900;
  return startTime < duration * 0.4 && endTime <= duration * 0.5 && length >= 5 && length <= 180;
}

export function serverSkipSegments(
  records: readonly MediaSegmentRecord[] | null | undefined,
  duration: number,
): SkipSegment[] {
  if (!(duration > 0)) return [];
  const segments = (records ?? []).flatMap(({ Type, StartTicks, EndTicks }): SkipSegment[] => {
    const type = TYPES.get(Type);
    if (!type || StartTicks == null || EndTicks == null) return [];
    return [{ type, startTime: StartTicks / TICKS_PER_SECOND, endTime: EndTicks / TICKS_PER_SECOND, source: 'server' }];
  });
  return sortedByStart(segments.filter((segment) => isPlausible(segment, duration)));
}

export const mergeSkipSegments = (server: SkipSegments, others: SkipSegments): SkipSegments =>
  server.length === 0 ? others : sortedByStart([...server, ...inOtherCategories(server, others)]);
