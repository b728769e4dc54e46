import { randomToken } from '../accounts/secrets';
import { type Clock, isoTime } from '../clock';
import { randomCode } from '../friends/friendCodes';
import { httpError } from '../http/httpError';
import { createThrottle } from '../http/throttle';
import type { GetTitles } from '../metadata/titles';
import type { Store } from '../store/store';
import type { ChangeOrigin } from '../sync/changes';
import type { History } from '../sync/history';
import type { WatchedElsewhere } from '../sync/historyImport';
import { type HistoryRow, isWatched } from '../sync/historyRow';
import type { Library } from '../sync/library';
import { entryOf, type ListStatus, sampleAccount, type TrackerEntry } from './trackerAccount';

export interface TrackerKind {
  id: 'simkl' | 'pindle';
  name: string;
  /** Offset in the sample titles, so that each tracker has different ones. */
  shift: number;
}

interface Link {
  username: string;
  enabled: boolean;
  settings: { importWatchedHistory: boolean; syncWatchlist: boolean };
  connectedAt: number;
  lastSyncAt: number | null;
}

interface Request {
  profileId: string;
  askedAt: number;
  isApproved: boolean;
}

interface TrackerServices {
  /** If false, profiles seem unlinked, even if they were linked before. */
  isOffered: boolean;
  store: Store;
  clock: Clock;
  getTitles: GetTitles;
  history: History;
  library: Library;
}

/** A watched film or episode, or a film that was marked as watched. */
type Seen = Pick<HistoryRow, 'imdbId' | 'type' | 'title' | 'poster' | 'watchedAt'>;

const REQUEST_LIFE_MS = 15 * 60_000;
/** Simulated duration of the first import, during which the app shows that it is running. */
const FIRST_IMPORT_MS = 3000;

export type Tracker = ReturnType<typeof createTracker>;

/** A simulated watch tracker. Each linked profile gets its own sample account, which is deleted with the link. */
export function createTracker(kind: TrackerKind, services: TrackerServices) {
  const { isOffered, store, clock, getTitles, history, library } = services;
  const links = store.table<Link>(`${kind.id}Links`);
  const entries = store.table<TrackerEntry>(`${kind.id}Entries`);
  const playbacks = store.table<WatchedElsewhere>(`${kind.id}Playbacks`);
  /** Pending approvals, by the code or token that the tracker's page receives. */
  const requests = new Map<string, Request>();

  const link = (profileId: string) => (isOffered ? links.get(profileId, 'link') : undefined);
  const linked = (profileId: string) => {
    const found = link(profileId);
    if (!found) throw httpError(400, kind.id === 'simkl' ? 'simklIsNotConnected' : 'pindleIsNotConnected');
    return found;
  };
  const request = (code: string) => {
    const found = requests.get(code.trim().toUpperCase()) ?? requests.get(code);
    return found && clock.now() - found.askedAt < REQUEST_LIFE_MS ? found : undefined;
  };
  const asks = createThrottle(clock, { limit: 20, windowMs: REQUEST_LIFE_MS });
  const ask = (code: string, profileId: string) => {
    asks.take(profileId);
    for (const [old, { askedAt }] of requests) if (clock.now() - askedAt > REQUEST_LIFE_MS) requests.delete(old);
    requests.set(code, { profileId, askedAt: clock.now(), isApproved: false });
    return code;
  };

  async function sync(origin: ChangeOrigin, profileId: string) {
    const { titles } = await getTitles();
    const found = link(profileId);
    if (!found?.enabled) return;
    if (found.lastSyncAt === null) {
      const account = sampleAccount(titles, kind.shift, clock.now());
      for (const entry of account.entries) entries.set(profileId, entry.imdbId, entry);
      for (const one of account.watched) if (one.progress < 100) playbacks.set(profileId, one.imdbId, one);
      if (found.settings.importWatchedHistory) history.importFrom(origin, profileId, kind.id, account.watched);
    }
    links.set(profileId, 'link', { ...found, lastSyncAt: clock.now() });
  }

  /**
   * Titles watched or saved in Kinzo that the tracker doesn't have. The watched ones are sorted by date, oldest first,
   * since each overwrites its title's `lastWatchedAt`.
   */
  function onlyHere(profileId: string) {
    const isKnown = ({ imdbId, watchedAt }: Seen) =>
      Date.parse(entries.get(profileId, imdbId)?.lastWatchedAt ?? '') >= Date.parse(watchedAt);
    const titles = library.list(profileId);
    const played = history.list(profileId).filter(isWatched);
    const playedIds = new Set(played.map(({ imdbId }) => imdbId));
    const marked = titles
      .filter(({ imdbId, type, watched }) => watched && type === 'movie' && !playedIds.has(imdbId))
      .map(({ imdbId, title, poster, watchedAt, addedAt }): Seen => {
        const shown = typeof poster === 'string' ? poster : null;
        return { imdbId, type: 'movie', title, poster: shown, watchedAt: watchedAt ?? addedAt };
      });
    const watched = [...played.filter(({ externalSource }) => !externalSource), ...marked]
      .filter((seen) => !isKnown(seen))
      .sort((one, other) => Date.parse(one.watchedAt) - Date.parse(other.watchedAt));
    const saved = titles.filter(
      ({ imdbId, isInLibrary, watched: isMarked }) =>
        isInLibrary !== false && !isMarked && !playedIds.has(imdbId) && !entries.get(profileId, imdbId),
    );
    return { watched, saved };
  }

  async function sendWatched(profileId: string, rows: Seen[]) {
    for (const row of rows) {
      await setStatus(profileId, row.imdbId, row.type === 'movie' ? 'watched' : 'watching', row);
    }
  }

  async function setStatus(profileId: string, imdbId: string, shelf: ListStatus, seen?: Seen) {
    const now = isoTime(clock.now());
    const title = (await getTitles()).titles.find(({ id }) => id === imdbId);
    const row = library.get(profileId, imdbId);
    const before = entries.get(profileId, imdbId);
    const lastWatchedAt = shelf === 'planned' ? null : (seen?.watchedAt ?? now);
    entries.set(profileId, imdbId, {
      ...(title
        ? entryOf(title, shelf, now, lastWatchedAt)
        : {
            imdbId,
            type: (seen?.type ?? row?.type) === 'series' ? 'series' : 'movie',
            title: seen?.title ?? row?.title ?? imdbId,
            year: typeof row?.year === 'number' ? row.year : null,
            poster: seen?.poster ?? null,
            trackerId: Number(imdbId.replace(/\D/g, '')) || 0,
            shelf,
            lastWatchedAt,
          }),
      addedAt: before?.addedAt ?? now,
    });
  }

  return {
    kind,
    isOffered,
    link,
    linked,
    sync,
    onlyHere,
    entries: (profileId: string) => [...entries.of(profileId).values()],
    /** Watched rows of the history that came from this tracker. */
    watched: (profileId: string) =>
      history.list(profileId).filter((row) => row.externalSource === kind.id && isWatched(row)),
    titleName: async (imdbId: string) => (await getTitles()).titles.find(({ id }) => id === imdbId)?.name,
    /** Unfinished titles on the tracker, except those that were finished in Kinzo later. */
    playbacks(profileId: string) {
      const seen = history.list(profileId).filter(isWatched);
      return [...playbacks.of(profileId).values()].filter(
        ({ imdbId, season, episode, at }) =>
          !seen.some(
            (row) =>
              row.imdbId === imdbId &&
              row.season === season &&
              row.episode === episode &&
              Date.parse(row.watchedAt) > Date.parse(at),
          ),
      );
    },

    askByCode: (profileId: string) => ask(randomCode(5), profileId),
    askByPage: (profileId: string) => ask(randomToken(), profileId),
    isAsking: (code: string) => request(code) !== undefined,

    stateOf(code: string, profileId: string): 'connected' | 'expired' | 'pending' {
      const found = request(code);
      if (found?.profileId !== profileId) return 'expired';
      return found.isApproved ? 'connected' : 'pending';
    },

    /** Called when the user approves the link on the tracker's page. Returns false if the code is unknown. */
    approve(code: string, username: string): boolean {
      const found = request(code);
      if (!found) return false;
      found.isApproved = true;
      links.set(found.profileId, 'link', {
        username,
        enabled: true,
        settings: { importWatchedHistory: true, syncWatchlist: true },
        connectedAt: clock.now(),
        lastSyncAt: null,
      });
      return true;
    },

    /**
     * Runs the first import when it is due, and sends titles that were watched since the link was made. Older ones are
     * sent only by `sendOnlyHere`. Runs whenever the app requests the state.
     */
    async keepUp(origin: ChangeOrigin, profileId: string) {
      const found = link(profileId);
      if (!found?.enabled) return;
      if (found.lastSyncAt === null && clock.now() - found.connectedAt >= FIRST_IMPORT_MS)
        await sync(origin, profileId);
      const { watched } = onlyHere(profileId);
      await sendWatched(
        profileId,
        watched.filter(({ watchedAt }) => Date.parse(watchedAt) >= found.connectedAt),
      );
    },

    change(profileId: string, changes: { enabled?: boolean; settings?: Partial<Link['settings']> }) {
      const found = linked(profileId);
      const settings = { ...found.settings, ...changes.settings };
      links.set(profileId, 'link', { ...found, enabled: changes.enabled ?? found.enabled, settings });
      return settings;
    },

    disconnect(origin: ChangeOrigin, profileId: string) {
      for (const imdbId of [...entries.of(profileId).keys()]) entries.delete(profileId, imdbId);
      for (const imdbId of [...playbacks.of(profileId).keys()]) playbacks.delete(profileId, imdbId);
      links.delete(profileId, 'link');
      history.removeImported(origin, profileId, kind.id);
    },

    removePlayback: (profileId: string, imdbId: string) => playbacks.delete(profileId, imdbId),
    setStatus,

    /** Adds or removes a planned title. A watched one isn't deleted, and only moves between `planned` and `dropped`. */
    async setPlanned(profileId: string, imdbId: string, isPlanned: boolean) {
      const entry = entries.get(profileId, imdbId);
      if (entry?.lastWatchedAt) {
        const shelf = isPlanned ? 'planned' : 'dropped';
        const isMoved = entry.shelf === (isPlanned ? 'dropped' : 'planned');
        if (isMoved) entries.set(profileId, imdbId, { ...entry, shelf });
      } else if (isPlanned) await setStatus(profileId, imdbId, 'planned');
      else if (entry?.shelf === 'planned') entries.delete(profileId, imdbId);
    },

    /**
     * Removes a watched mark. The entry becomes `planned` if it is older than the link or its title is in the library.
     * Otherwise it existed only for the mark, and is deleted.
     */
    async takeBackWatched(profileId: string, imdbId: string) {
      const entry = entries.get(profileId, imdbId);
      if (!entry) return;
      const row = library.get(profileId, imdbId);
      const isSaved = row !== null && row.isInLibrary !== false;
      const wasThere = Date.parse(entry.addedAt) < linked(profileId).connectedAt;
      if (isSaved || wasThere) await setStatus(profileId, imdbId, 'planned');
      else entries.delete(profileId, imdbId);
    },

    async sendOnlyHere(profileId: string) {
      linked(profileId);
      const { watched, saved } = onlyHere(profileId);
      await sendWatched(profileId, watched);
      for (const row of saved) await setStatus(profileId, row.imdbId, 'planned');
    },
  };
}
