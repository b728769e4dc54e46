import { t } from '#/i18n/messages';
import { httpRequest } from '#/platform/http';

export interface PlaybackFailureDiagnosis {
  cause: 'provider-unreachable' | 'source-unreachable' | 'addon-unreachable' | 'unknown';
  /** For the viewer. */
  message: string;
}

const KEPT_FAILURES = 12;
const PROBE_TIMEOUT_MS = 6000;

/** The categories whose fault lies with the source or the device. */
const ERROR_TEXTS = new Map([
  ['network', () => t('This source did not respond. Try another source.')],
  ['http', () => t('This source could not be played. Try another source.')],
  ['timeout', () => t('This source is not available. Try another source.')],
  ['codec', () => t('This device cannot play this source. Try another source.')],
  ['format', () => t("This source's format is not supported. Try another source.")],
]);

export const playerErrorText = (category: string, fallback: string): string =>
  ERROR_TEXTS.get(category)?.() ?? fallback;

export const describeUnreachableAddons = (count: number): string =>
  count === 1
    ? t('Nothing playable was found for this title. One source did not respond.')
    : t('Nothing playable was found for this title. The sources did not respond.');

// A bug report is offered only for what may be the app's own fault.
export const isOurPlayerErrorCategory = (category: string): boolean => !ERROR_TEXTS.has(category);
export const canOfferReport = (cause: PlaybackFailureDiagnosis['cause']): boolean => cause === 'unknown';
export const canReportPlayerError = (error: { reportable?: boolean } | null | undefined): boolean =>
  error?.reportable === true;

let failedUrls: string[] = [];

export function recordSourceFailure(url: string | null | undefined): void {
  if (url && url !== failedUrls.at(-1)) failedUrls = [...failedUrls, url].slice(-KEPT_FAILURES);
}

export function resetSourceFailures(): void {
  failedUrls = [];
}

function hasFailingHost(): boolean {
  const hosts = [...new Set(failedUrls)].flatMap((url) => (URL.canParse(url) && new URL(url).hostname) || []);
  return new Set(hosts).size < hosts.length;
}

function isAddonReachable(manifestUrl: string): Promise<boolean> {
  const url = `${manifestUrl.replace(/\/manifest\.json$/i, '').replace(/\/$/, '')}/manifest.json`;
  return httpRequest({ url, headers: { 'User-Agent': 'Kinzo/2.0' }, timeoutMs: PROBE_TIMEOUT_MS }).then(
    ({ status }) => status >= 200 && status < 300,
    () => false,
  );
}

/** A second look at a failure that is already shown: is it the link, its host or its add-on? Never fails. */
export async function diagnosePlaybackFailure(
  message: string,
  addonManifestUrl: string | null | undefined,
  streamUrl: string | null | undefined,
): Promise<PlaybackFailureDiagnosis> {
  recordSourceFailure(streamUrl);
  if (hasFailingHost())
    return { cause: 'provider-unreachable', message: t('Several sources could not be played. Try again later.') };
  if (!addonManifestUrl) return { cause: 'unknown', message };
  return (await isAddonReachable(addonManifestUrl))
    ? { cause: 'source-unreachable', message: t('This source could not be played. Try another source.') }
    : { cause: 'addon-unreachable', message: t('This source did not respond. Try another source.') };
}
