import { type Clock, isoTime, timeOf } from '../clock';
import { refusal } from '../http/refusal';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';
import { createDeletions } from './deletions';
import type { Dismissals } from './dismissals';
import type { EpisodeMarks, HistorySave } from './syncBodies';

/** A film or episode as someone left it. A film's row has no season and episode at all. */
export interface HistoryRow {
  imdbId: string;
  type: 'movie' | 'series';
  season?: number;
  episode?: number;
  /** Percent. */
  progress: number;
  /** Where to go on. In something watched before and begun again it lies before `progressSeconds`. */
  currentTime: number;
  duration?: number;
  progressSeconds?: number;
  durationSeconds?: number;
  watchedAt: string;
  /** When it was marked as watched although it was: that takes back a deletion from before. */
  markedAt?: string;
  updatedAt: string;
  title: string | null;
  poster: string | null;
  /** It counts as watched by a mark alone. */
  isMark?: boolean | undefined;
  /** What the mark covers: where it was left, and comes back to. */
  placeBefore?: HistoryRow | undefined;
  [field: string]: unknown;
}

/** A film or episode that someone watched without this app, as another service tells of it. */
export interface WatchedElsewhere {
  imdbId: string;
  type: 'movie' | 'series';
  title: string;
  poster: string;
  season?: number;
  episode?: number;
  episodeTitle?: string;
  runtimeSeconds: number;
  /** Percent; 100 for what was seen to its end. */
  progress: number;
  at: string;
}

const WATCHED_RATIO = 0.945;
const BEGUN_PERCENT = 2;

export const rowKey = (imdbId: string, season?: number | null, episode?: number | null) =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;

export const isWatched = (row: HistoryRow) =>
  row.durationSeconds && row.progressSeconds !== undefined
    ? row.progressSeconds / row.durationSeconds >= WATCHED_RATIO
    : row.progress >= 95;

/** As far as it was played since it began to count as watched. */
function asBegun(row: HistoryRow): HistoryRow {
  const { currentTime, duration = 1, isMark: _isMark, placeBefore: _placeBefore, ...rest } = row;
  const progress = (currentTime / duration) * 100;
  return { ...rest, currentTime, duration, progress, progressSeconds: currentTime, durationSeconds: duration };
}

/** Where something that counts as watched was left since. */
function placeSince(row: HistoryRow): HistoryRow | undefined {
  const begun = asBegun(row);
  return begun.progress >= BEGUN_PERCENT && !isWatched(begun) ? begun : undefined;
}

const placeUnder = (kept: HistoryRow | undefined): Pick<HistoryRow, 'placeBefore'> => {
  const placeBefore = kept && !isWatched(kept) ? kept : kept?.placeBefore;
  return placeBefore ? { placeBefore } : {};
};

export type History = ReturnType<typeof createHistory>;
type SaveOutcome = { row: HistoryRow } | { ignoredReason: string; row?: HistoryRow };

export function createHistory(store: Store, clock: Clock, changes: Changes, dismissals: Dismissals) {
  const history = store.table<HistoryRow>('history');
  /** When a row, the unfinished rows of a title or the whole history were deleted. */
  const deletions = createDeletions(store, clock, 'historyDeletions');

  const list = (profileId: string) => [...history.of(profileId).values()];
  const keyOf = (row: HistoryRow) => rowKey(row.imdbId, row.season, row.episode);

  function save(writer: Writer, profileId: string, rows: HistoryRow[]) {
    for (const row of rows) {
      history.set(profileId, keyOf(row), row);
      changes.record(writer, { profileId, resource: 'history', resourceId: keyOf(row) });
    }
    const [first, ...more] = rows;
    if (first) changes.tell(writer, { resource: 'history', profileId, data: more.length ? null : first });
  }

  /** Those that a deletion or mark of that time is about. The device has done it to the others too, and hears of them again. */
  function playedUntil(writer: Writer, profileId: string, rows: HistoryRow[], at: number): HistoryRow[] {
    return rows.filter((row) => {
      const heardAt = changes.heardAt(writer, profileId, 'history', keyOf(row));
      if (Math.min(Math.max(timeOf(row.watchedAt) ?? 0, timeOf(row.markedAt) ?? 0), heardAt) <= at) return true;
      changes.repeat(writer, profileId, 'history', keyOf(row));
      return false;
    });
  }

  /** For a mark on what has been seen, which stays as it was. */
  function markAgain(writer: Writer, profileId: string, row: HistoryRow, at: number) {
    const markedAt = isoTime(Math.max(at, timeOf(row.markedAt) ?? 0));
    history.set(profileId, keyOf(row), { ...row, markedAt });
    changes.record(writer, { profileId, resource: 'history', resourceId: keyOf(row) });
  }

  /** Devices keep a row that is later than its deletion, as one is that was dated by a clock that is ahead. */
  function erase(writer: Writer, profileId: string, row: HistoryRow, at: number) {
    const changedAt = Math.max(at, timeOf(row.watchedAt) ?? 0);
    history.delete(profileId, keyOf(row));
    changes.record(writer, { profileId, resource: 'history', resourceId: keyOf(row), deleted: true, changedAt });
  }

  function remove(writer: Writer, profileId: string, rows: HistoryRow[], at = clock.now()) {
    for (const row of rows) {
      const { imdbId, season = null, episode = null } = row;
      erase(writer, profileId, row, at);
      changes.tell(writer, { resource: 'history', profileId, data: { imdbId, season, episode, deleted: true } });
    }
  }

  /**
   * A save that was on its way while its row was deleted must not bring it back. Deleting a title's unfinished rows never
   * stops a finished one: at the end of a film the app sends both at once. A film that is unwatched keeps its place.
   */
  function wasDeletedSince(writer: Writer, profileId: string, row: HistoryRow): boolean {
    const deletedAt = Math.max(
      deletions.timeOf(writer, profileId, 'all'),
      deletions.timeOf(writer, profileId, `row ${keyOf(row)}`),
      deletions.timeOf(writer, profileId, `${isWatched(row) ? 'finished' : 'unfinished'} ${row.imdbId}`),
    );
    return (timeOf(row.watchedAt) ?? 0) < deletedAt;
  }

  /** Takes back marks alone. What was begun since has a place to go on, and what was really seen stays. */
  function takeBackMarks(writer: Writer, profileId: string, keys: string[], at: number) {
    for (const key of keys) {
      deletions.note(writer, profileId, `mark ${key}`, at);
      const row = history.get(profileId, key);
      const place = row?.isMark && (placeSince(row) ?? row.placeBefore);
      if (place) save(writer, profileId, [place]);
      else if (row?.isMark) remove(writer, profileId, playedUntil(writer, profileId, [row], at));
      // The device that took the mark back has removed the row for itself.
      else if (row) changes.repeat(writer, profileId, 'history', key);
    }
  }

  function readRow(body: HistorySave, previous: (key: string) => HistoryRow | undefined): HistoryRow {
    const { imdbId, mediaType: type } = body;
    const season = type === 'series' ? (body.season ?? undefined) : undefined;
    const episode = type === 'series' ? (body.episode ?? undefined) : undefined;
    if (type === 'series' && (season === undefined || episode === undefined)) {
      throw refusal(400, 'seriesHistoryRequiresSeasonAndEpisode');
    }
    const before = previous(rowKey(imdbId, season, episode));
    const durationSeconds = Math.max(1, body.durationSeconds ?? 1);
    const progressSeconds = Math.min(durationSeconds, Math.max(0, body.progressSeconds ?? 0));
    const currentTime = body.currentTime ?? progressSeconds;
    // Begun since, and not seen to its end.
    const isStillMark = before?.isMark && currentTime / durationSeconds < WATCHED_RATIO;
    const now = isoTime(clock.now());
    const knowsNext = 'nextEp' in body || body.isSeriesFinale === true || !before;
    const next = knowsNext ? body : before;
    const animeRef = body.animeRef
      ? `${body.animeRef.ns}:${body.animeRef.id}:${body.animeRef.episode}`
      : before?.animeRef;
    const row: HistoryRow = {
      imdbId,
      type,
      ...(season !== undefined && { season }),
      ...(episode !== undefined && { episode }),
      progress: (progressSeconds / durationSeconds) * 100,
      currentTime,
      duration: durationSeconds,
      progressSeconds,
      durationSeconds,
      watchedAt: timeOf(body.clientUpdatedAt) === undefined ? now : body.clientUpdatedAt,
      updatedAt: now,
      title: body.title || (before?.title ?? null),
      poster: body.poster || (before?.poster ?? null),
      episodeTitle: body.episodeTitle || (before?.episodeTitle ?? null),
      ...('nextEp' in next && { nextEp: next.nextEp, nextSeas: next.nextSeas ?? null }),
      isSeriesFinale: next.isSeriesFinale === true,
      ...((body.isMark || isStillMark) && { isMark: true, ...placeUnder(before) }),
      ...(animeRef !== undefined && { animeRef }),
    };
    for (const field of ['subtitleId', 'subtitleOffset', 'audioTrackId'] as const) {
      if (body[field] !== undefined && body[field] !== null) row[field] = body[field];
    }
    if (!before || !isWatched(before) || isWatched(row)) return row;
    // Beginning something again does not make it unwatched.
    const { progress, duration, progressSeconds: seconds, durationSeconds: of } = before;
    return {
      ...row,
      progress,
      duration: Math.max(duration ?? 0, durationSeconds),
      progressSeconds: seconds,
      durationSeconds: of,
    };
  }

  return {
    list,
    get: (profileId: string, key: string) => history.get(profileId, key) ?? null,

    save(writer: Writer, profileId: string, body: HistorySave): SaveOutcome {
      let row = readRow(body, (key) => history.get(profileId, key));
      const savedAt = timeOf(row.watchedAt) ?? 0;
      const place = row.isMark ? placeSince(row) : undefined;
      const kept = history.get(profileId, keyOf(row));
      const takenBackAt = deletions.timeOf(writer, profileId, `mark ${keyOf(row)}`);
      // The device may not have heard yet that the mark was taken back.
      if (place && takenBackAt > 0 && !kept?.isMark) row = place;
      else if (row.isMark && savedAt < takenBackAt) return { ignoredReason: 'stale_delete_tombstone' };
      if (wasDeletedSince(writer, profileId, row)) return { ignoredReason: 'stale_delete_tombstone' };
      if (kept && (timeOf(kept.watchedAt) ?? 0) > savedAt) {
        // Played before a mark, on a device that was away: it is what the mark covers, or was really seen.
        if (kept.isMark && place) save(writer, profileId, [{ ...kept, placeBefore: place }]);
        else if (kept.isMark && !row.isMark) {
          const { isMark: _isMark, placeBefore: _placeBefore, ...begun } = kept;
          save(writer, profileId, [placeSince(kept) ? begun : row]);
        }
        return { ignoredReason: 'newer_save_exists', row: kept };
      }
      if (body.isMark && kept && isWatched(kept) && !kept.isMark) {
        // A mark that was made without a network adds nothing to what was really seen meanwhile.
        if (!place) {
          markAgain(writer, profileId, kept, savedAt);
          return { ignoredReason: 'already_watched', row: kept };
        }
        delete row.isMark;
      }
      save(writer, profileId, [row]);
      return { row };
    },

    /** Marks episodes as watched or not, without any playing. What was played or marked since stays, and what was seen. */
    mark(writer: Writer, profileId: string, body: EpisodeMarks, at = clock.now()) {
      const { imdbId } = body;
      if (!body.watched && body.isMark) {
        const keys = body.episodes.map(({ season, episode }) => rowKey(imdbId, season, episode));
        return takeBackMarks(writer, profileId, keys, at);
      }
      const now = isoTime(clock.now());
      const rows = body.episodes.map(({ season, episode, runtimeSeconds: seconds }, place): HistoryRow => {
        const kept = history.get(profileId, rowKey(imdbId, season, episode));
        const keptAt = timeOf(kept?.watchedAt) ?? 0;
        return {
          imdbId,
          type: 'series',
          season,
          episode,
          progress: 100,
          isMark: true,
          ...placeUnder(kept),
          currentTime: seconds ?? 0,
          ...(seconds && { duration: seconds, progressSeconds: seconds, durationSeconds: seconds }),
          // As devices date them: each episode a moment after the one before. Never before the row that it replaces.
          watchedAt: isoTime(Math.max(at + place, keptAt + 1)),
          updatedAt: now,
          title: body.title || null,
          poster: body.poster || null,
        };
      });
      const changed = rows.filter((row, place) => {
        const kept = history.get(profileId, keyOf(row));
        if (!kept) return true;
        if (body.watched && isWatched(kept)) {
          markAgain(writer, profileId, kept, at + place);
          return false;
        }
        return playedUntil(writer, profileId, [kept], body.watched ? at + place : at).length > 0;
      });
      if (body.watched) {
        const late = changed.filter((row) => {
          const takenBackAt = deletions.timeOf(writer, profileId, `mark ${keyOf(row)}`);
          return (timeOf(row.watchedAt) ?? 0) < takenBackAt || wasDeletedSince(writer, profileId, row);
        });
        save(
          writer,
          profileId,
          changed.filter((row) => !late.includes(row)),
        );
        // The device has marked them for itself, and has to learn that they are gone, or where they were left.
        for (const row of late) {
          if (history.get(profileId, keyOf(row))) changes.repeat(writer, profileId, 'history', keyOf(row));
          else erase(writer, profileId, row, clock.now());
        }
        return;
      }
      for (const row of rows) deletions.note(writer, profileId, `row ${keyOf(row)}`, at);
      remove(
        writer,
        profileId,
        changed.filter((row) => history.get(profileId, keyOf(row))),
        at,
      );
    },

    unwatchMovie(writer: Writer, profileId: string, imdbId: string, at = clock.now()) {
      const row = history.get(profileId, rowKey(imdbId));
      deletions.note(writer, profileId, `finished ${imdbId}`, at);
      if (!row || !isWatched(row)) return;
      // Begun again since, the film has a place to go on.
      const begun = asBegun(row);
      if (playedUntil(writer, profileId, [row], at).length > 0 || wasDeletedSince(writer, profileId, begun)) {
        remove(writer, profileId, [row]);
      } else if (!isWatched(begun)) save(writer, profileId, [begun]);
    },

    /**
     * With an episode, that row goes. For a whole title only what is unfinished goes, since what was watched stays
     * watched; this is how the app takes a title off "continue watching". What was played since `at` stays.
     */
    delete(
      writer: Writer,
      profileId: string,
      imdbId: string,
      season?: number,
      episode?: number,
      at = clock.now(),
      isMark = false,
    ) {
      if (isMark) return takeBackMarks(writer, profileId, [rowKey(imdbId, season, episode)], at);
      const ofTitle = list(profileId).filter((row) => row.imdbId === imdbId);
      if (season === undefined && episode === undefined) {
        deletions.note(writer, profileId, `unfinished ${imdbId}`, at);
        const unfinished = ofTitle.filter((row) => row.duration && !isWatched(row));
        remove(writer, profileId, playedUntil(writer, profileId, unfinished, at), at);
        dismissals.dismiss(writer, profileId, imdbId, at);
        return;
      }
      const wanted = ofTitle.filter(
        (row) => (season ?? row.season) === row.season && (episode ?? row.episode) === row.episode,
      );
      if (season !== undefined && episode !== undefined) {
        deletions.note(writer, profileId, `row ${rowKey(imdbId, season, episode)}`, at);
      }
      remove(writer, profileId, playedUntil(writer, profileId, wanted, at), at);
    },

    clear(writer: Writer, profileId: string, at = clock.now()) {
      deletions.note(writer, profileId, 'all', at);
      for (const row of playedUntil(writer, profileId, list(profileId), at)) {
        erase(writer, profileId, row, clock.now());
      }
      changes.tell(writer, { resource: 'history', profileId, data: null });
    },

    /** Takes what a tracker knows. What this account knows already stands. */
    importFrom(source: string, writer: Writer, profileId: string, watched: WatchedElsewhere[]) {
      const updatedAt = isoTime(clock.now());
      const rows = watched.map(({ runtimeSeconds, progress, at, ...facts }): HistoryRow => {
        const seconds = Math.round((runtimeSeconds * progress) / 100);
        return {
          ...facts,
          progress,
          currentTime: seconds,
          duration: runtimeSeconds,
          progressSeconds: seconds,
          durationSeconds: runtimeSeconds,
          watchedAt: at,
          updatedAt,
          externalSource: source,
        };
      });
      const fresh = rows.filter(
        (row) => !history.get(profileId, keyOf(row)) && !wasDeletedSince(writer, profileId, row),
      );
      save({ ...writer, deviceId: null }, profileId, fresh);
    },
    removeImported(source: string, writer: Writer, profileId: string) {
      const imported = list(profileId).filter((row) => row.externalSource === source);
      remove({ ...writer, deviceId: null }, profileId, imported);
      // Nor does it come back from under a mark.
      for (const { placeBefore, ...row } of list(profileId)) {
        if (placeBefore?.externalSource === source) history.set(profileId, keyOf(row), row);
      }
    },
  };
}
