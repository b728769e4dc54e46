import type { TextLayoutEvent } from 'react-native';
import { getLocale } from '#/i18n/localeState';
import { textFitProblems } from './textFit';

/** Labels that shrink into their place show a problem for a moment. */
const LASTS_MS = 1200;
const waiting = new Map<string, ReturnType<typeof setTimeout>>();
const told = new Set<string>();
let isAlive = false;

function tell(line: string) {
  told.add(line);
  console.log(`KZTextFit ${line}`);
}

/** For developers, as a text view's `onTextLayout`: names each text that breaks a word or is cut off, once. */
export function textFitHandler(text: string, maxLines?: number) {
  return (event: TextLayoutEvent): void => {
    if (!isAlive) console.log('KZTextFit alive');
    isAlive = true;
    const problems = textFitProblems(text, event.nativeEvent.lines, maxLines);
    for (const problem of ['midword', 'truncated'] as const) {
      const line = [problem, getLocale(), text.replace(/\s+/g, ' ').slice(0, 80)].join('|');
      const isWaiting = waiting.has(line);
      if (problems.includes(problem) && !isWaiting && !told.has(line)) {
        waiting.set(line, setTimeout(tell, LASTS_MS, line));
      } else if (!problems.includes(problem) && isWaiting) {
        clearTimeout(waiting.get(line));
        waiting.delete(line);
      }
    }
  };
}
