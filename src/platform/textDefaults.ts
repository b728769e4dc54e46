import type { TextStyle } from 'react-native';

let font: TextStyle = {};

/** The typeface of every text and field whose own style names no other. */
export function setTextFont(fontFamily: string): void {
  font = { fontFamily };
}

export const textFont = (): TextStyle => font;
