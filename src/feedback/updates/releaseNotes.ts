/*
 * Turns the text of release notes into labelled sections for display. A single pass over the lines
 * collects entries, where a heading sets the kind for the bullets below it and a bullet's own tag
 * overrides it. The entries are then grouped in the order of `KINDS`, and empty sections are left
 * out. Labels are translated on each call, so they follow the current language.
 */
import { t } from '#/i18n/messages';

/** In display order. */
const KINDS = [
  { kind: 'highlight', label: () => t('Highlights'), headings: ['highlights', 'highlight'] },
  { kind: 'new', label: () => t('New'), headings: ['new', 'added', 'feature', 'features'] },
  { kind: 'improved', label: () => t('Improved'), headings: ['improved', 'improvements', 'changed', 'enhancements'] },
  { kind: 'fix', label: () => t('Fixed'), headings: ['fixed', 'fix', 'fixes', 'bug fixes'] },
  { kind: 'removed', label: () => t('Removed'), headings: ['removed', 'removals'] },
  { kind: 'info', label: () => t('Other Changes'), headings: [] },
] as const;

type ReleaseKind = (typeof KINDS)[number]['kind'];

export const RELEASE_KIND_COLOR: Record<ReleaseKind, string> = {
  highlight: '#00e5ff',
  new: '#4ade80',
  improved: '#a78bfa',
  fix: '#fbbf24',
  removed: '#f87171',
  info: '#94a3b8',
};

interface ReleaseSection {
  kind: ReleaseKind;
  label: string;
  bullets: string[];
}

interface Entry {
  kind: ReleaseKind;
  text: string;
}

function splitTag(text: string): { tag?: string; rest: string } {
  // "[ui] Kept" gives the tag "ui" and the rest "Kept". A text with nothing after its tag, such as
  // "[new]", stays whole.
  const [, tag, rest] = /^\[([^\]]+)\]\s*(.+)$/.exec(text) ?? [];
  return tag && rest ? { tag: tag.trim().toLowerCase(), rest: rest.trim() } : { rest: text };
}

/**
 * Parses an entry such as "[new][player] Faster start". The first tag may be the kind. The second is a category, which
 * is not shown.
 */
function readEntry(text: string, section: ReleaseKind): Entry {
  const { tag, rest } = splitTag(text);
  // Tags are compared with the kinds, not with the headings, so "[fix]" sets the kind but
  // "[fixed]" doesn't. An unknown first tag is dropped from the text, and the entry keeps its
  // section's kind.
  return { kind: KINDS.find(({ kind }) => kind === tag)?.kind ?? section, text: splitTag(rest).rest };
}

function parseReleaseNotes(notes: string): Entry[] {
  const entries: Entry[] = [];
  let section: ReleaseKind = 'info';
  let current: Entry | undefined;
  for (const line of notes.split('\n').map((raw) => raw.trimEnd())) {
    // Skipping a blank line leaves `current` alone, so an indented line after it still joins the
    // bullet above.
    if (!line || /^\s*co-authored-by:/i.test(line)) continue;
    const heading = /^#{1,3}\s+(.+)$/.exec(line)?.[1]?.toLowerCase();
    const bullet = /^\s*[-*]\s+(.+)$/.exec(line)?.[1];
    if (heading) {
      section = KINDS.find(({ headings }) => headings.some((one) => one === heading))?.kind ?? 'info';
      // Ends the previous bullet. Otherwise an indented line below the heading would be added to
      // an entry of the section before.
      current = undefined;
    } else if (bullet) {
      current = readEntry(bullet, section);
      // The list holds the same object as `current`, so continuation lines added later also show
      // up here.
      entries.push(current);
    } else if (current && /^\s/.test(line)) current.text += `\n${line.trim()}`;
  }
  return entries;
}

export function getReleaseSections(notes: string): ReleaseSection[] {
  const entries = parseReleaseNotes(notes);
  return KINDS.map(({ kind, label }) => ({
    kind,
    label: label(),
    bullets: entries.filter((entry) => entry.kind === kind).map(({ text }) => text),
  })).filter(({ bullets }) => bullets.length > 0);
}
