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
import {
  type AddonHttp,
  AddonRequestFailure,
  type AddonResponse,
  addonFailureDetail,
  describeAddonFailure,
} from './addonHttp';
import { needsCountry, splitByCountry, streamSources } from './addonProtocolHelpers';
import { declaredIdsFirst } from './addonResources';
import { readStreams } from './addonResponses';
import { addonUrl, encodePathSegment, getAddonBaseUrl } from './addonUrl';
import type { GeoCountry } from './geoCountry';
import { ADDON_SLOW_MS, MAX_RESPONSE_BYTES, STREAMS_RETRY_DELAYS_MS, STREAMS_TIMEOUT_MS } from './requestLimits';

const STAGE = 'stream_query';

/** Failures that took long aren't retried, since the next attempt would probably take as long. */
const isTransientStreamError = (error: unknown, attemptMs: number): boolean =>
  error instanceof AddonRequestFailure && error.isTransient && attemptMs < ADDON_SLOW_MS;

type OnStreams = (streams: AddonStream[], addonName: string) => void;
type OnAddonFailed = (addonName: string, code: string, manifestId: string) => void;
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

/** An error in a listener must not stop the other add-ons' streams. */
function emit(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.warn('[AddonService] A stream listener threw:', error instanceof Error ? error.name : 'unknown');
  }
}

export function createStreamQuery({ http, getGeoCountry, reportFailure }: StreamQueryServices) {
  function readResponse(
    addon: InstalledAddon,
    id: string,
    { data, headers }: AddonResponse,
    ms: number,
  ): AddonStream[] {
    if (isUnreadableStreamBody(data)) {
      const info = { ms, ctype: headers['content-type'], bytes: bodyBytes(data, headers['content-length']) };
      const context = streamQueryContext(addonContext([addon.manifest.id]), info);
      reportFailure('addon', STAGE, addonFailureFromReason('unreadable'), context);
      return [];
    }
    // Some add-ons send null in place of an empty list.
    const streams = (data as { streams?: unknown }).streams ?? [];
    if (!Array.isArray(streams)) throw new TypeError('The streams are no list');
    return readStreams(streams).map((stream) => ({
      ...stream,
      ...(Array.isArray(stream.sources) && { sources: streamSources(stream) }),
      foundForId: id,
      addonId: addon.id,
      addonName: nameOf(addon),
      addonLogo: addon.manifest.logo ?? null,
    }));
  }

  /** Never throws. `onFailure` receives the reason, such as "timeout". */
  async function queryStreams(
    addon: InstalledAddon,
    type: string,
    id: string,
    onFailure?: (code: string) => void,
  ): Promise<AddonStream[]> {
    const baseUrl = getAddonBaseUrl(addon.manifestUrl);
    for (let attempt = 0; ; attempt++) {
      const began = Date.now();
      try {
        const url = addonUrl(baseUrl, `stream/${encodePathSegment(type)}/${encodePathSegment(id)}.json`);
        const request = { timeoutMs: STREAMS_TIMEOUT_MS, maxBytes: MAX_RESPONSE_BYTES, queue: `${baseUrl} stream` };
        const response = await http(url, request);
        // An HTML page, such as a captive portal's, doesn't mean that there are no streams.
        if (typeof response.data === 'string') onFailure?.('unreadable');
        return readResponse(addon, id, response, Date.now() - began);
      } catch (error) {
        const ms = Date.now() - began;
        const code = describeAddonFailure(error);
        const delay = STREAMS_RETRY_DELAYS_MS[attempt];
        const failed = `[AddonService] Stream query failed for ${nameOf(addon)} after ${ms}ms`;
        if (delay !== undefined && isTransientStreamError(error, ms)) {
          console.warn(`${failed}; retrying...`, code);
          await new Promise((resolve) => setTimeout(resolve, delay));
          continue;
        }
        if (!isAddonAnsweredReason(code)) {
          console.warn(`${failed}:`, code);
          onFailure?.(code);
        }
        const context = streamQueryContext(addonContext([addon.manifest.id]), { ms });
        reportFailure('addon', STAGE, addonFailureFromReason(code, addonFailureDetail(error)), context);
        return [];
      }
    }
  }

  /**
   * Queries all stream add-ons in parallel and emits each one's streams as they arrive. Returns all streams, in order
   * of arrival. Never throws. An add-on that has no streams for one of several `ids` is queried with the next one.
   */
  async function queryAllStreams(
    addons: readonly InstalledAddon[],
    type: string,
    ids: string | readonly string[],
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

    async function queryAddon(addon: InstalledAddon, position: number): Promise<void> {
      let failure: string | undefined;
      let streams: AddonStream[] = [];
      for (const id of declaredIdsFirst(addon.manifest, 'stream', [ids].flat())) {
        if (streams.length > 0 || failure !== undefined) break;
        streams = await queryStreams(addon, type, id, (code) => {
          failure = code;
          emit(() => onAddonFailed?.(nameOf(addon), code, addon.manifest.id));
        });
      }
      const { visible, hidden } = needsCountry(streams)
        ? splitByCountry(streams, await country)
        : { visible: streams, hidden: 0 };
      // Not `push(...visible)`, which throws on very long lists.
      for (const stream of visible) found.push(stream);
      if (hidden > 0) emit(() => onHidden?.(hidden));
      if (visible.length > 0) emit(() => onStreams?.(visible, nameOf(addon)));
      const outcome = failure === undefined ? 'answered' : 'failed';
      if (outcome === 'answered') answered += 1;
      emit(() => onOutcome?.(addon.id, outcome));
      const reason = failure && /^\d{3}$/.test(failure) ? `http_${failure}` : failure;
      trace?.addonStreams(position + 1, outcome === 'answered' ? 'ok' : 'fail', visible.length, reason);
    }

    await Promise.all(asked.map(queryAddon));
    trace?.streamsFound(found.length, answered, asked.length);
    return found;
  }

  return { queryStreams, queryAllStreams };
}
