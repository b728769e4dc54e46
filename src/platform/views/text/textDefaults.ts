import type { TextStyle } from 'react-native';
import { StyleSheet } from 'react-native-web';

let font: TextStyle = {};

/**
 * The typeface of every text and field whose own style names no other. Where it lacks a letter, as of names in other
 * scripts, the device's own typeface steps in; without a name for that a browser takes one with serifs.
 */
export function setTextFont(fontFamily: string): void {
  font = StyleSheet.create({ font: { fontFamily: `${fontFamily}, system-ui, sans-serif` } }).font;
}

export const textFont = (): TextStyle => font;
