import { systemClock, withinBudget } from '#/core/clock';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { omitNullish } from '#/core/values/records';
import type { MediaServerClient } from '../client/mediaServerClient';
import { statusOf } from '../client/mediaServerError';
import { mediaServerRegistry } from '../registry/mediaServerRegistry';
import { playbackErrorMessage } from '../rules/serverTexts';
import { preferredAudioIndex, type ServerStreamOption, serverStreamOptions } from './streamOptions';
import { forgetMatches, matchOnServer, type ServerTitleTarget } from './titleMatching';

const SERVER_LOOKUP_BUDGET_MS = 6000;

/**
 * Joins the lists of the tasks that end in time, in the tasks' order. Later lists go to `onLate`. Failed tasks count as
 * empty.
 */
export async function withBudget<Item>(
  tasks: readonly Promise<Item[]>[],
  budgetMs: number,
  onLate?: (items: Item[]) => void,
): Promise<Item[]> {
  const lists = tasks.map(async (task) => {
    const settled = task.catch((): Item[] => []);
    const inTime = await withinBudget(settled, budgetMs, systemClock);
    if (!inTime) void settled.then((late) => late.length > 0 && onLate?.(late));
    return inTime ?? [];
  });
  return (await Promise.all(lists)).flat();
}

/**
 * Returns the streams that a server offers for an item. Converted streams have a single audio track, so a second
 * request asks for the preferred language and no burned-in subtitles. It needs the file's id from the first response.
 */
export async function streamOptionsOfItem(
  client: MediaServerClient,
  entry: MediaServerEntry,
  itemId: string,
  language?: string,
) {
  const first = await client.playbackInfo(itemId);
  if (first.errorCode) return { options: [], errorCode: first.errorCode };
  const secondRequests = first.sources.map(async (source): Promise<ServerStreamOption[]> => {
    if (!source.transcodingUrl || source.supportsDirectPlay) return [];
    const preferred = preferredAudioIndex(source, language);
    if (preferred === undefined && !source.burnsInByDefault) return [];
    const audioStreamIndex = preferred ?? source.defaultAudioIndex ?? undefined;
    // If this fails, the first response is used, with the default audio track.
    const second = await client.playbackInfo(itemId, { audioStreamIndex, mediaSourceId: source.id }).catch(() => null);
    if (!second || second.errorCode) return [];
    const own = { ...second, sources: second.sources.filter(({ id }) => id === source.id) };
    return serverStreamOptions(client, entry, own, omitNullish({ audioStreamIndex }));
  });
  const wished = new Map(
    (await Promise.all(secondRequests)).flat().map((option) => [option.mediaServer.mediaSourceId, option]),
  );
  return {
    // Keeps the first response's titles, which contain the version's name if there are several versions.
    options: serverStreamOptions(client, entry, first, {}, language).map((option) => ({
      ...(wished.get(option.mediaServer.mediaSourceId) ?? option),
      title: option.title,
    })),
    errorCode: null,
  };
}

/**
 * Finds the streams that the profile's servers have for a title, within six seconds. Never throws. Results of slower
 * servers go to `onLate`, and `onEnd` is called once all have responded or failed. If a server has the title but can't
 * send it, `onError` gets the reason.
 */
export function findServerSources(
  target: ServerTitleTarget & { audioLanguage?: string },
  onLate?: (options: ServerStreamOption[]) => void,
  onError?: (message: string) => void,
  onEnd?: () => void,
): Promise<ServerStreamOption[]> {
  const { profileId, entries } = activeMediaServers();
  const search = async (entry: MediaServerEntry) => {
    const client = await mediaServerRegistry.clientFor(profileId, entry);
    const itemId = client && (await matchOnServer(client, entry.id, target));
    if (!client || !itemId) return [];
    const { options, errorCode } = await streamOptionsOfItem(client, entry, itemId, target.audioLanguage);
    if (options.length > 0) return options;
    const code = errorCode === null ? 'EMPTY' : /^[a-z]{1,40}$/i.test(errorCode) ? errorCode.toUpperCase() : 'ERROR';
    sessionBreadcrumbs.mediaServer(`media_server:PlaybackInfo:${code}`);
    onError?.(playbackErrorMessage(errorCode));
    return [];
  };
  const tasks = entries.map((entry) =>
    search(entry).catch((error) => {
      if (statusOf(error) !== 'NOT_FOUND') throw error;
      // A file that was replaced has a new id.
      forgetMatches();
      return search(entry);
    }),
  );
  const inTime = withBudget(tasks, SERVER_LOOKUP_BUDGET_MS, onLate);
  // Includes `inTime`, so that the caller gets the last results before `onEnd`.
  void Promise.allSettled([...tasks, inTime]).then(onEnd);
  return inTime;
}
