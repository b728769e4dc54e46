/** About eleven random base-36 digits, rarely fewer. */
export function randomBase36(): string {
  return Math.random().toString(36).slice(2);
}

export function randomText(length: number): string {
  let text = '';
  while (text.length < length) text += randomBase36();
  return text.slice(0, length);
}
