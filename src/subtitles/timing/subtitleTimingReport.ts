/** How the timing of a subtitle was corrected. */
export interface SubtitleTimingReport {
  /** Whether the search included the file's hash, and how many subtitles it found. */
  hash: boolean | null;
  files: number | null;
  /** The subtitle's position among the add-ons' results in its language, from 1. */
  rank: number | null;
  wasSynced: boolean;
  /** The user's last correction other than 0, or else 0. */
  correctedMs: number;
}

const BUCKETS: readonly [below: number, name: string][] = [
  [500, 'lt0.5s'],
  [2000, '0.5-2s'],
  [10_000, '2-10s'],
];

const correctionBucket = (ms: number) => BUCKETS.find(([below]) => Math.abs(ms) < below)?.[1] ?? 'gt10s';
const flag = (value: boolean | null) => (value === null ? 'u' : value ? 'y' : 'n');

export function timingContextLine({ hash, files, rank, wasSynced, correctedMs }: SubtitleTimingReport): string {
  const corrected = correctedMs !== 0;
  return [
    `hash=${flag(hash)}`,
    `files=${files ?? -1}`,
    `rank=${rank ?? -1}`,
    `method=${corrected ? 'manual' : wasSynced ? 'a3plus' : 'none'}`,
    `auto=${flag(wasSynced)}`,
    `corrected=${flag(corrected)}`,
    `bucket=${corrected ? correctionBucket(correctedMs) : 'none'}`,
  ].join(' ');
}
