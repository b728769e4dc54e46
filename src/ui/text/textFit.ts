import { isValidElement, type ReactNode } from 'react';

type TextFitProblem = 'midword' | 'truncated';

/**
 * Letters, and digits with them, of the scripts that set spaces between words: Latin, Greek, Cyrillic, Arabic.
 * Others break between any two characters, so their breaks are never a fault.
 */
const LETTER = /[A-Za-z0-9\u00C0-\u024F\u0370-\u03FF\u0400-\u04FF\u0600-\u06FF]/;

/** What a text view shows, without its styles. */
export function plainText(children: ReactNode): string {
  if (typeof children === 'string' || typeof children === 'number') return String(children);
  if (Array.isArray(children)) return children.map(plainText).join('');
  if (isValidElement<{ children?: ReactNode }>(children)) return plainText(children.props.children);
  return '';
}

/** A line that ends in whitespace, a hyphen, a dash or a slash ends in none of these letters. */
function breaksWord(line: string, next: string): boolean {
  return LETTER.test(line.slice(-1)) && LETTER.test(next.slice(0, 1));
}

const withoutSpaces = (text: string) => text.replace(/\s/g, '');

/** What went wrong when a text was laid out in these lines: a word broken between two, or text cut off at the limit. */
export function textFitProblems(
  text: string,
  lines: readonly { text?: string }[],
  maxLines?: number,
): TextFitProblem[] {
  const problems: TextFitProblem[] = [];
  const texts = lines.map((line) => line.text ?? '');
  if (texts.some((line, index) => breaksWord(line, texts[index + 1] ?? ''))) problems.push('midword');
  if (maxLines && maxLines > 0 && texts.length >= maxLines) {
    const shown = withoutSpaces(texts.slice(0, maxLines).join(''));
    if (shown.length < withoutSpaces(text).length) problems.push('truncated');
  }
  return problems;
}
