import { format } from 'node:util';

const escaped = (character: string) => `\\u{${character.codePointAt(0)?.toString(16)}}`;

/**
 * Escapes control and invisible characters in everything that the backend prints, since some of it is text from
 * strangers. Such characters can clear the terminal or hide the codes in it.
 */
export function escapeConsole(): void {
  for (const method of ['log', 'warn', 'error'] as const) {
    const print = console[method];
    console[method] = (...values) => print(format(...values).replace(/(?!\n)[\p{Cc}\p{Cf}]/gu, escaped));
  }
}
