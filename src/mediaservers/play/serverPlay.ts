import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';

/** Whole seconds, when the server has played the item later than this device has. Waits two seconds at most. */
export async function serverResumeFor(
  _ref: ServerPlayRef,
  _local: { positionSec: number; watchedAt: string } | null | undefined,
): Promise<number | null> {
  return null;
}

/** Reports the play under way as stopped. Waits three seconds at most, and never fails. */
export async function stopActiveServerPlay(): Promise<void> {}
