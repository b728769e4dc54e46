import type { TextStyle } from 'react-native';
import { StyleSheet } from 'react-native-web';

/** The system's own before those that `emojiFonts.ts` brings, but for the flags that Windows lacks. */
const EMOJI = '"Apple Color Emoji", "Noto Color Emoji", "Kinzo Flags", "Segoe UI Emoji", "Kinzo Emoji"';

/** A name from outside may be one long word, which breaks rather than run out of its place. */
const BREAKING = { wordWrap: 'anywhere' } as TextStyle;

/**
 * A device's typeface may draw some emoji as thin outlines, as DejaVu Sans does. Chromium then looks further for a
 * coloured one, and leaves symbols such as ✔ and ♥ to the text's own typeface. Other browsers do so unasked.
 */
const COLOURED_EMOJI = { fontVariantEmoji: 'unicode' } as TextStyle;

let defaults: TextStyle = {};

/**
 * The typeface of every text and field whose own style names no other. Where it lacks a letter, as of names in other
 * scripts, the device's own typeface steps in; without a name for that a browser takes one with serifs.
 */
export function setTextFont(fontFamily: string): void {
  const families = `${fontFamily}, system-ui, sans-serif, ${EMOJI}`;
  // As on a phone, an Arabic title begins below the other lines of its row, and not at the row's far end.
  const text: TextStyle = { ...BREAKING, ...COLOURED_EMOJI, fontFamily: families, textAlign: 'left' };
  defaults = StyleSheet.create({ text }).text;
}

/** What every text and field has whose own style says nothing else. */
export const textDefaults = (): TextStyle => defaults;
