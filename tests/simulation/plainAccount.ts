import type { Clock } from '#/core/clock';
import { isoTime, parseTime } from '#/core/values/times';
import { historyItemKey } from '#/library/history/historyItem';
import { HttpError } from '../../backend/http/httpError';
import type { SimulatedAccount, SimulatedRequest } from './simulatedAccount';

type Row = Record<string, unknown>;

interface Change {
  revision: number;
  profileId: string;
  resource: string;
  resourceId: string;
}

const WATCHED_RATIO = 0.945;
const isWatched = (row: Row) => Number(row.progressSeconds) / Number(row.durationSeconds) >= WATCHED_RATIO;
const hasMarks = (row: Row) => row.isFavorite === true || row.watched === true;

/**
 * A simple backend that the app must also support: it stores titles as a whole, applies every deletion regardless of
 * its date, and rounds times to seconds.
 */
export function createPlainAccount(clock: Clock): SimulatedAccount {
  const tables = new Map<string, Map<string, Row>>();
  const changes: Change[] = [];
  const now = () => toSecond(isoTime(clock.now()));
  const toSecond = (time: unknown) => `${String(time).slice(0, 19)}Z`;

  function table(name: string, profileId: string): Map<string, Row> {
    const key = `${name} ${profileId}`;
    const rows = tables.get(key) ?? new Map<string, Row>();
    tables.set(key, rows);
    return rows;
  }
  function write(resource: string, profileId: string, resourceId: string, row: Row | null): void {
    if (row) table(resource, profileId).set(resourceId, row);
    else table(resource, profileId).delete(resourceId);
    changes.push({ revision: changes.length + 1, profileId, resource, resourceId });
  }
  const list = (name: string) => (profileId: string) => [...table(name, profileId).values()];
  const get = (name: string) => (profileId: string, id: string) => table(name, profileId).get(id) ?? null;
  const dismiss = (profileId: string, imdbId: string) =>
    table('dismissals', profileId).set(imdbId, { imdbId, dismissedAt: now() });

  function removeRows(profileId: string, isRemoved: (row: Row) => boolean): void {
    for (const [key, row] of [...table('history', profileId)])
      if (isRemoved(row)) write('history', profileId, key, null);
  }

  function saveTitle(profileId: string, { imdbId, type, title, addedAt, ...sent }: Row): void {
    const { updatedAt, isInLibrary, savedAt, watchlist, watchlistedAt, isFavorite, watched } = sent;
    const stored = get('library')(profileId, String(imdbId));
    if (stored && (parseTime(toSecond(updatedAt)) ?? 0) < (parseTime(stored.updatedAt) ?? 0)) return;
    const marks = { isInLibrary, savedAt, watchlist, watchlistedAt, isFavorite, watched };
    write('library', profileId, String(imdbId), {
      imdbId,
      type,
      title,
      addedAt,
      ...marks,
      updatedAt: toSecond(updatedAt),
    });
  }

  function saveRow(profileId: string, body: Row): Row {
    const { imdbId, mediaType: type, season, episode, title, progressSeconds, durationSeconds, currentTime } = body;
    const key = historyItemKey({ imdbId, season, episode } as never);
    const stored = get('history')(profileId, key);
    const watchedAt = toSecond(body.clientUpdatedAt);
    if (stored && (parseTime(stored.watchedAt) ?? 0) > (parseTime(watchedAt) ?? 0)) return { ignored: true };
    const progress = (100 * Number(progressSeconds)) / Number(durationSeconds);
    const position = { progress, progressSeconds, durationSeconds, duration: durationSeconds, currentTime };
    const row = { imdbId, type, season, episode, title, ...position, watchedAt, updatedAt: now() };
    write('history', profileId, key, row);
    return { data: row };
  }

  const calls: Record<string, (profileId: string, body: Row, id: string, query: Row) => unknown> = {
    'GET /sync/snapshot': (profileId) => ({
      data: {
        library: list('library')(profileId),
        history: list('history')(profileId),
        settings: { values: get('settings')(profileId, 'values') },
      },
      serverTime: now(),
      highWaterRevision: changes.length,
    }),
    'GET /sync/revisions': (profileId, _body, _id, { afterRevision }) => ({
      data: changes
        .filter((change) => change.profileId === profileId && change.revision > Number(afterRevision))
        .map((change) => {
          const data = get(change.resource)(profileId, change.resourceId);
          return { ...change, operation: data ? 'upsert' : 'delete', data, changedAt: now() };
        }),
      nextRevision: changes.length,
      hasMore: false,
    }),
    'GET /sync/changes': () => ({ data: {}, serverTime: now() }),
    'POST /sync/library': (profileId, { library }) => {
      for (const title of library as Row[]) saveTitle(profileId, title);
    },
    'DELETE /user/library/': (profileId, _body, id) => {
      const row = get('library')(profileId, id);
      dismiss(profileId, id);
      if (!row) throw new HttpError(404, {});
      const left = { ...row, isInLibrary: false, savedAt: null, watchlist: false, updatedAt: now() };
      write('library', profileId, id, hasMarks(row) ? left : null);
    },
    'PATCH /user/library/watchlist': (profileId, { value }, id) => {
      const row = get('library')(profileId, id);
      if (!row) throw new HttpError(404, {});
      write('library', profileId, id, { ...row, watchlist: value });
    },
    'PATCH /user/library/watched': (profileId, { watched }, id) => {
      const row = get('library')(profileId, id);
      if (row) write('library', profileId, id, { ...row, watched });
      removeRows(profileId, (other) => other.imdbId === id && isWatched(other));
    },
    'POST /user/history': (profileId, body) => saveRow(profileId, body),
    'POST /user/history/mark': (profileId, { imdbId, watched, episodes }) => {
      for (const { season, episode, runtimeSeconds: seconds = 2700 } of episodes as Row[]) {
        const body = { imdbId, mediaType: 'series', season, episode, clientUpdatedAt: isoTime(clock.now()) };
        const key = historyItemKey(body as never);
        if (!watched) write('history', profileId, key, null);
        else saveRow(profileId, { ...body, progressSeconds: seconds, durationSeconds: seconds, currentTime: seconds });
      }
    },
    'DELETE /user/history': (profileId) => removeRows(profileId, () => true),
    'DELETE /user/history/': (profileId, _body, id, { season, episode }) => {
      const isNamed = (row: Row) => row.season === Number(season) && row.episode === Number(episode);
      removeRows(profileId, (row) => row.imdbId === id && (season === undefined ? !isWatched(row) : isNamed(row)));
      if (season === undefined) dismiss(profileId, id);
    },
    'GET /sync/settings': (profileId) => ({ data: { settings: get('settings')(profileId, 'values') } }),
    'POST /sync/settings': (profileId, { settings }) => write('settings', profileId, 'values', settings as Row),
    'GET /sync/addons': () => ({
      addons: list('addons')(''),
      addonsSeededAt: get('seeded')('', 'at')?.at ?? null,
      removedDefaultAddonIds: null,
    }),
    'PUT /sync/addons': (_profileId, { addons }) => {
      table('addons', '').clear();
      for (const addon of addons as Row[]) table('addons', '').set(String(addon.id), addon);
      table('seeded', '').set('at', { at: now() });
    },
    'DELETE /sync/addons': () => table('addons', '').clear(),
    'GET /user/continue-watching/dismissals': (profileId) => ({ data: { dismissals: list('dismissals')(profileId) } }),
  };

  const account = {
    respond(_deviceId: string, { method, path, body, options }: SimulatedRequest) {
      const [, family = '', id = '', rest = ''] = /^(\/user\/\w+\/)(tt\d+)\/?(\w*)$/.exec(path) ?? [];
      const call = calls[`${method} ${id ? family + rest : path}`];
      if (!call) throw new Error(`The plain account has no ${method} ${path}`);
      const sent: Row = JSON.parse(JSON.stringify(body ?? {}));
      const query: Row = JSON.parse(JSON.stringify(options.params ?? {}));
      const profileId = String(sent.profileId ?? query.profileId ?? options.headers?.['X-Profile-Id']);
      const result = call(profileId, sent, id, query) as object | undefined;
      return { date: new Date(clock.now()).toUTCString(), data: { success: true, ...result } };
    },
    library: { list: list('library'), get: get('library') },
    history: { list: list('history'), get: get('history') },
    dismissals: { list: list('dismissals') },
    settings: { get: (profileId: string) => get('settings')(profileId, 'values') },
    addons: { list: () => list('addons')(''), get: (_account: string, id: string) => get('addons')('', id) },
  };
  return account as unknown as SimulatedAccount;
}
