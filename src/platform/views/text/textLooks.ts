import type { TextStyle } from 'react-native';

const SANS = 'system-ui, sans-serif';

/** A browser knows no condensed generic family, and falls back to serifs for any name that it lacks. */
const FAMILIES: ReadonlyMap<string, string> = new Map([
  ['sans-serif', SANS],
  ['serif', 'serif'],
  ['monospace', 'monospace'],
  ['cursive', 'cursive'],
  [
    'sans-serif-condensed',
    `sans-serif-condensed, "Roboto Condensed", "Arial Narrow", "Avenir Next Condensed", "Liberation Sans Narrow", "DejaVu Sans Condensed", ${SANS}`,
  ],
]);

/** One of the device's own typefaces in the place of the app's, by its generic name or its family. */
export const deviceFont = (family: string): TextStyle => ({ fontFamily: FAMILIES.get(family) ?? `${family}, ${SANS}` });

export function textShadow({ x, y, blur, color }: { x: number; y: number; blur: number; color: string }): TextStyle {
  return { textShadow: `${x}px ${y}px ${blur}px ${color}` } as TextStyle;
}
