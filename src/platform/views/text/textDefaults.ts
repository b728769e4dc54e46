import type { TextStyle } from 'react-native';
import { StyleSheet } from 'react-native-web';

/** The system's own before those that `emojiFonts.ts` brings, but for the flags that Windows lacks. */
const EMOJI = '"Apple Color Emoji", "Noto Color Emoji", "Kinzo Flags", "Segoe UI Emoji", "Kinzo Emoji"';

let font: TextStyle = {};

/**
 * The typeface of every text and field whose own style names no other. Where it lacks a letter, as of names in other
 * scripts, the device's own typeface steps in; without a name for that a browser takes one with serifs.
 */
export function setTextFont(fontFamily: string): void {
  font = StyleSheet.create({ font: { fontFamily: `${fontFamily}, system-ui, sans-serif, ${EMOJI}` } }).font;
}

export const textFont = (): TextStyle => font;
