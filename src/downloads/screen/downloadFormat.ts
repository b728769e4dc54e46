import { t } from '#/i18n/messages';
import type { DownloadRecord } from '../downloadTypes';

const KB = 1024;
const MB = 1024 * KB;
const GB = 1024 * MB;

export const TEXT_SEPARATOR = '   ·   ';

/** This and the next two functions return '' for an unknown value. */
export function sizeText(bytes = 0): string {
  if (!(bytes > 0)) return '';
  return bytes >= GB ? `${(bytes / GB).toFixed(1)} GB` : `${Math.max(1, Math.round(bytes / MB))} MB`;
}

export function speedText(bytesPerSecond = 0): string {
  if (!(bytesPerSecond > 0)) return '';
  if (bytesPerSecond >= MB) return `${(bytesPerSecond / MB).toFixed(1)} MB/s`;
  return `${Math.max(1, Math.round(bytesPerSecond / KB))} KB/s`;
}

export function remainingText(seconds = 0): string {
  if (!(seconds > 0 && Number.isFinite(seconds))) return '';
  if (seconds < 60) return t('{s}s left', { s: String(Math.round(seconds)) });
  const minutes = Math.round(seconds / 60);
  if (seconds < 3600) return t('{m} min left', { m: String(minutes) });
  return t('{h}h {m}m left', { h: String(Math.floor(minutes / 60)), m: String(minutes % 60) });
}

/** Undefined while the size is unknown. */
export const percentOf = ({ bytesDownloaded, totalBytes }: DownloadRecord): number | undefined =>
  totalBytes > 0 ? Math.min(100, Math.round((bytesDownloaded / totalBytes) * 100)) : undefined;

export function progressText(record: DownloadRecord): string {
  const percent = percentOf(record);
  if (percent === undefined) return t('Starting…');
  return [`${percent}%`, speedText(record.speedBps), remainingText(record.etaSeconds)]
    .filter(Boolean)
    .join(TEXT_SEPARATOR);
}

/** '' without completed downloads. */
export function summaryText(records: readonly DownloadRecord[]): string {
  const saved = records.filter(({ status }) => status === 'completed');
  if (saved.length === 0) return '';
  const size = sizeText(saved.reduce((sum, { totalBytes }) => sum + (totalBytes || 0), 0));
  return [
    t('{count} {countCount, plural, one {file} other {files}} saved', {
      count: String(saved.length),
      countCount: saved.length,
    }),
    size,
  ]
    .filter(Boolean)
    .join('  ·  ');
}
