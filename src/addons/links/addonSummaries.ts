import { isRecord } from '#/core/values/records';
import { type Message, message, t } from '#/i18n/messages';
import type { AddonManifest } from '../addonTypes';

type AddonChange = 'added' | 'updated' | 'unchanged';

export interface AddonInstallOutcome {
  name: string;
  status: AddonChange | 'failed';
  /** Version before an update. */
  from?: string;
  /** Version after the installation or update. */
  to?: string;
  /** Shown after the name: why it failed, or what the user still has to do. */
  reason?: string;
}

const MAX_NAMES = 3;

/** Sorts the keys of all objects, so that equal values have equal JSON. */
function sorted(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sorted);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map((name) => [name, sorted(value[name])]),
  );
}

/** A text that changes when an update changes what the add-on does, and not just its name, description or logo. */
function fingerprint({ behaviorHints, catalogs, idPrefixes, resources, types }: AddonManifest): string {
  const offered = (catalogs ?? []).map(({ extra, id, name, type }) => ({
    extra: (extra ?? []).map((one) => one.name ?? null),
    id: id ?? null,
    name: name ?? null,
    type: type ?? null,
  }));
  const info = { behaviorHints, idPrefixes, resources, types };
  return JSON.stringify(sorted({ ...info, catalogs: offered }), (_, value) => value ?? null);
}

export function addonChange(previous: AddonManifest | null | undefined, next: AddonManifest): AddonChange {
  if (!previous) return 'added';
  return previous.version === next.version && fingerprint(previous) === fingerprint(next) ? 'unchanged' : 'updated';
}

function labelOf({ name, status, from, to, reason }: AddonInstallOutcome): string {
  if (reason) return `${name} (${reason})`;
  return status === 'updated' && from && to && from !== to ? t('{name} {from} → {to}', { name, from, to }) : name;
}

type Groups = readonly [status: AddonInstallOutcome['status'], text: Message][];

const ADD_GROUPS: Groups = [
  ['added', message('Added: {list}.')],
  ['updated', message('Updated: {list}.')],
  ['unchanged', message('Already installed: {list}.')],
  ['failed', message('Could not add: {list}.')],
];
const UPDATE_GROUPS: Groups = [
  ['updated', message('Updated: {list}.')],
  ['added', message('Added: {list}.')],
  ['unchanged', message('Up to date: {list}.')],
  ['failed', message('Could not check: {list}.')],
];

function summarize(outcomes: readonly AddonInstallOutcome[], groups: Groups): string {
  const texts = groups.map(([status, text]) => {
    const group = outcomes.filter((outcome) => outcome.status === status);
    // Only the first names are listed, so those with a reason come first.
    const labels = group.toSorted((a, b) => Number(!a.reason) - Number(!b.reason)).map(labelOf);
    if (labels.length === 0) return '';
    const names = labels.slice(0, MAX_NAMES).join(', ');
    const more = labels.length - MAX_NAMES;
    return t(text, { list: more > 0 ? t('{names} and {count} more', { names, count: more }) : names });
  });
  return texts.filter(Boolean).join(' ');
}

export const summarizeAddonAdd = (outcomes: readonly AddonInstallOutcome[]): string => summarize(outcomes, ADD_GROUPS);

export function summarizeAddonUpdate(outcomes: readonly AddonInstallOutcome[]): string {
  if (outcomes.length === 0) return t('No addons to update.');
  const isCurrent = outcomes.every(({ status }) => status === 'unchanged');
  return isCurrent
    ? t('{count, plural, one {Your addon is up to date.} other {All # addons are up to date.}}', {
        count: outcomes.length,
      })
    : summarize(outcomes, UPDATE_GROUPS);
}

export const notAnAddonLinkReason = (): string => t('not an addon link');

export const needsSetupReason = (): string => t('has to be set up');

/** Returns a few words that tell the user why an add-on failed. */
export function addonFailureWord(code: string): string {
  if (code === 'timeout' || code === 'network') return t('no answer');
  return code === 'manifest_invalid' || code === 'http_404' ? t('not an addon') : t('error');
}
