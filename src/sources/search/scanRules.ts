import type { AddonStream, InstalledAddon } from '#/addons/addonTypes';
import {
  type AddonLoadState,
  type AddonOutcome,
  addonLoadStates,
  sourceListCounts,
} from '#/addons/streams/addonLoadStates';
import { orRestartHint } from '#/core/requests/restartHint';
import { t } from '#/i18n/messages';

export type AddonOutcomes = Readonly<Record<string, AddonOutcome | undefined>>;

export interface AddonFailure {
  manifestId: string;
  word: string;
}

/** How a search ended. `error` is a fault of the app, not of an add-on. */
export interface ScanEnd {
  kind: 'found' | 'empty' | 'unreachable' | 'offline' | 'error';
  failures: AddonFailure[];
}

export function streamScanEnd(found: number, failures: AddonFailure[], isOnline: boolean): ScanEnd {
  if (found > 0) return { kind: 'found', failures };
  return { kind: failures.length === 0 ? 'empty' : isOnline ? 'unreachable' : 'offline', failures };
}

/** Statuses of an add-on that refuses a request, often because the key in its link has expired. */
const REFUSALS = ['401', '402', '403'];

function unreachableMessage(failures: readonly AddonFailure[]): string {
  const silent = failures.filter(({ word }) => !REFUSALS.includes(word)).length;
  const result =
    silent === 0
      ? t('Nothing playable was found for this title.')
      : silent === 1
        ? t('Nothing playable was found for this title. One source did not respond.')
        : t('Nothing playable was found for this title. The sources did not respond.');
  if (silent === failures.length) return result;
  return `${result} ${t('An addon refused the request. If it uses a key, the key may have expired.')}`;
}

/** The text shown instead of the list. */
export function scanEndMessage(end: ScanEnd | null): string | null {
  if (!end || end.kind === 'found') return null;
  return {
    empty: t('Nothing playable was found for this title.'),
    unreachable: unreachableMessage(end.failures),
    offline: orRestartHint(t('This will load by itself when you are back online.')),
    error: t('Could not load sources.'),
  }[end.kind];
}

const linkOf = ({ url, infoHash, fileIdx }: AddonStream) => url ?? `${infoHash}:${fileIdx}`;

/** During a refresh, an add-on's earlier rows stay until it responds again, or for good if it fails. */
export function sourcesRefreshMerge(
  kept: readonly AddonStream[],
  fresh: readonly AddonStream[],
  queriedIds: readonly string[],
  responses: AddonOutcomes,
): readonly AddonStream[] {
  if (kept.length === 0) return fresh;
  const unanswered = new Set<string | undefined>(queriedIds.filter((id) => responses[id] !== 'answered'));
  const listed = new Set(fresh.map(linkOf));
  return [...fresh, ...kept.filter((row) => unanswered.has(row.addonId) && !listed.has(linkOf(row)))];
}

export function loadStatesOf(
  addons: readonly InstalledAddon[],
  responses: AddonOutcomes,
  rows: readonly AddonStream[],
  startedAt: number | null,
  now: number,
): AddonLoadState[] {
  const described = addons.map(({ id, manifest }) => ({
    id,
    name: manifest.name?.trim() || t('Addon'),
    logo: manifest.logo ?? rows.find((row) => row.addonId === id && row.addonLogo)?.addonLogo ?? null,
  }));
  return addonLoadStates(described, responses, sourceListCounts(rows).byAddon, startedAt, now);
}
