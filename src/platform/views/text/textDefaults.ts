import type { TextStyle } from 'react-native';
import { StyleSheet } from 'react-native-web';

/**
 * System fonts come before those of `emojiFonts.ts`, except for the flags, which "Segoe UI Emoji" lacks. Firefox
 * comes with "Twemoji Mozilla", and would freeze for seconds when it first draws a character of `emojiFonts.ts`.
 */
const EMOJI =
  '"Apple Color Emoji", "Noto Color Emoji", "Twemoji Mozilla", "Kinzo Flags", "Segoe UI Emoji", "Kinzo Emoji"';

/** Breaks long words, such as file names, that would otherwise overflow. */
const BREAKING = { wordWrap: 'anywhere' } as TextStyle;

/**
 * A device's font, such as DejaVu Sans, may draw some emoji as thin outlines. With this, Chromium prefers a coloured
 * font for them, but not for symbols such as ✔ and ♥. Other browsers do so by default.
 */
const COLOURED_EMOJI = { fontVariantEmoji: 'unicode' } as TextStyle;

let defaults: TextStyle = {};

/**
 * Sets the default font of all texts and fields. Characters that it lacks, such as those of other scripts, use the
 * system font, since browsers would choose a serif font by default.
 */
export function setTextFont(fontFamily: string): void {
  const families = `${fontFamily}, system-ui, sans-serif, ${EMOJI}`;
  // As on a phone, an Arabic title is aligned with the left-to-right lines around it.
  const text: TextStyle = { ...BREAKING, ...COLOURED_EMOJI, fontFamily: families, textAlign: 'left' };
  defaults = StyleSheet.create({ text }).text;
}

export const textDefaults = (): TextStyle => defaults;
