/** How the timing of one subtitle on one file was handled. */
export interface SubtitleTimingReport {
  /** Whether the search carried the file's hash, and how many subtitles it found. */
  hash: boolean | null;
  files: number | null;
  /** The subtitle's place among the add-ons' of its language, from 1. */
  rank: number | null;
  wasSynced: boolean;
  /** The viewer's last correction other than 0; 0 without one. */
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
