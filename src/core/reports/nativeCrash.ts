import { cleanExitContext } from './exitContext';

/** A crash that the device recorded before this start. */
export interface NativeCrashRecord {
  id: string;
  errorType: string;
  message?: string;
  stack?: string;
  /** Version of the build that crashed. */
  appVersion?: string;
  occurredAt?: number;
  context?: string;
}

export function readNativeCrash(value: unknown): NativeCrashRecord | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { id, errorType } = value as Partial<NativeCrashRecord>;
  return typeof id === 'string' && typeof errorType === 'string' ? (value as NativeCrashRecord) : undefined;
}

export function nativeCrashContext(record: Omit<NativeCrashRecord, 'id' | 'errorType'>, reportedBy?: string): string {
  const { appVersion, occurredAt, context } = record;
  const hasTime = typeof occurredAt === 'number' && Number.isFinite(occurredAt) && occurredAt > 0;
  return [
    `crashedBuild=${appVersion || 'unknown'}`,
    `reportedBy=${reportedBy || 'unknown'}`,
    hasTime && `occurredAt=${new Date(occurredAt).toISOString()}`,
    cleanExitContext(context),
  ]
    .filter(Boolean)
    .join(' ');
}
