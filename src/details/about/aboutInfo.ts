/*
 * Turns what is known about a title into the tiles, budget bars and text rows of an about section.
 * The builders format raw values through factFormats and drop those that come out empty, so a
 * caller gets only entries worth showing. aboutTextRows complements the other two: it calls
 * budgetBars itself, so a movie's amounts become rows only when they can't become bars. Without
 * backend info there are no tiles, and the rows come from `meta` instead.
 */
import { t } from '#/i18n/messages';
import type { DetailsExtra } from './detailsExtra';
import { aboutDate, aboutMoney, aboutRuntime, seriesStatus, shortDecimal } from './factFormats';

export interface MetaInfo {
  year?: string | number;
  runtime?: string;
  genres?: readonly string[];
  status?: string;
  country?: string;
  language?: string;
}

type AboutRow = [label: string, value: string];

export interface AboutTile {
  key: 'status' | 'first' | 'last' | 'runtime' | 'network' | 'studio';
  label: string;
  value: string;
  detail: string | null;
  /** A path on TMDB's image service. */
  logo: string | null;
}

export interface BudgetBars {
  budget: string;
  revenue: string;
  /** Relative to the larger amount. */
  budgetFraction: number;
  revenueFraction: number;
  line: string;
}

export function budgetBars(budget: number | null | undefined, revenue: number | null | undefined): BudgetBars | null {
  const budgetText = aboutMoney(budget);
  const revenueText = aboutMoney(revenue);
  // Zero and NaN are falsy and aboutMoney returns null for a negative amount, so past this line
  // both amounts are positive and the divisions are well defined.
  if (!budget || !revenue || !budgetText || !revenueText) return null;
  // A budget of 100 million and a revenue of 250 million give a ratio of 2.5, fractions of 0.4 and
  // 1, and "Earned 2.5x its budget". With a revenue of 40 million, the fractions are 1 and 0.4 and
  // the line says 40 %.
  const ratio = revenue / budget;
  const larger = Math.max(budget, revenue);
  return {
    budget: budgetText,
    revenue: revenueText,
    budgetFraction: budget / larger,
    revenueFraction: revenue / larger,
    line:
      ratio >= 1
        ? t('Earned {value}x its budget', { value: shortDecimal(ratio) })
        : t('Earned {round} % of its budget', { round: String(Math.round(ratio * 100)) }),
  };
}

function tile(
  key: AboutTile['key'],
  label: string,
  value: string | null | undefined,
  { detail = null, logo = null }: Partial<Pick<AboutTile, 'detail' | 'logo'>> = {},
): AboutTile[] {
  // An array of one or none lets callers spread the result, so a missing or empty value leaves no
  // gap in the list.
  return value ? [{ key, label, value, detail, logo }] : [];
}

function makerTile(key: 'network' | 'studio', label: string, names: string[], logos: DetailsExtra['studioLogos']) {
  // The first name wins even if it has no logo. The first logo's name stands in only when there
  // are no names.
  const value = names[0] ?? logos[0]?.name;
  // The logo must belong to the name shown: for the name "A" and a single logo of "B", the tile
  // has no logo rather than the wrong one.
  return tile(key, label, value, { logo: logos.find(({ name }) => name === value)?.logo ?? null });
}

export function aboutTiles(
  type: string,
  extra: DetailsExtra | null,
  today: string,
  runtimeText: string | null,
): AboutTile[] {
  if (!extra) return [];
  const first = aboutDate(extra.firstAired);
  if (type !== 'series') {
    return [
      ...tile('first', t('Released'), first),
      ...makerTile('studio', t('Studio'), extra.studios, extra.studioLogos),
    ];
  }
  const status = seriesStatus(extra, today);
  // A running series gets no "Last aired" tile. The tile is also missing if the date isn't a full
  // day: "2020" gives null here, and the status tile then keeps its "Ended in 2020".
  const last = extra.running ? null : aboutDate(extra.lastAired);
  return [
    // Leaves out "Ended in 2020" if the "Last aired" tile already shows the year.
    ...tile('status', t('Status'), status?.label, { detail: last ? null : (status?.detail ?? null) }),
    ...tile('first', t('First aired'), first),
    ...tile('last', t('Last aired'), last),
    ...tile('runtime', t('Runtime'), aboutRuntime(runtimeText), { detail: t('per episode') }),
    ...makerTile('network', t('Network'), extra.networks, extra.networkLogos),
  ];
}

/**
 * Joining an empty list gives an empty string, which is dropped here like null, so the callers
 * needn't check their lists first.
 */
const filled = (rows: [label: string, value: string | null | undefined][]) =>
  rows.filter((row): row is AboutRow => Boolean(row[1]));

function statusWord(status: string | undefined): string | undefined {
  // Built on each call so that the labels are translated when the rows are made, not once when the
  // module loads.
  const labels = new Map([
    ['Returning Series', t('Running')],
    ['Ended', t('Ended')],
    ['Canceled', t('Canceled')],
    ['In Production', t('In Production')],
  ]);
  // A status that isn't in the map is shown as it came.
  return status && (labels.get(status) ?? status);
}

/** Rows for a title without info from the backend. */
function aboutRows(awards: string | null, meta: MetaInfo | null): AboutRow[] {
  return filled([
    [t('Status'), statusWord(meta?.status)],
    [t('Year'), meta?.year?.toString()],
    [t('Country'), meta?.country],
    [t('Language'), meta?.language],
    [t('Runtime'), aboutRuntime(meta?.runtime)],
    [t('Genres'), meta?.genres?.join(', ')],
    [t('Awards'), awards?.trim()],
  ]);
}

/** Rows for the info that the tiles and bars don't show. */
export function aboutTextRows(
  type: string,
  extra: DetailsExtra | null,
  awards: string | null,
  meta: MetaInfo | null,
): AboutRow[] {
  if (!extra) return aboutRows(awards, meta);
  const isSeries = type === 'series';
  // If either amount is missing there are no bars, and the other one still gets its row: a budget
  // of 5 million without a revenue shows as "$5M".
  const hasBars = type === 'movie' && budgetBars(extra.budget, extra.revenue) !== null;
  return filled([
    [t('Created by'), isSeries ? extra.creators.join(', ') : null],
    [t('Studio'), isSeries ? extra.studios.join(', ') : null],
    [t('Country'), extra.countries.join(', ')],
    [t('Language'), extra.languages.join(', ')],
    [t('Awards'), awards?.trim()],
    [t('Budget'), hasBars ? null : aboutMoney(extra.budget)],
    [t('Box office'), hasBars ? null : aboutMoney(extra.revenue)],
  ]);
}
