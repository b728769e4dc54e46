// Generates two test languages from English. They reveal texts that aren't in a catalogue, texts that don't fit, and
// layouts that aren't mirrored for right-to-left languages.
const PSEUDO_PROTECTED_TERMS = ['Kinzo', 'Simkl', 'Dolby Vision', 'Jellyfin', 'Emby', 'IMDb', 'TMDB', 'P2P', 'Discord'];
const PROTECTED = new RegExp(`(${PSEUDO_PROTECTED_TERMS.join('|')})`);

const LETTERS = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ';
const ACCENTED_LETTERS = 'áƀçðéƒĝĥîĵķļɱñöþǫŕšţûṽŵẋýžÁƁÇÐÉƑĜĤÎĴĶĻṀÑÖÞǪŔŠŢÛṼŴẊÝŽ';
const EXPANSION_WORDS = ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten'];

/** An escape, a quoted brace, a tag or a simple argument. */
const SIMPLE_SYNTAX = /^(''|'[{}][^']*'|<\/?\w+>|\{\s*\w+\s*\})/;
/** The beginning of a plural or select, up to the first branch's opening brace. */
const CHOICE_START = /^\{\s*\w+\s*,\s*(plural|select)\s*,\s*\w+\s*\{/;
const NEXT_BRANCH = /^\}\s*\w+\s*\{/;
const CHOICE_END = /^\}\s*\}/;

/** Applies `change` to the literal texts of a message, and keeps its syntax. */
function mapLiterals(message, change) {
  const choices = [];
  let result = '';
  let literal = '';
  for (let rest = message; rest !== ''; ) {
    const [start, kind] = CHOICE_START.exec(rest) ?? [];
    const end = choices.length > 0 ? CHOICE_END.exec(rest)?.[0] : undefined;
    const pound = choices.at(-1) === 'plural' && rest[0] === '#' ? '#' : undefined;
    const syntax = start ?? end ?? pound ?? (SIMPLE_SYNTAX.exec(rest) ?? NEXT_BRANCH.exec(rest))?.[0];
    if (start) choices.push(kind);
    if (end) choices.pop();
    if (syntax) result += change(literal) + syntax;
    literal = syntax ? '' : literal + rest[0];
    rest = rest.slice(syntax?.length ?? 1);
  }
  return result + change(literal);
}

const outsideTerms = (literal, change) =>
  literal
    .split(PROTECTED)
    .map((piece, index) => (index % 2 === 0 ? change(piece) : piece))
    .join('');

/** Adds brackets and accents to a message, and makes it 40 % longer. */
export function accentMessage(message) {
  let letters = 0;
  const accented = mapLiterals(message, (literal) => {
    letters += literal.match(/[A-Za-z]/g)?.length ?? 0;
    return outsideTerms(literal, (piece) =>
      piece.replace(/[A-Za-z]/g, (letter) => ACCENTED_LETTERS[LETTERS.indexOf(letter)]),
    );
  });
  let expansion = '';
  for (let index = 0; expansion.length * 5 < letters * 2; index++) {
    expansion += ` ${EXPANSION_WORDS[index % EXPANSION_WORDS.length]}`;
  }
  return `[${accented}${expansion}]`;
}

/** Puts a right-to-left override around each word. */
export function bidiMessage(message) {
  return mapLiterals(message, (literal) =>
    outsideTerms(literal, (piece) => piece.replace(/[^ \n]+/g, '\u202e$&\u202c')),
  );
}
