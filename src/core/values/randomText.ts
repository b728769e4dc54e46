/** About eleven random base-36 digits, rarely fewer. */
export function randomDigits(): string {
  return Math.random().toString(36).slice(2);
}

export function randomText(length: number): string {
  let text = '';
  while (text.length < length) text += randomDigits();
  return text.slice(0, length);
}
