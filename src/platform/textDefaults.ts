import type { TextStyle } from 'react-native';
import { StyleSheet } from 'react-native-web';

let font: TextStyle = {};

/** The typeface of every text and field whose own style names no other. */
export function setTextFont(fontFamily: string): void {
  font = StyleSheet.create({ font: { fontFamily } }).font;
}

export const textFont = (): TextStyle => font;
