/** In milliseconds. */
export interface SyncInterval {
  s: number;
  e: number;
}

/** A part of the subtitle with its own offset. `from` and `to` are subtitle times. */
export interface SyncSegment {
  from: number;
  to: number;
  b: number;
}

/** Maps subtitle time t to video time a·t + b. */
export interface SubtitleSyncResult {
  /** If false, the subtitle should stay unchanged. */
  apply: boolean;
  a: number;
  /** Null if there are segments. */
  b: number | null;
  segments: SyncSegment[] | null;
  reason: string;
}

/** Parameters of the alignment. Times are in milliseconds. */
export const SYNC_P = {
  MAX_CUE_MS: 10_000,
  /** The maximum offset in each direction, and the steps of the search. */
  RANGE_MS: 120_000,
  COARSE_MS: 400,
  MID_MS: 50,
  FINE_MS: 10,
  /** Offsets with a high score count as one peak if they are closer than this. */
  PEAK_EXCL_MS: 2000,
  /** Ratios between the frame rates 23.976, 24, 25, 29.97 and 30. */
  RATIOS: [
    1, 0.96, 1.0416666666666667, 0.95904, 1.0427093760427095, 0.999, 1.001001001001001, 0.8341675008341676,
    1.1987999999999999, 0.8, 1.25,
  ],
  RATIO_SCAN_MS: 1000,
  /** The factor by which another scale must beat the score of scale 1. */
  RATIO_GAIN: 1.05,
  FIT_PART_MS: 600_000,
  FIT_PART_MIN_CUES: 20,
  FIT_PART_MIN_LIFT: 0.3,
  FIT_MIN_PARTS: 4,
  FIT_ITERS: 4,
  FIT_LOCAL_MS: 30_000,
  MIN_CUES: 40,
  MIN_COUNT_RATIO: 0.4,
  MIN_SCORE: 0.55,
  MIN_LIFT: 0.5,
  MIN_MARGIN: 0.4,
  HALF_AGREE_MS: 250,
  /** Smaller offsets count as in sync. */
  NOOP_MS: 500,
  /** The maximum number of offset changes, and the penalty for each as a share of the total subtitle time. */
  SPLIT_MAX: 2,
  SPLIT_PENALTY_FRAC: 0.03,
  SEG_MIN_FRAC: 0.08,
  SEG_MIN_CUES: 40,
  SEG_MIN_SCORE: 0.55,
  SEG_MIN_MARGIN: 0.3,
  /** How much better several offsets must score than one. */
  A3_GAIN: 0.05,
} as const;
