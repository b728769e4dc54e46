import { systemClock, withinBudget } from '#/core/clock';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { omitNullish } from '#/core/values/records';
import type { MediaServerClient } from '../client/mediaServerClient';
import { mediaServerRegistry } from '../registry/mediaServerRegistry';
import { playbackErrorMessage } from '../rules/serverTexts';
import { preferredAudioIndex, type ServerStreamOption, serverStreamOptions } from './streamOptions';
import { matchOnServer, type ServerTitleTarget } from './titleMatching';

const SERVER_LOOKUP_BUDGET_MS = 6000;

/** The lists of the tasks that end in time, in the tasks' order. A later one goes to `onLate`; one that fails has none. */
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
 * A conversion has one sound, so it is asked for in the preferred language, and without a subtitle burned into it: a
 * server listens to such wishes only together with the file's id. A file sent as it is has everything.
 */
export async function optionsOfItem(
  client: MediaServerClient,
  entry: MediaServerEntry,
  itemId: string,
  language?: string,
) {
  const first = await client.playbackInfo(itemId);
  if (first.errorCode) return { options: [], errorCode: first.errorCode };
  const askedAgain = first.sources.map(async (source): Promise<ServerStreamOption[]> => {
    if (!source.transcodingUrl || source.supportsDirectPlay) return [];
    const preferred = preferredAudioIndex(source, language);
    if (preferred === undefined && !source.burnsInByItself) return [];
    const audioStreamIndex = preferred ?? source.usualAudioIndex ?? undefined;
    // The usual sound is better than none.
    const second = await client.playbackInfo(itemId, { audioStreamIndex, mediaSourceId: source.id }).catch(() => null);
    if (!second || second.errorCode) return [];
    const own = { ...second, sources: second.sources.filter(({ id }) => id === source.id) };
    return serverStreamOptions(client, entry, own, omitNullish({ audioStreamIndex }));
  });
  const wished = new Map(
    (await Promise.all(askedAgain)).flat().map((option) => [option.mediaServer.mediaSourceId, option]),
  );
  return {
    // The first answer alone tells how many versions there are, and so how each is called.
    options: serverStreamOptions(client, entry, first, {}, language).map((option) => ({
      ...(wished.get(option.mediaServer.mediaSourceId) ?? option),
      title: option.title,
    })),
    errorCode: null,
  };
}

/**
 * What the profile's servers can play of a title, within six seconds and without ever failing. A server that answers
 * later goes to `onLate`; one that has the title but can't send it tells `onError` why.
 */
export function findServerSources(
  target: ServerTitleTarget & { audioLanguage?: string | undefined },
  onLate?: (options: ServerStreamOption[]) => void,
  onError?: (message: string) => void,
): Promise<ServerStreamOption[]> {
  const { profileId, entries } = activeMediaServers();
  const tasks = entries.map(async (entry) => {
    const client = await mediaServerRegistry.clientFor(profileId, entry);
    const itemId = client && (await matchOnServer(client, entry.id, target));
    if (!client || !itemId) return [];
    const { options, errorCode } = await optionsOfItem(client, entry, itemId, target.audioLanguage);
    if (options.length > 0) return options;
    const word = errorCode === null ? 'EMPTY' : /^[a-z]{1,40}$/i.test(errorCode) ? errorCode.toUpperCase() : 'ERROR';
    sessionBreadcrumbs.mediaServer(`media_server:PlaybackInfo:${word}`);
    onError?.(playbackErrorMessage(errorCode));
    return [];
  });
  return withBudget(tasks, SERVER_LOOKUP_BUDGET_MS, onLate);
}
