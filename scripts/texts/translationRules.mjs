// Checks that translations keep the placeholders, tags and names of the English texts.
import { withoutContext } from './catalogs.mjs';
import { shapeOf } from './messageShape.mjs';

/** For languages whose plural forms aren't "one" and "other". */
const PLURAL_BRANCHES = {
  ar: ['zero', 'one', 'two', 'few', 'many', 'other'],
  hr: ['one', 'few', 'other'],
  id: ['other'],
  ro: ['one', 'few', 'other'],
};

const NAMES =
  'Kinzo|Nimbo|Simkl|Pindle|Jellyfin|Emby|TMDB|IMDb|Discord|P2P|JSON|HDR10|HDR|ExoPlayer|MPV|MyAnimeList|CSV';
const FIELDS = 'DELETE|mediaType|mediaImdbId|mediaTitle|profileId|findableByName|shareKidsActivity|sha256';
/**
 * Case counts, so "delete" isn't a kept term. The g flag makes match() return the found terms,
 * repeats included, instead of groups.
 */
const KEPT_TERM = new RegExp(`\\b(Dolby Vision|${NAMES}|${FIELDS})\\b`, 'g');

/**
 * Sorts a copy, so that order doesn't matter in a comparison while repeats in an array do: two
 * equal tags differ from one.
 */
const listed = (items) => [...items].sort().join(' ');
const lineFeeds = (text) => text.split('\n').length - 1;
/**
 * For {on, select, true {on} other {off}} this gives "on(other true)", so a renamed or lost branch
 * shows up as a difference.
 */
const selectKeys = ({ selects }) => listed([...selects].map(([name, keys]) => `${name}(${listed(keys)})`));
/**
 * Takes out doubled apostrophes and quoted braces, so an apostrophe that remains is a single one.
 */
const withoutQuoting = (text) => text.replace(/''|'[{}]'/g, '');

function pluralFaults(code, own, english) {
  const wanted = listed(PLURAL_BRANCHES[code] ?? ['one', 'other']);
  // An argument that stays but loses its plural passes the comparison of arguments, so it is
  // caught here.
  const faults = english.plurals
    .filter(({ name }) => !own.plurals.some((plural) => plural.name === name))
    .map(({ name }) => `${name} is no plural`);
  for (const { name, keys } of own.plurals) {
    // If English has just an "other" branch, the translation may too, even in a language such as
    // hr that otherwise needs few, one and other.
    const isAsEnglish = english.plurals.some((plural) => plural.name === name && listed(plural.keys) === 'other');
    if (listed(keys) !== wanted && !(isAsEnglish && listed(keys) === 'other')) faults.push(`${name} needs ${wanted}`);
  }
  return faults;
}

export function rowFaults(code, text, englishText) {
  if (text === '' || text !== text.trim()) return ['it is empty, or has white space at an end'];
  let own;
  try {
    own = shapeOf(text);
  } catch (error) {
    return [`it does not parse: ${error.message}`];
  }
  // Outside the try, so a syntax error in the English text is thrown and not reported as the
  // translation's fault.
  const english = shapeOf(englishText);
  const differs = (what, one, other) => (one === other ? [] : [`its ${what} are [${one}], not [${other}]`]);
  // Ignores hyphens, which a translation may add to a name of two words: "Dolby-Vision-Modus".
  const lost = (englishText.match(KEPT_TERM) ?? []).filter((term) => !text.replaceAll('-', ' ').includes(term));
  return [
    ...differs('arguments', listed(own.values), listed(english.values)),
    ...differs('tags', listed(own.tags), listed(english.tags)),
    ...differs('selects', selectKeys(own), selectKeys(english)),
    ...differs('line feeds', lineFeeds(text), lineFeeds(englishText)),
    ...pluralFaults(code, own, english),
    ...lost.map((term) => `it lacks "${term}"`),
    ...(own.hasOtherForms ? ['it has a typed argument, an offset, an ordinal, or a choice inside a branch'] : []),
    ...(withoutQuoting(text).includes("'") ? ['it has a single straight apostrophe'] : []),
  ];
}

/** Missing texts aren't faults, since the app shows the English ones instead. */
export function checkTranslation(code, texts, english) {
  // The rules get the English text without its context, but the report quotes it whole, as in
  // "Ask|to join".
  const faults = Object.entries(texts).flatMap(([id, text]) =>
    rowFaults(code, text, withoutContext(english[id])).map((fault) => `${code} "${english[id]}": ${fault}`),
  );
  return { faults, missing: Object.keys(english).filter((id) => !(id in texts)) };
}
