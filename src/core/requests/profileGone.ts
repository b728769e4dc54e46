import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import { createListeners } from '#/platform/subscription';
import { pathOf } from './accountPaths';

const MESSAGE_KEY = 'api.errors.profileNotFound';

/** Checks the message and its key, since the message may be translated. */
export function isProfileNotFound(status: number | undefined, body: unknown): boolean {
  if (status !== 404 || !body) return false;
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  return /profile not found/i.test(text) || (body as { messageKey?: unknown }).messageKey === MESSAGE_KEY;
}

/** False for a 404 about another profile, which says nothing about the active one. */
export function shouldDropActiveProfile(
  status: number | undefined,
  body: unknown,
  sentProfileId: string | null | undefined,
  activeProfileId: string | null | undefined,
): boolean {
  return !!sentProfileId && sentProfileId === activeProfileId && isProfileNotFound(status, body);
}

/** The last word of the path, without ids, for error reports. */
export function profileGoneRoute(url: string): string {
  const token = (pathOf(url).split('/').filter(Boolean).at(-1) ?? '').toLowerCase().replace(/[^a-z_-]/g, '');
  return token.slice(0, 30) || 'unknown';
}

const gone = createListeners<[profileId: string, route: string]>('apiClient', 'profile listener');

/** Emits when the backend no longer knows the active profile, since another device deleted it. */
export const onActiveProfileGone = gone.add;

export function notifyActiveProfileGone(profileId: string, url: string): void {
  gone.emit(profileId, profileGoneRoute(url));
}

export class ProfileGoneReportGuard {
  private readonly taken = new Set<string>();

  /** Returns whether the key is new. */
  take(key: string): boolean {
    if (this.taken.has(key)) return false;
    this.taken.add(key);
    return true;
  }
}

export function profileGoneReport(route: string): TelemetryEvent {
  return {
    category: 'sync',
    errorType: 'profile_repaired',
    errorCode: `${route}_404`,
    message: 'active profile no longer exists; switched',
  };
}

export function withoutProfile<Profile extends { id: string }>(profiles: readonly Profile[], id: string): Profile[] {
  return profiles.filter((profile) => profile.id !== id);
}
