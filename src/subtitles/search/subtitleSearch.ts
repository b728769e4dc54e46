import type { InstalledAddon } from '#/addons/addonTypes';
import { isCapabilityDisabled } from '#/addons/list/addonListOps';
import { type AddonHttp, AddonRequestFailure, describeAddonFailure } from '#/addons/protocol/addonHttp';
import { declaredIdsFirst, servesResource } from '#/addons/protocol/addonResources';
import { MAX_RESPONSE_BYTES, SUBTITLES_TIMEOUT_MS } from '#/addons/protocol/requestLimits';
import { type Clock, systemClock } from '#/core/clock';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { asRecord, recordsIn } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { isHearingImpairedTitle, subtitleTitleWordKind } from '../choice/embeddedTrackKind';
import { getLanguageName, subtitleLanguagePreferenceRank } from '../languages/languageLookup';
import { retryWithBackoff } from '../retryWithBackoff';
import type { OnlineSubtitle } from '../trackTypes';
import { type SubtitleExtras, subtitlesRequestUrl } from './subtitleRequest';

export interface SubtitleQuery {
  id: string;
  season?: number | null;
  episode?: number | null;
  /** The add-on's own id of an episode. */
  videoId?: string | null;
  /** Another id of the film or episode, for add-ons that find nothing with its own. */
  otherId?: string;
  /** In order of preference. */
  languages: readonly string[];
  extras?: SubtitleExtras;
  signal?: AbortSignal;
  /** Called with all results so far: when an add-on responds before others, and after a successful retry. */
  onFound?: (found: readonly OnlineSubtitle[]) => void;
}

const MAX_PER_LANGUAGE = 5;
/** Maximum delay between retries. Long, so that a failing add-on gets few requests while a film is paused for hours. */
const MAX_GAP_MS = 600_000;

function titleOf({ id, season, episode, videoId }: SubtitleQuery): { type: string; id: string } {
  if (videoId) return { type: 'series', id: videoId };
  const fullId = /^\d+$/.test(id) ? `tt${id}` : id;
  const isEpisode = typeof season === 'number' && typeof episode === 'number';
  return isEpisode ? { type: 'series', id: `${fullId}:${season}:${episode}` } : { type: 'movie', id: fullId };
}

function readResponse(body: unknown, addon: InstalledAddon): OnlineSubtitle[] {
  // OpenSubtitles marks a subtitle with "h" if it found it by the video's hash. Only those certainly fit the release.
  const entries = recordsIn(asRecord(body).subtitles).sort((a, b) => Number(b.m === 'h') - Number(a.m === 'h'));
  const taken: OnlineSubtitle[] = [];
  const ids = new Set<string>();
  const counts = new Map<string, number>();
  for (const { id, url, lang, label } of entries) {
    if (typeof url !== 'string' || typeof lang !== 'string' || !url || !lang) continue;
    const languageCode = lang.toLowerCase();
    const count = counts.get(languageCode) ?? 0;
    if (count >= MAX_PER_LANGUAGE) continue;
    counts.set(languageCode, count + 1);
    const ownId = typeof id === 'string' || typeof id === 'number' ? String(id) : '';
    const ownLabel = typeof label === 'string' ? label.trim() : '';
    // Ignores a repeated id, since some add-ons use one id for all their subtitles.
    const isNamed = ownId && !ids.has(ownId);
    ids.add(ownId);
    taken.push({
      id: `${addon.id}:${isNamed ? ownId : `${languageCode}-${taken.length}`}`,
      language: getLanguageName(languageCode),
      languageCode,
      downloadUrl: url,
      hearing_impaired: isHearingImpairedTitle(ownLabel),
      sourceAddonId: addon.id,
      sourceAddonName: addon.manifest.name ?? addon.id,
      ...(ownLabel && { label: ownLabel }),
    });
  }
  return taken;
}

/**
 * Queries all subtitle add-ons at once. Results are sorted by add-on, then by preferred language. An add-on that is
 * down doesn't hold up the others, and is retried until `signal` aborts.
 */
export async function searchSubtitles(
  query: SubtitleQuery,
  addons: readonly InstalledAddon[],
  http: AddonHttp,
  clock: Clock = systemClock,
): Promise<OnlineSubtitle[]> {
  const { type, id } = titleOf(query);
  const { otherId, languages, extras, signal, onFound } = query;
  const rank = (entry: OnlineSubtitle) => subtitleLanguagePreferenceRank(entry.languageCode, languages);

  /** Null if the add-on is down. */
  async function request(addon: InstalledAddon, id: string): Promise<OnlineSubtitle[] | null> {
    try {
      const url = subtitlesRequestUrl(addon.manifestUrl, type, id, extras);
      const { data } = await http(url, { timeoutMs: SUBTITLES_TIMEOUT_MS, maxBytes: MAX_RESPONSE_BYTES, signal });
      return readResponse(data, addon).sort((a, b) => rank(a) - rank(b));
    } catch (error) {
      if (!signal?.aborted)
        console.warn(`[Subtitles] Query failed for ${addon.manifest.name}:`, describeAddonFailure(error));
      return error instanceof AddonRequestFailure && error.isTransient ? null : [];
    }
  }

  /** Returns false if the add-on is down. */
  async function ask(addon: InstalledAddon, index: number): Promise<boolean> {
    const ids = otherId ? declaredIdsFirst(addon.manifest, 'subtitles', [id, otherId]) : [id];
    for (const knownAs of ids) {
      const found = await request(addon, knownAs);
      results[knownAs === id ? index : asked.length + index] = found ?? [];
      if (found?.length !== 0) return found !== null;
    }
    return true;
  }

  async function retryLater(addon: InstalledAddon, index: number): Promise<void> {
    await retryWithBackoff(() => ask(addon, index), clock, signal, MAX_GAP_MS);
    onFound?.(results.flat());
  }

  const asked = addons
    .filter((addon) => addon.enabled && !isCapabilityDisabled(addon, 'subtitles'))
    .filter((addon) => servesResource(addon.manifest, 'subtitles'))
    .sort((a, b) => a.sortOrder - b.sortOrder);
  /** The results of each add-on, followed by what each add-on found with `otherId`. */
  const results: OnlineSubtitle[][] = [...asked, ...asked].map(() => []);
  let waiting = asked.length;
  const all = asked.map(async (addon, index) => {
    const hasResponded = await ask(addon, index);
    waiting -= 1;
    if (waiting > 0) onFound?.(results.flat());
    if (!hasResponded) void retryLater(addon, index);
  });
  await Promise.all(all);
  return results.flat();
}

/** The subtitle files are requested with only the stream's authorization headers. */
export function mediaServerSubtitles(
  server: ServerPlayRef | null | undefined,
  streamHeaders: Record<string, string>,
): OnlineSubtitle[] {
  if (!server) return [];
  const requestHeaders = Object.fromEntries(
    Object.entries(streamHeaders).filter(([name]) => /^(?:x-emby-)?authorization$/i.test(name)),
  );
  const sourceAddonId = `mediaserver:${server.entryId}`;
  return server.subtitles.map(({ url, language, title, isForced, isHearingImpaired }, index) => {
    const languageCode = language?.toLowerCase() || 'und';
    return {
      id: `${sourceAddonId}:${index}`,
      language: languageCode === 'und' ? title || t('Unknown') : getLanguageName(languageCode),
      languageCode,
      downloadUrl: url,
      hearing_impaired: isHearingImpaired || isHearingImpairedTitle(title ?? ''),
      partialKind: isForced ? 'forced' : subtitleTitleWordKind(title ?? ''),
      ...(title && { label: title }),
      sourceAddonId,
      sourceAddonName: server.serverName || t('Your server'),
      requestHeaders,
    };
  });
}
