import type { PlaybackBreadcrumbs } from '#/core/reports/breadcrumbs';
import { addonFailureFromReason } from '#/core/reports/failures';
import { bodyBytes, isUnreadableStreamBody, streamQueryContext } from '#/core/reports/streamQueryContext';
import type { reportOperationFailure } from '#/core/reports/telemetry';
import type { AddonStream, InstalledAddon } from '../addonTypes';
import { inSortOrder } from '../list/addonListOps';
import type { AddonOutcome } from '../streams/addonLoadStates';
import { addonContext } from '../streams/addonReportContext';
import { addonProvidesStreams } from '../streams/streamAvailability';
import { isAddonAnsweredReason } from '../streams/streamOutcomeReporting';
import { addonAddress, getAddonBaseUrl, pathStep } from './addonAddress';
import {
  type AddonHttp,
  AddonRequestFailure,
  type AddonResponse,
  addonFailureDetail,
  describeAddonFailure,
} from './addonHttp';
import { needsCountry, splitByCountry, streamSources } from './addonProtocolHelpers';
import { readStreams } from './addonResponses';
import type { GeoCountry } from './geoCountry';
import { ADDON_SLOW_MS, MAX_RESPONSE_BYTES, STREAMS_RETRY_DELAYS_MS, STREAMS_TIMEOUT_MS } from './requestLimits';

const STAGE = 'stream_query';

/** A failure that took long is not worth a second wait. */
const isTransientStreamError = (error: unknown, attemptMs: number): boolean =>
  error instanceof AddonRequestFailure && error.isTransient && attemptMs < ADDON_SLOW_MS;

type OnStreams = (streams: AddonStream[], addonName: string) => void;
type OnAddonFailed = (addonName: string, word: string, manifestId: string) => void;
type OnOutcome = (addonId: string, outcome: AddonOutcome) => void;
type OnHidden = (count: number) => void;

export interface StreamQueryServices {
  http: AddonHttp;
  getGeoCountry(): Promise<GeoCountry>;
  reportFailure: typeof reportOperationFailure;
}

const nameOf = ({ manifest }: InstalledAddon): string => manifest.name ?? '';

export const getStreamAddons = (addons: readonly InstalledAddon[]): InstalledAddon[] =>
  addons.filter((addon) => addon.enabled && addonProvidesStreams(addon));

/** A listener that fails must not keep the other add-ons' streams from those who wait for them. */
function emit(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.warn('[AddonService] A stream listener threw:', error instanceof Error ? error.name : 'unknown');
  }
}

export function createStreamQuery({ http, getGeoCountry, reportFailure }: StreamQueryServices) {
  function readResponse(addon: InstalledAddon, { data, headers }: AddonResponse, ms: number): AddonStream[] {
    if (isUnreadableStreamBody(data)) {
      const info = { ms, ctype: headers['content-type'], bytes: bodyBytes(data, headers['content-length']) };
      const context = streamQueryContext(addonContext([addon.manifest.id]), info);
      reportFailure('addon', STAGE, addonFailureFromReason('unreadable'), context);
      return [];
    }
    // Some languages write an empty list as null.
    const streams = (data as { streams?: unknown }).streams ?? [];
    if (!Array.isArray(streams)) throw new TypeError('The streams are no list');
    return readStreams(streams).map((stream) => ({
      ...stream,
      ...(Array.isArray(stream.sources) && { sources: streamSources(stream) }),
      addonId: addon.id,
      addonName: nameOf(addon),
      addonLogo: addon.manifest.logo ?? null,
    }));
  }

  /** Never fails: what went wrong is told by `onFailure`, in a word. */
  async function queryStreams(
    addon: InstalledAddon,
    type: string,
    id: string,
    onFailure?: (word: string) => void,
  ): Promise<AddonStream[]> {
    const baseUrl = getAddonBaseUrl(addon.manifestUrl);
    for (let attempt = 0; ; attempt++) {
      const began = Date.now();
      try {
        const url = addonAddress(baseUrl, `stream/${pathStep(type)}/${pathStep(id)}.json`);
        const request = { timeoutMs: STREAMS_TIMEOUT_MS, maxBytes: MAX_RESPONSE_BYTES, line: `${baseUrl} stream` };
        const response = await http(url, request);
        // A page in the add-on's place, as of a network that wants a login, says nothing of what there is.
        if (typeof response.data === 'string') onFailure?.('unreadable');
        return readResponse(addon, response, Date.now() - began);
      } catch (error) {
        const ms = Date.now() - began;
        const word = describeAddonFailure(error);
        const delay = STREAMS_RETRY_DELAYS_MS[attempt];
        const failed = `[AddonService] Stream query failed for ${nameOf(addon)} after ${ms}ms`;
        if (delay !== undefined && isTransientStreamError(error, ms)) {
          console.warn(`${failed}; retrying...`, word);
          await new Promise((resolve) => setTimeout(resolve, delay));
          continue;
        }
        if (!isAddonAnsweredReason(word)) {
          console.warn(`${failed}:`, word);
          onFailure?.(word);
        }
        const context = streamQueryContext(addonContext([addon.manifest.id]), { ms });
        reportFailure('addon', STAGE, addonFailureFromReason(word, addonFailureDetail(error)), context);
        return [];
      }
    }
  }

  /**
   * Asks every add-on that gives streams at once, and hands over each one's streams as they come. The answer has all of
   * them, in the order in which the add-ons answered. Never fails.
   */
  async function queryAllStreams(
    addons: readonly InstalledAddon[],
    type: string,
    id: string,
    onStreams?: OnStreams,
    onAddonFailed?: OnAddonFailed,
    onOutcome?: OnOutcome,
    trace?: PlaybackBreadcrumbs,
    onHidden?: OnHidden,
  ): Promise<AddonStream[]> {
    const country = getGeoCountry();
    const asked = inSortOrder(getStreamAddons(addons));
    const found: AddonStream[] = [];
    let answered = 0;

    async function ask(addon: InstalledAddon, position: number): Promise<void> {
      let failure: string | undefined;
      const streams = await queryStreams(addon, type, id, (word) => {
        failure = word;
        emit(() => onAddonFailed?.(nameOf(addon), word, addon.manifest.id));
      });
      const { visible, hidden } = needsCountry(streams)
        ? splitByCountry(streams, await country)
        : { visible: streams, hidden: 0 };
      // One by one: a list of a hundred thousand is too long for a call.
      for (const stream of visible) found.push(stream);
      if (hidden > 0) emit(() => onHidden?.(hidden));
      if (visible.length > 0) emit(() => onStreams?.(visible, nameOf(addon)));
      const outcome = failure === undefined ? 'answered' : 'failed';
      if (outcome === 'answered') answered += 1;
      emit(() => onOutcome?.(addon.id, outcome));
      const reason = failure && /^\d{3}$/.test(failure) ? `http_${failure}` : failure;
      trace?.addonStreams(position + 1, outcome === 'answered' ? 'ok' : 'fail', visible.length, reason);
    }

    await Promise.all(asked.map(ask));
    trace?.streamsFound(found.length, answered, asked.length);
    return found;
  }

  return { queryStreams, queryAllStreams };
}
