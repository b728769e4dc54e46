import { t } from '#/i18n/messages';
import type { AddonStream } from '../addonTypes';
import { ADDON_SLOW_MS } from '../protocol/requestLimits';

export type AddonOutcome = 'answered' | 'failed';
type LoadStateName = 'loading' | 'slow' | 'ready' | 'empty' | 'failed';

export interface AddonLoadState {
  id: string;
  name: string;
  logo: string | null;
  state: LoadStateName;
  /** Number of the add-on's streams in the list. 0 unless `state` is "ready". */
  count: number;
}

interface AddonDescription {
  id: string;
  name: string;
  logo: string | null;
  enabled?: boolean;
}

export function addonLoadStates(
  addons: readonly AddonDescription[],
  outcomes: Readonly<Record<string, AddonOutcome | undefined>>,
  counts: Readonly<Record<string, number | undefined>>,
  startedAt: number | null,
  now: number,
): AddonLoadState[] {
  const waiting = startedAt !== null && now - startedAt >= ADDON_SLOW_MS ? 'slow' : 'loading';
  return addons
    .filter(({ enabled }) => enabled !== false)
    .map(({ id, name, logo }) => {
      const outcome = outcomes[id];
      const listed = counts[id] ?? 0;
      const withoutStreams = outcome === 'answered' ? 'empty' : waiting;
      const state = outcome === 'failed' ? outcome : listed > 0 ? 'ready' : withoutStreams;
      return { id, name, logo, state, count: state === 'ready' ? listed : 0 };
    });
}

export const isPendingState = (state: LoadStateName): boolean => state === 'loading' || state === 'slow';
export const isDimmedState = (state: LoadStateName): boolean => state !== 'ready';

export const showSkeletonRows = (states: readonly Pick<AddonLoadState, 'state'>[], listed: number): boolean =>
  listed === 0 && states.some(({ state }) => isPendingState(state));

export function addonChipA11yLabel({ name, state, count }: Pick<AddonLoadState, 'name' | 'state' | 'count'>): string {
  if (state === 'ready')
    return t('{name}, {countCount, plural, one {{count} source} other {{count} sources}}', {
      name,
      count: String(count),
      countCount: count,
    });
  if (state === 'empty') return `${name}, ${t('No sources')}`;
  if (state === 'failed') return `${name}, ${t("Didn't answer")}`;
  return t('{name}, still checking', { name });
}

export function sourceListCounts(streams: readonly Pick<AddonStream, 'addonId'>[]) {
  // No prototype, since an add-on's id may be "constructor".
  const byAddon: Record<string, number> = Object.create(null);
  for (const { addonId } of streams) {
    if (addonId) byAddon[addonId] = (byAddon[addonId] ?? 0) + 1;
  }
  return { total: streams.length, byAddon };
}
