/**
 * Yields each span from an opening mark to the next closing one. A regular expression would search to the end of the
 * text from every unclosed mark, which takes minutes for a file full of them.
 */
function* spans(text: string, open: string, close: string): Generator<[from: number, to: number]> {
  for (let from = text.indexOf(open); from !== -1; ) {
    const to = text.indexOf(close, from) + 1;
    if (to === 0) return;
    yield [from, to];
    from = text.indexOf(open, to);
  }
}

export function* blocksOf(text: string, open: string, close: string): Generator<string> {
  for (const [from, to] of spans(text, open, close)) yield text.slice(from, to);
}

/** Removes each block from `open` to `close`, unless it is shorter than `shortest`. */
export function withoutBlocks(text: string, open: string, close: string, shortest = 0): string {
  let kept = '';
  let at = 0;
  for (const [from, to] of spans(text, open, close)) {
    if (to - from < shortest) continue;
    kept += text.slice(at, from);
    at = to;
  }
  return kept + text.slice(at);
}

/** Like `split`, but lazy, since splitting a large file at once would block rendering. `separator` must be global. */
export function* splitLazily(text: string, separator: RegExp): Generator<string> {
  let at = 0;
  for (const { 0: found, index } of text.matchAll(separator)) {
    yield text.slice(at, index);
    at = index + found.length;
  }
  yield text.slice(at);
}

/** Decodes the line breaks and spaces of ASS. SRT files that were converted from it may still contain them. */
export const decodeAssEscapes = (text: string): string => text.replace(/\\[Nn]/g, '\n').replaceAll('\\h', '\u00A0');

export const trimLines = (text: string): string =>
  text
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .trim();
