import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import { t } from '#/i18n/messages';
import type { InstalledAddon } from '../addonTypes';
import { isCapabilityDisabled } from '../list/addonListOps';
import { declaredResources, resourceName, servesResource } from '../protocol/addonResources';

export const NO_STREAM_SOURCE_EVENT: TelemetryEvent = {
  category: 'addon',
  errorType: 'no_stream_addon',
  stage: 'sources',
  message: 'no stream source addon',
};

type Addons = readonly (InstalledAddon | null | undefined)[] | null | undefined;

const present = (addons: Addons): InstalledAddon[] => (Array.isArray(addons) ? addons.filter((addon) => !!addon) : []);

/** Also true for add-ons that are switched off (`enabled`). */
export const addonProvidesStreams = (addon: InstalledAddon): boolean =>
  !isCapabilityDisabled(addon, 'stream') && servesResource(addon.manifest, 'stream');

const givesStreams = (addon: InstalledAddon) => addon.enabled && addonProvidesStreams(addon);
const declaresNoStream = ({ manifest }: InstalledAddon) => !servesResource(manifest, 'stream');
const hasOnlySubtitles = ({ manifest }: InstalledAddon) =>
  declaredResources(manifest)?.every((resource) => resourceName(resource) === 'subtitles') ?? false;

export const hasStreamSource = (addons: Addons): boolean => present(addons).some(givesStreams);

export const emptyResultTitle = (message: string | null | undefined): string | undefined =>
  message?.startsWith(t('Nothing playable was found for this title.')) ? t('Nothing to play') : undefined;

interface NoStreamSourceInput {
  signedIn: boolean;
  /** Where the list of add-ons comes from: `listSource` of the add-on store. */
  list?: string;
  guest?: boolean;
  authReady?: boolean;
  listAgeS?: number;
}

const bit = (value: boolean) => (value ? 1 : 0);

/** Context for `NO_STREAM_SOURCE_EVENT`: counts and states without names. */
export function noStreamSourceContext(addons: Addons, input: NoStreamSourceInput): string {
  const { signedIn, list, guest, authReady, listAgeS } = input;
  const all = present(addons);
  const count = (test: (addon: InstalledAddon) => boolean) => all.filter(test).length;
  const age = Number.isFinite(listAgeS) ? Math.max(0, Math.round(listAgeS!)) : 'none';
  return [
    `signed_in=${bit(signedIn)}`,
    `addons=${all.length}`,
    `enabled=${count(({ enabled }) => enabled)}`,
    `stream_capable=${count(givesStreams)}`,
    `catalog_only=${count(declaresNoStream)}`,
    `stream_off=${count((addon) => isCapabilityDisabled(addon, 'stream'))}`,
    list && `list=${list}`,
    guest !== undefined && `guest=${bit(guest)}`,
    authReady !== undefined && `auth=${authReady ? 'ready' : 'loading'}`,
    (guest !== undefined || authReady !== undefined) && `rev_age_s=${age}`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Summary of the add-ons for reports that the user writes. */
export function addonSummaryCrumb(addons: Addons): string {
  const all = present(addons);
  const count = (test: (addon: InstalledAddon) => boolean) => all.filter(test).length;
  const subtitles = count(hasOnlySubtitles);
  return [
    `addons total=${all.length}`,
    `stream=${count(givesStreams)}`,
    `catalog=${count(declaresNoStream) - subtitles}`,
    `subs=${subtitles}`,
    `off=${count(({ enabled }) => !enabled)}`,
  ].join(' ');
}
