import { WATCHED_PROGRESS_PERCENT } from '#/library/history/historyProgressRules';

export type SkipSegmentType = 'intro' | 'mixed-intro' | 'recap' | 'outro' | 'mixed-outro' | 'post-credits';
export type SegmentCategory = 'intro' | 'recap' | 'outro' | 'post-credits';
type SegmentMarkKind = 'intro' | 'recap' | 'credits' | 'post-credits';

/** Times are in seconds. `endTime` is exclusive. */
export interface SkipSegment {
  type: SkipSegmentType;
  startTime: number;
  endTime: number;
  source?: 'chapter' | 'server' | 'introdb' | 'aniskip';
}

export type SkipSegments = readonly SkipSegment[];

const SEGMENT_END_TOLERANCE_S = 5;
const CREDITS_CLIP_MIN_S = 10;
/** If credits end more than this after the file does, the segment times are for a longer cut. */
const OTHER_VERSION_OFFSET_S = 10;
const CREDITS_END_FIT_S = 180;
const INTRO_MAX_START_FRACTION = 0.3;
const CREDITS_MIN_START_FRACTION = 0.5;

export function segmentCategory(type: SkipSegmentType): SegmentCategory {
  if (type === 'mixed-intro') return 'intro';
  return type === 'mixed-outro' ? 'outro' : type;
}

export function segmentMarkKind(type: SkipSegmentType): SegmentMarkKind {
  const category = segmentCategory(type);
  return category === 'outro' ? 'credits' : category;
}

export const knownDuration = (duration: number): boolean => Number.isFinite(duration) && duration > 0;
export const sortedByStart = (segments: SkipSegments): SkipSegment[] =>
  segments.toSorted((a, b) => a.startTime - b.startTime);
export const isOutro = ({ type }: SkipSegment): boolean => segmentCategory(type) === 'outro';
const isScene = ({ type }: SkipSegment) => type === 'post-credits';
const isClosing = (segment: SkipSegment) => isOutro(segment) || isScene(segment);
/** Infinity for an empty list. */
const earliestStart = (segments: SkipSegments) => Math.min(...segments.map(({ startTime }) => startTime));

/** Segments of `others` whose category is missing in `first`. */
export const inOtherCategories = (first: SkipSegments, others: SkipSegments): SkipSegment[] =>
  others.filter(({ type }) => !first.some((own) => segmentCategory(own.type) === segmentCategory(type)));

function clipped(segment: SkipSegment, duration: number): SkipSegment {
  const { startTime, endTime } = segment;
  const overruns = Number.isFinite(endTime) && endTime > duration + SEGMENT_END_TOLERANCE_S;
  const isClipped = isOutro(segment) && overruns && startTime <= duration - CREDITS_CLIP_MIN_S;
  return isClipped ? { ...segment, endTime: duration } : segment;
}

function fitsFile(segment: SkipSegment, duration: number): boolean {
  const { startTime, endTime, type } = segment;
  if (!(startTime >= 0 && startTime < duration)) return false;
  if (!(endTime > startTime && endTime <= duration + SEGMENT_END_TOLERANCE_S)) return false;
  if (isClosing(segment)) return startTime >= duration * CREDITS_MIN_START_FRACTION;
  return type === 'recap' || startTime < duration * INTRO_MAX_START_FRACTION;
}

/** If two segments of a category overlap, keeps the earlier one. */
function withoutOverlaps(segments: SkipSegments): SkipSegment[] {
  const ends = new Map<SegmentCategory, number>();
  const passed = sortedByStart(segments).filter(({ type, startTime, endTime }) => {
    if (startTime < (ends.get(segmentCategory(type)) ?? 0)) return false;
    ends.set(segmentCategory(type), endTime);
    return true;
  });
  return segments.filter((segment) => passed.includes(segment));
}

/**
 * Keeps the segments that can belong to a file of this length. Returns the same array if all can.
 *
 * Credits that run past the file's end are shortened. Credits, or the scene after them, must end near the file's end. A
 * post-credits scene can't start before the credits, and intros and recaps must end before them. `creditsOnly`, for
 * films, drops intros and recaps.
 */
export function trustSkipSegments(segments: SkipSegments, duration: number, creditsOnly = false): SkipSegments {
  if (!knownDuration(duration)) return segments;
  const isOfLongerCut = segments.some(
    (segment) =>
      isClosing(segment) && Number.isFinite(segment.endTime) && segment.endTime > duration + OTHER_VERSION_OFFSET_S,
  );
  const reachesEnd = ({ endTime }: SkipSegment) => duration - endTime <= CREDITS_END_FIT_S;
  const fitting = withoutOverlaps(
    segments
      .map((segment) => clipped(segment, duration))
      .filter((segment) => fitsFile(segment, duration) && (isClosing(segment) || !(creditsOnly || isOfLongerCut))),
  );
  const lateScenes = fitting.filter((segment) => isScene(segment) && reachesEnd(segment));
  const outros = fitting
    .filter(isOutro)
    .filter((outro) => reachesEnd(outro) || lateScenes.some(({ startTime }) => startTime >= outro.startTime));
  const scenes = lateScenes.filter(({ startTime }) => outros.length === 0 || startTime >= earliestStart(outros));
  const closing = [...outros, ...scenes];
  const trusted = fitting.filter((segment) =>
    isClosing(segment) ? closing.includes(segment) : segment.endTime <= earliestStart(closing),
  );
  return segments.every((segment, index) => segment === trusted[index]) ? segments : trusted;
}

function creditsStart(segments: SkipSegments): number | undefined {
  const outros = segments.filter(isOutro);
  const closing = outros.length > 0 ? outros : segments.filter(isScene);
  return closing.length > 0 ? earliestStart(closing) : undefined;
}

export const watchedAtSeconds = (segments: SkipSegments, duration: number): number =>
  Math.min((duration * WATCHED_PROGRESS_PERCENT) / 100, creditsStart(segments) ?? duration);

export const isFinishedPosition = (position: number, duration: number, segments: SkipSegments): boolean =>
  knownDuration(duration) && Number.isFinite(position) && position >= watchedAtSeconds(segments, duration);

/** Takes each category from one source: the file's chapters, else the media server, else the skip-time services. */
export function mergeChapterSegments(
  chapters: SkipSegments,
  services: SkipSegments,
  duration: number,
  creditsOnly = false,
  server: SkipSegments = [],
): SkipSegments {
  const taken: SkipSegment[] = [];
  for (const source of [chapters, server, services]) {
    taken.push(...inOtherCategories(taken, trustSkipSegments(source, duration, creditsOnly)));
  }
  return trustSkipSegments(sortedByStart(taken), duration, creditsOnly);
}

/** A scene after the credits is never offered for skipping. */
export const activeSkipSegment = (segments: SkipSegments, time: number): SkipSegment | undefined =>
  segments.find((segment) => !isScene(segment) && segment.startTime <= time && time < segment.endTime);

export function sceneAfterCredits(segment: SkipSegment, segments: SkipSegments, time: number): SkipSegment | undefined {
  if (!isOutro(segment)) return undefined;
  return sortedByStart(segments).find(
    (scene) => isScene(scene) && scene.startTime > time && scene.startTime >= segment.startTime,
  );
}

export const skipTarget = (segment: SkipSegment, segments: SkipSegments, time: number): number =>
  sceneAfterCredits(segment, segments, time)?.startTime ?? segment.endTime;

/** The card for the next episode never covers a scene after the credits. */
export const upNextStartAfterScene = (promptStart: number, segments: SkipSegments): number =>
  Math.max(promptStart, ...segments.filter(isScene).map(({ endTime }) => endTime));
