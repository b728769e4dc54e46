import type { TextStyle } from 'react-native';

const SANS = 'system-ui, sans-serif';

/**
 * CSS fonts by generic family name. Browsers have no condensed family, so condensed fonts are listed. `SANS` comes
 * last, since browsers would otherwise fall back to a serif font.
 */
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

/** Style with one of the device's fonts, by its generic or family name. */
export const deviceFont = (family: string): TextStyle => ({ fontFamily: FAMILIES.get(family) ?? `${family}, ${SANS}` });

export function textShadow({ x, y, blur, color }: { x: number; y: number; blur: number; color: string }): TextStyle {
  return { textShadow: `${x}px ${y}px ${blur}px ${color}` } as TextStyle;
}
