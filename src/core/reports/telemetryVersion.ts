import { isFresh } from '#/core/caching';
import { isPositive } from '#/core/values/numbers';
import type { AppStateValue } from '#/platform/device/appState';

const PREV_VERSION_WINDOW_MS = 86_400_000;

/** The current and the previous version of the app. */
export interface VersionRecord {
  v: string;
  prev?: string;
  /** When the app first ran as `v`, in epoch milliseconds. */
  at?: number;
}

const isVersion = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z\d][\w.+-]{0,39}$/i.test(value);

export function parseVersionRecord(text: string | null | undefined): VersionRecord | undefined {
  try {
    const { v, prev, at } = JSON.parse(text ?? '') as Record<string, unknown>;
    if (!isVersion(v)) return undefined;
    return { v, ...(isVersion(prev) && { prev }), ...(isPositive(at) && { at }) };
  } catch {
    return undefined;
  }
}

export function nextVersionRecord(
  record: VersionRecord | undefined,
  version: string | undefined,
  now: number,
): VersionRecord | undefined {
  if (!isVersion(version)) return record;
  if (!record) return { v: version };
  return record.v === version ? record : { v: version, prev: record.v, at: now };
}

/** The version before the latest update. Undefined a day after the update, which then no longer explains failures. */
export function previousVersionFor(
  record: VersionRecord | undefined,
  version: string | undefined,
  now: number,
): string | undefined {
  if (!record?.prev || !record.at || record.v !== version) return undefined;
  return isFresh(record.at, PREV_VERSION_WINDOW_MS, now) ? record.prev : undefined;
}

export function foregroundFromAppState(state: AppStateValue | string | undefined): boolean | undefined {
  if (state === 'active') return true;
  return state === 'background' || state === 'inactive' ? false : undefined;
}

interface CommonInfo {
  upMs?: number;
  foreground?: boolean;
  prev?: string;
}

export function commonReportTokens({ upMs, foreground, prev }: CommonInfo): string {
  const tokens: string[] = [];
  if (upMs !== undefined && Number.isFinite(upMs) && upMs >= 0) tokens.push(`up_s=${Math.floor(upMs / 1000)}`);
  if (foreground !== undefined) tokens.push(`fg=${foreground ? 1 : 0}`);
  if (isVersion(prev)) tokens.push(`prev=${prev}`);
  return tokens.join(' ');
}

export function withCommonTokens(common: string | undefined, context: string | undefined): string | undefined {
  return [common, context?.trim()].filter(Boolean).join(' ') || undefined;
}
