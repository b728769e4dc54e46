import { httpError } from '../http/httpError';
import { type HistoryRow, isWatched } from './historyRow';
import type { LibraryRow } from './library';

interface Watched {
  library: LibraryRow[];
  history: HistoryRow[];
}

const cell = (value: unknown) => {
  const text = value === null || value === undefined ? '' : String(value);
  // A leading quote keeps spreadsheets from running the text as a formula.
  const safe = /^[=+\-@\t\r]/.test(text) ? `'${text}` : text;
  return /[",\r\n]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
};

const xml = (value: unknown) => String(value ?? '').replace(/[<>&"']/g, (character) => `&#${character.charCodeAt(0)};`);

/** A line per title, with the column names of IMDb's own lists, which other services import too. */
function toCsv({ library, history }: Watched): string {
  const titles = new Map<string, Record<string, unknown>>();
  for (const row of library) {
    titles.set(row.imdbId, {
      Const: row.imdbId,
      Title: row.title,
      'Title Type': row.type === 'series' ? 'tvSeries' : 'movie',
      Year: row.year,
      'Your Rating': row.userRating,
      Created: row.addedAt.slice(0, 10),
      Watched: row.watched ? 'yes' : '',
      'Last Watched': row.watched ? row.watchedAt?.slice(0, 10) : '',
    });
  }
  for (const row of history) {
    const inLibrary = titles.get(row.imdbId);
    const days = [String(inLibrary?.['Last Watched'] ?? ''), row.watchedAt.slice(0, 10)];
    titles.set(row.imdbId, {
      Const: row.imdbId,
      Title: row.title,
      'Title Type': row.type === 'series' ? 'tvSeries' : 'movie',
      ...inLibrary,
      Watched: inLibrary?.Watched || (row.type === 'movie' && isWatched(row) ? 'yes' : ''),
      'Last Watched': days.sort().at(-1),
    });
  }
  const columns = ['Const', 'Title', 'Title Type', 'Year', 'Your Rating', 'Created', 'Watched', 'Last Watched'];
  const lines = [...titles.values()].map((title) => columns.map((column) => cell(title[column])).join(','));
  return `${[columns.join(','), ...lines].join('\r\n')}\r\n`;
}

/** Only includes titles played from a MyAnimeList catalogue, since the others have no ID that the site knows. */
function toMal({ history }: Watched): string {
  const anime = new Map<string, { title: string; episodes: Set<string> }>();
  for (const row of history) {
    const [catalogue, id = '', episode = ''] = String(row.animeRef ?? '').split(':');
    if (catalogue !== 'mal' || !isWatched(row)) continue;
    const entry = anime.get(id) ?? { title: row.title ?? '', episodes: new Set() };
    entry.episodes.add(episode);
    anime.set(id, entry);
  }
  if (anime.size === 0) throw httpError(404, 'noAnimeForMyAnimeList');
  const entries = [...anime].map(
    ([id, { title, episodes }]) => `  <anime>
    <series_animedb_id>${xml(id)}</series_animedb_id>
    <series_title>${xml(title)}</series_title>
    <my_watched_episodes>${episodes.size}</my_watched_episodes>
    <my_status>Watching</my_status>
    <update_on_import>1</update_on_import>
  </anime>
`,
  );
  return `<?xml version="1.0" encoding="UTF-8"?>
<myanimelist>
  <myinfo><user_export_type>1</user_export_type></myinfo>
${entries.join('')}</myanimelist>
`;
}

export const exportFormats: Record<string, { type: string; write: (watched: Watched) => string }> = {
  csv: { type: 'text/csv; charset=utf-8', write: toCsv },
  json: { type: 'application/json', write: (watched) => `${JSON.stringify(watched, null, 2)}\n` },
  mal: { type: 'application/xml', write: toMal },
};
