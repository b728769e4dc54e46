/*
 * Answers the browsing requests of a media server, in the form of either Emby or Jellyfin
 * depending on the server's flavor. The lists share one helper that checks the session, lets a
 * function find the items, then filters them by type, cuts out a page and converts it. Items and
 * what each user has watched are read from the server state on every request and never changed
 * here.
 */
import type { BaseItemDtoQueryResult, MediaSegmentDtoQueryResult } from '@jellyfin/sdk/lib/generated-client/models';
import { type Context, Hono } from 'hono';
import { PICTURES_FOLDER } from '../pictures';
import { sendFile } from '../ranges';
import type { Item } from './catalog';
import { itemResponse, segmentsOf } from './itemResponses';
import { queryOf, refuse, requireItem, requireSession } from './request';
import type { ServerState } from './state';

/**
 * NFKD splits a letter from its accent, which is then removed, so "Café" becomes "cafe" and a
 * search finds it with or without the accent.
 */
const plain = (text: string | null | undefined) => (text ?? '').normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase();

/**
 * All keys are text and are compared as such. "The Attic" is sorted as "attic".
 */
const SORT_KEYS: Record<string, (item: Item) => string> = {
  SortName: ({ info }) => plain(info.Name).replace(/^(the|a) /, ''),
  DateCreated: ({ info }) => info.DateCreated ?? '',
};

/**
 * An unknown sort key is refused with 400. Orders belong to keys by position, and a missing one
 * means ascending: "DateCreated,SortName" with "Descending" puts the newest first and sorts equal
 * dates by name from A to Z.
 */
function sorted(items: Item[], sortBy: string, sortOrder = ''): Item[] {
  const keys = sortBy.split(',').map((name) => SORT_KEYS[name] ?? refuse(400));
  const signs = sortOrder.split(',').map((order) => (order === 'Descending' ? -1 : 1));
  return items
    .map((item) => ({ item, values: keys.map((key) => key(item)) }))
    .sort((a, b) => {
      // The first key whose values differ decides. If none does, 0 keeps the two items in their
      // earlier order.
      const index = a.values.findIndex((value, at) => value !== b.values[at]);
      return index < 0 ? 0 : (a.values[index]! < b.values[index]! ? -1 : 1) * (signs[index] ?? 1);
    })
    .map(({ item }) => item);
}

/**
 * Joins name and ID in the form that the query uses, such as "imdb.tt9910001", in lower case like
 * the wanted IDs.
 */
const providerIdsOf = ({ info }: Item) => Object.entries(info.ProviderIds ?? {}).map((id) => plain(id.join('.')));

/** Routes for libraries, lists, single items and their images. */
export function browsingRoutes(server: ServerState): Hono {
  const app = new Hono();
  const isEmby = server.flavor === 'emby';
  const all = () => [...server.items.values()];
  // `parents` holds more than the direct parent, so this finds the episodes of a series even
  // though seasons lie between.
  const within = (parent: Item, type: string) =>
    all().filter((item) => item.info.Type === type && item.parents.includes(parent.id));

  const list = (path: string, find: (context: Context, userId: string) => Item[]) =>
    app.get(path, (context) => {
      const { userId } = requireSession(context, server);
      const { includeitemtypes, startindex, limit, fields = '' } = queryOf(context);
      const types = includeitemtypes?.split(',');
      // Without a type filter the result is undefined, and `?? true` keeps every item.
      const found = find(context, userId).filter((item) => types?.includes(item.info.Type ?? '') ?? true);
      const start = Number(startindex ?? 0);
      // With 25 items, a start of 20 and a limit of 10, the page has 5 items while the total below
      // stays 25. Without a limit the page runs to the end.
      const page = found.slice(start, limit ? start + Number(limit) : undefined);
      return context.json({
        Items: page.map((item) => itemResponse(server, userId, item, fields.split(','))),
        TotalRecordCount: found.length,
        StartIndex: start,
      } satisfies BaseItemDtoQueryResult);
    });

  // Items without a parent are the libraries themselves.
  list(isEmby ? '/users/:user/views' : '/userviews', () => all().filter((item) => item.parents.length === 0));
  list(isEmby ? '/users/:user/items' : '/items', (context) => {
    const { parentid, recursive, searchterm, years, anyprovideridequals, sortby, sortorder, collapseboxsetitems } =
      queryOf(context);
    const isGrouped = server.switches.groupsFilms && collapseboxsetitems !== 'false';
    // Jellyfin ignores the filter by provider ID.
    const wanted = isEmby ? anyprovideridequals?.toLowerCase().split(',') : undefined;
    // A recursive request accepts the parent at any level, or none at all. Otherwise the first
    // parent must match, and without `parentid` both sides are undefined, which leaves just the
    // top level.
    const found = all().filter(
      (item) =>
        !(isGrouped && item.parents.some((id) => server.items.get(id)?.info.Type === 'BoxSet')) &&
        (recursive === 'true' ? !parentid || item.parents.includes(parentid) : item.parents[0] === parentid) &&
        (!searchterm || plain(item.info.Name).includes(plain(searchterm))) &&
        (!years || years.split(',').includes(String(item.info.ProductionYear))) &&
        (!wanted || providerIdsOf(item).some((id) => wanted.includes(id))),
    );
    return sortby ? sorted(found, sortby, sortorder) : found;
  });
  list(isEmby ? '/users/:user/items/resume' : '/useritems/resume', (_, userId) => {
    const lastPlayedAt = (item: Item) => server.watched(userId, item.id)?.lastPlayedAt ?? 0;
    // A position of 0 counts as not begun, so only items stopped partway remain, the last played
    // first.
    return all()
      .filter((item) => server.watched(userId, item.id)?.positionTicks)
      .sort((a, b) => lastPlayedAt(b) - lastPlayedAt(a));
  });
  list('/shows/nextup', (context, userId) =>
    all()
      .filter((item) => item.info.Type === 'Series')
      .flatMap((series) => {
        // Season 0 is left out, so it can neither be suggested nor count as progress.
        const episodes = within(series, 'Episode').filter((episode) => episode.info.ParentIndexNumber !== 0);
        // Looks for the last played episode, not the first unplayed one: if 1 and 3 of 5 are
        // played, 4 is next. A series with nothing played, or with its last episode played, adds
        // nothing.
        const last = episodes.findLastIndex((episode) => server.watched(userId, episode.id)?.isPlayed);
        const next = last >= 0 && episodes[last + 1];
        if (!next) return [];
        const isBegun = Boolean(server.watched(userId, next.id)?.positionTicks);
        // A client that shows begun episodes in its resume list can leave them out here.
        return isBegun && queryOf(context).enableresumable === 'false' ? [] : [next];
      }),
  );
  list('/shows/:item/seasons', (context) => within(requireItem(context, server), 'Season'));
  list('/shows/:item/episodes', (context) => {
    const { season, seasonid } = queryOf(context);
    return within(requireItem(context, server), 'Episode')
      .filter(({ info }) => !season || info.ParentIndexNumber === Number(season))
      .filter(({ info }) => !seasonid || info.SeasonId === seasonid);
  });

  // Jellyfin still supports the path with the user, though its API description no longer lists it.
  app.on('GET', ['/users/:user/items/:item', ...(isEmby ? [] : ['/items/:item'])], (context) =>
    context.json(itemResponse(server, requireSession(context, server).userId, requireItem(context, server), null)),
  );
  app.get('/mediasegments/:item', (context) => {
    // Comes before the session check, so servers without this route answer 404 even to a client
    // that isn't signed in.
    if (isEmby || server.switches.version.startsWith('10.9.')) refuse(404);
    requireSession(context, server);
    const Items = segmentsOf(server, requireItem(context, server));
    return context.json({ Items, TotalRecordCount: Items.length, StartIndex: 0 } satisfies MediaSegmentDtoQueryResult);
  });
  app.get('/items/:item/images/:type{primary|backdrop}/:index?', (context) => {
    // The route pattern admits just these two types, which makes the cast valid. The index is
    // accepted but not used, and an item without such a picture gives a 404.
    const file = requireItem(context, server).pictures[context.req.param('type') as 'primary' | 'backdrop'];
    return sendFile(context, PICTURES_FOLDER + (file ?? refuse(404)), 'image/webp');
  });
  return app;
}
