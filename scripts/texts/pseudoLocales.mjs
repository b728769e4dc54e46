// Two test languages, made from English whenever the page is built. They show texts that come from no catalogue,
// texts that do not fit, and layouts that do not turn.
const PSEUDO_PROTECTED_TERMS = ['Kinzo', 'Simkl', 'Dolby Vision', 'Jellyfin', 'Emby', 'IMDb', 'TMDB', 'P2P', 'Discord'];
const PROTECTED = new RegExp(`(${PSEUDO_PROTECTED_TERMS.join('|')})`);

const LETTERS = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ';
const ACCENTED_LETTERS = 'áƀçðéƒĝĥîĵķļɱñöþǫŕšţûṽŵẋýžÁƁÇÐÉƑĜĤÎĴĶĻṀÑÖÞǪŔŠŢÛṼŴẊÝŽ';
const EXPANSION_WORDS = ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten'];

/** An escape, a quoted brace, a tag or a simple argument. */
const SIMPLE_SYNTAX = /^(''|'[{}][^']*'|<\/?\w+>|\{\s*\w+\s*\})/;
/** Up to and with the brace that opens the first branch. */
const CHOICE_START = /^\{\s*\w+\s*,\s*(plural|select)\s*,\s*\w+\s*\{/;
const NEXT_BRANCH = /^\}\s*\w+\s*\{/;
const CHOICE_END = /^\}\s*\}/;

/** Changes each stretch of a message's literal text, and copies its syntax. */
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

/** In brackets, with accents, and longer by 40 % of its letters. */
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

/** Each word under a right-to-left override. */
export function overrideMessage(message) {
  return mapLiterals(message, (literal) =>
    outsideTerms(literal, (piece) => piece.replace(/[^ \n]+/g, '\u202e$&\u202c')),
  );
}
