import { timeOf } from '#/core/values/times';

/** "5m ago". English everywhere. */
export function formatRelativeTime(time: string | null | undefined, now = Date.now()): string {
  const at = timeOf(time);
  if (at === undefined) return '';
  const minutes = Math.max(0, Math.floor((now - at) / 60_000));
  const hours = Math.floor(minutes / 60);
  if (minutes < 1) return 'just now';
  if (hours < 1) return `${minutes}m ago`;
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}
