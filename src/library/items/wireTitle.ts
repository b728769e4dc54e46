/** Trims a title to the length that the backend accepts. */
export function wireTitle(text: unknown, max = 500): string | undefined {
  const title = typeof text === 'string' ? text.trim() : '';
  return title ? title.slice(0, max) : undefined;
}
