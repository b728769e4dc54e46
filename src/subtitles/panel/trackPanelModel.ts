import { type Message, message, t } from '#/i18n/messages';
import type { SubtitleKind } from '../choice/embeddedTrackKind';
import { getLanguageName, subtitleLanguageMatches, subtitleLanguagePreferenceRank } from '../languages/languageLookup';
import {
  collapseWhitespace,
  isNoLanguage,
  type LanguageInfo,
  languageFromTitle,
  titleWithoutLanguage,
  trackLanguage,
} from './trackLanguage';

export const ALL_CHIP = 'all';
export const OFF_KEY = 'off';
const AUDIO_LANGUAGE_CHIPS_ABOVE = 6;

export interface SubtitlePanelEntry extends LanguageInfo {
  /** "embedded:", "server-sub:" or "online:" with the track's id. */
  key: string;
  source: 'embedded' | 'online';
  addonName?: string | null;
  /** "pgs" for image subtitles. */
  format?: string | null;
  forced: boolean;
  hearingImpaired: boolean;
  default: boolean;
  tag?: string | null;
  /** Index among the entries with the same `source`. */
  order: number;
}

export interface AudioPanelEntry extends LanguageInfo {
  key: string;
  id: string;
  order: number;
}

export interface PanelChip {
  id: string;
  label: string;
  count?: number;
}

export interface SubtitleBadge {
  kind: 'source' | 'format' | 'forced' | 'sdh' | 'default' | 'tag';
  text: string;
}

interface SubtitlePanelView {
  sourceChips: PanelChip[];
  source: string;
  languageChips: PanelChip[];
  language: string;
  rows: SubtitlePanelEntry[];
}

type Languages = readonly string[];
type Key = string | null | undefined;

const isImage = ({ format }: SubtitlePanelEntry) => /pgs|vobsub|dvd_?sub|dvb_?sub|xsub/i.test(format ?? '');

/** Sorts in ascending order, by the first number that differs. */
function sortedBy<Item>(items: readonly Item[], numbersOf: (item: Item) => number[]): Item[] {
  return items
    .map((item) => ({ item, numbers: numbersOf(item) }))
    .sort((a, b) => a.numbers.map((number, index) => number - b.numbers[index]!).find(Boolean) ?? 0)
    .map(({ item }) => item);
}

function rowText(name: string, code: string | undefined, title: Key): string {
  const rest = titleWithoutLanguage(collapseWhitespace(title), code);
  return rest && rest.toLowerCase() !== name.toLowerCase() ? `${name} · ${rest}` : name;
}

export function subtitleLine1(entry: SubtitlePanelEntry): string {
  const { name, code } = trackLanguage(entry);
  return rowText(name, code, entry.title);
}

function audioLanguage({ languageCode, title }: AudioPanelEntry): string | undefined {
  const code = languageCode?.trim() ?? '';
  return isNoLanguage(code) ? languageFromTitle(title)?.code : code;
}

export function audioLine1(entry: AudioPanelEntry): string {
  const language = audioLanguage(entry);
  if (language) return rowText(getLanguageName(language), language, entry.title);
  return collapseWhitespace(entry.title) || t('Track {n}', { n: String(entry.order + 1) });
}

export function subtitleBadges(entry: SubtitlePanelEntry): SubtitleBadge[] {
  const badges: SubtitleBadge[] = [
    {
      kind: 'source',
      text: entry.source === 'embedded' ? t('Embedded') : collapseWhitespace(entry.addonName) || t('Online'),
    },
    { kind: 'format', text: isImage(entry) ? t('Image') : '' },
    { kind: 'forced', text: entry.forced ? t('Forced') : '' },
    { kind: 'sdh', text: entry.hearingImpaired ? t('SDH') : '' },
    { kind: 'default', text: entry.default ? t('Default') : '' },
    { kind: 'tag', text: collapseWhitespace(entry.tag) },
  ];
  return badges.filter(({ text }) => text);
}

const sortSubtitleEntries = (entries: readonly SubtitlePanelEntry[], preferred: Languages, pinnedKey?: Key) =>
  sortedBy(entries, (entry) => [
    Number(entry.key !== pinnedKey),
    subtitleLanguagePreferenceRank(trackLanguage(entry).key, preferred),
    Number(entry.source !== 'embedded'),
    entry.default ? 0 : entry.forced ? 1 : 2,
    Number(isImage(entry)),
    entry.order,
  ]);

export const sortAudioEntries = <Entry extends AudioPanelEntry>(entries: readonly Entry[], preferred: Languages) =>
  sortedBy(entries, (entry) => [subtitleLanguagePreferenceRank(audioLanguage(entry), preferred), entry.order]);

/** Empty for a single language. Preferred languages come first, then those with more tracks. Unknown ones are last. */
export function languageChips(entries: readonly LanguageInfo[], preferred: Languages): PanelChip[] {
  const groups = new Map<string, Required<PanelChip>>();
  for (const { key, name } of entries.map(trackLanguage)) {
    const chip = groups.get(key) ?? { id: key, label: name, count: 0 };
    groups.set(key, { ...chip, count: chip.count + 1 });
  }
  if (groups.size < 2) return [];
  const byLabel = [...groups.values()].sort((a, b) => Number(a.label > b.label) - Number(a.label < b.label));
  return [
    { id: ALL_CHIP, label: t('All languages'), count: entries.length },
    ...sortedBy(byLabel, ({ id, count }) => [
      Number(id === 'und'),
      subtitleLanguagePreferenceRank(id, preferred),
      -count,
    ]),
  ];
}

export function defaultLanguageChip(entries: readonly SubtitlePanelEntry[], preferred: Languages, selectedKey: Key) {
  const [, ...chips] = languageChips(entries, preferred);
  const selected = entries.find(({ key }) => key === selectedKey);
  if (selected && chips.length > 0) return trackLanguage(selected).key;
  const wanted = preferred.flatMap((language) => chips.filter(({ id }) => subtitleLanguageMatches(id, language)));
  return wanted[0]?.id ?? ALL_CHIP;
}

export const resolveChip = (chips: readonly PanelChip[], id: Key): string =>
  chips.find((chip) => chip.id === id)?.id ?? ALL_CHIP;

export const filterByLanguage = <Entry extends LanguageInfo>(entries: readonly Entry[], chipId: string): Entry[] =>
  entries.filter((entry) => chipId === ALL_CHIP || trackLanguage(entry).key === chipId);

/** `pinnedKey` is the subtitle in use when the panel opened. It stays on top while the user tries others. */
export function subtitlePanelView(request: {
  entries: readonly SubtitlePanelEntry[];
  preferred: Languages;
  pinnedKey: Key;
  source: Key;
  language: Key;
}): SubtitlePanelView {
  const { entries, preferred } = request;
  const from = (source: string) => entries.filter((entry) => source === ALL_CHIP || entry.source === source);
  const sources = [
    { id: 'embedded', label: t('Embedded'), count: from('embedded').length },
    { id: 'online', label: t('Addons'), count: from('online').length },
  ];
  const sourceChips = sources.every(({ count }) => count) ? [{ id: ALL_CHIP, label: t('All') }, ...sources] : [];
  const source = resolveChip(sourceChips, request.source);
  const chips = languageChips(from(source), preferred);
  const language = resolveChip(chips, request.language);
  const rows = sortSubtitleEntries(filterByLanguage(from(source), language), preferred, request.pinnedKey);
  return { sourceChips, source, languageChips: chips, language, rows };
}

/** Prefers the wanted subtitle if it is still listed, then the best language, then subtitles with all dialogue. */
export const subtitleToTurnOn = (entries: readonly SubtitlePanelEntry[], preferred: Languages, wantedKey: Key) =>
  sortedBy(sortSubtitleEntries(entries, preferred), (entry) => [
    Number(entry.key !== wantedKey),
    subtitleLanguagePreferenceRank(trackLanguage(entry).key, preferred),
    Number(entry.forced || Boolean(entry.tag)),
  ])[0];

export const showTimingAdjustedRow = (rowKey: string, selectedKey: Key, isSyncActive: boolean): boolean =>
  isSyncActive && rowKey === selectedKey && rowKey.startsWith('online:');

export const audioLanguageChipsShown = (trackCount: number): boolean => trackCount > AUDIO_LANGUAGE_CHIPS_ABOVE;

/** Forced subtitles have a label of their own. */
const HINTS: Partial<Record<SubtitleKind, Message>> = {
  signs: message('Signs'),
  commentary: message('Commentary'),
  sparse: message('Few lines'),
  empty: message('No lines'),
};

export function subtitleKindHint(kind: SubtitleKind): string | undefined {
  const hint = HINTS[kind];
  return hint && t(hint);
}
