import { compileSafePattern, type PatternTest } from '#/core/values/compileSafePattern';
import { isRecord, omitNullish } from '#/core/values/records';

type BadgeTagStyle = 'filled' | 'outlined' | 'filled_bordered';

/** A badge, shown for sources whose text matches the pattern. */
export interface BadgeRule {
  id: string;
  name: string;
  pattern: string;
  enabled: boolean;
  groupId?: string;
  tagColor?: string;
  textColor?: string;
  borderColor?: string;
  tagStyle: BadgeTagStyle;
  imageURL?: string;
}

/** Synced with the profile's settings, so other devices read this format. */
export interface BadgeRuleset {
  version: number;
  rules: BadgeRule[];
  /** URL of the import. */
  source?: string;
  /** False keeps the rules but shows the built-in badges. */
  enabled: boolean;
}

const MAX_CUSTOM_BADGES = 6;
const MAX_PATTERN_LENGTH = 200;
const MAX_TEXT_LENGTH = 1000;
const RULE_LIST_NAMES = ['rules', 'badges', 'filters', 'items', 'entries'];

const BADGE_PREVIEW_SAMPLES = [
  { label: '4K HDR DV', text: 'Sample.Title.2024.2160p.UHD.BluRay.REMUX.HDR.DV.HEVC.TrueHD.Atmos.7.1' },
  { label: '1080p', text: 'Sample.Title.2024.1080p.WEB-DL.DDP5.1.H.264' },
  { label: '720p', text: 'Sample.Title.2024.720p.WEBRip.AAC.2.0.x264' },
] as const;

const text = (value: unknown): string | undefined =>
  typeof value === 'string' ? value.trim() || undefined : undefined;

/** Converts #AARRGGBB, which rulesets use, to #RRGGBBAA. */
export function normalizeBadgeColor(value: unknown): string | undefined {
  const color = text(value);
  const parts = color && /^#([0-9a-f]{2})([0-9a-f]{6})$/i.exec(color);
  return parts ? `#${parts[2]}${parts[1]}`.toLowerCase() : color;
}

const TAG_STYLES: Readonly<Record<string, BadgeTagStyle>> = {
  outlined: 'outlined',
  outline: 'outlined',
  bordered: 'outlined',
  border: 'outlined',
  'filled and bordered': 'filled_bordered',
  filled_bordered: 'filled_bordered',
  'filled bordered': 'filled_bordered',
  filledbordered: 'filled_bordered',
};

function normalizeTagStyle(value: unknown): BadgeTagStyle {
  const name = text(value)?.toLowerCase() ?? '';
  return Object.hasOwn(TAG_STYLES, name) ? (TAG_STYLES[name] ?? 'filled') : 'filled';
}

function readRule(value: unknown, position: number): BadgeRule | undefined {
  if (!isRecord(value)) return undefined;
  const pattern = text(value.pattern);
  if (!pattern) return undefined;
  const id = text(value.id) ?? `rule-${position}`;
  const optional = {
    groupId: text(value.groupId),
    tagColor: normalizeBadgeColor(value.tagColor),
    textColor: normalizeBadgeColor(value.textColor),
    borderColor: normalizeBadgeColor(value.borderColor),
    imageURL: text(value.imageURL) ?? text(value.imageUrl),
  };
  return {
    id,
    name: text(value.name) ?? id,
    pattern,
    enabled: ('isEnabled' in value ? value.isEnabled : value.enabled) !== false,
    tagStyle: normalizeTagStyle(value.tagStyle),
    ...omitNullish(optional),
  };
}

function findRuleList(json: Record<string, unknown>): unknown[] {
  const named = RULE_LIST_NAMES.map((name) => json[name]).find(Array.isArray);
  if (named && named.length > 0) return named;
  const looksLikeRules = (list: unknown): list is unknown[] =>
    Array.isArray(list) && isRecord(list[0]) && typeof list[0].pattern === 'string';
  return Object.values(json).find(looksLikeRules) ?? [];
}

export function parseBadgeRuleset(json: unknown): BadgeRuleset {
  const isList = Array.isArray(json);
  if (!isList && !isRecord(json)) throw new Error('Ruleset must be a JSON array or object');
  const rules = (isList ? json : findRuleList(json)).map(readRule).filter((rule) => rule !== undefined);
  if (rules.length === 0) throw new Error('No valid badge rules found in the ruleset');
  const source = isList ? undefined : text(json.source);
  const version = !isList && typeof json.version === 'number' && Number.isFinite(json.version) ? json.version : 1;
  return { version, rules, ...(source && { source }), enabled: true };
}

/** Matching ignores case. Of leading flags such as "(?is)", only "s" and "m" have an effect. */
export function compileBadgePattern(pattern: string): PatternTest | null {
  const [group = '', letters = ''] = /^\(\?([a-z]+)\)/i.exec(pattern) ?? [];
  const body = pattern.slice(group.length);
  if (!body) return null;
  const flags = ['s', 'm'].filter((flag) => letters.includes(flag));
  return compileSafePattern(body, ['i', ...flags].join(''));
}

const compiled = new WeakMap<BadgeRule, PatternTest | null>();

/** Also validates the rule, since rulesets from synced settings arrive unvalidated. */
function testOf(rule: BadgeRule): PatternTest | null | undefined {
  if (rule?.enabled !== true || typeof rule.pattern !== 'string' || typeof rule.name !== 'string') return null;
  if (!compiled.has(rule))
    compiled.set(rule, rule.pattern.length > MAX_PATTERN_LENGTH ? null : compileBadgePattern(rule.pattern));
  return compiled.get(rule);
}

const SIZES = /\b\d+(?:[.,]\d+)?\s*[TGMK]B\b/gi;

function matchBadges(sourceText: string, ruleset: BadgeRuleset | null | undefined): BadgeRule[] {
  // Removes file sizes, which could match a badge's pattern.
  const searched = sourceText.slice(0, MAX_TEXT_LENGTH).replace(SIZES, ' ');
  if (!searched || !Array.isArray(ruleset?.rules)) return [];
  return ruleset.rules.filter((rule) => testOf(rule)?.(searched));
}

const isActive = (ruleset: BadgeRuleset | null | undefined): ruleset is BadgeRuleset =>
  !!ruleset && ruleset.enabled !== false && Array.isArray(ruleset.rules) && ruleset.rules.length > 0;

/** Returns the badges that replace the built-in ones, or null to keep those. */
export function customBadgesFor(sourceText: string, ruleset: BadgeRuleset | null | undefined): BadgeRule[] | null {
  if (!isActive(ruleset)) return null;
  const matches = matchBadges(sourceText, ruleset).slice(0, MAX_CUSTOM_BADGES);
  return matches.length > 0 ? matches : null;
}

export function badgePreviewRows(ruleset: BadgeRuleset | null | undefined): { label: string; badges: BadgeRule[] }[] {
  if (!isActive(ruleset)) return [];
  return BADGE_PREVIEW_SAMPLES.map((sample) => ({
    label: sample.label,
    badges: customBadgesFor(sample.text, ruleset) ?? [],
  }));
}
