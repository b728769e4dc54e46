import { useEffect, useState } from 'react';
import { parseTime } from '#/core/values/times';
import { t } from '#/i18n/messages';

/** "5m ago" */
export function formatRelativeTime(time: string | null | undefined, now = Date.now()): string {
  const at = parseTime(time);
  if (at === undefined) return '';
  const minutes = Math.max(0, Math.floor((now - at) / 60_000));
  const hours = Math.floor(minutes / 60);
  if (minutes < 1) return t('just now');
  if (hours < 1) return t('{m}m ago', { m: String(minutes) });
  return hours < 24 ? t('{h}h ago', { h: String(hours) }) : t('{d}d ago', { d: String(Math.floor(hours / 24)) });
}

/** Like `formatRelativeTime`, but updates as time passes. */
export function useRelativeTime(time: string | null | undefined): string {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 20_000);
    return () => clearInterval(timer);
  }, []);
  return formatRelativeTime(time, now);
}
