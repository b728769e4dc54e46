import { isValidElement, type ReactNode } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import { StyleSheet } from 'react-native-web';

/** Hebrew, Arabic and their kin, and the mark that forces their direction. */
const RIGHT_TO_LEFT_LETTER = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u202e]/;

function hasRightToLeftLetter(content: ReactNode): boolean {
  if (typeof content === 'string') return RIGHT_TO_LEFT_LETTER.test(content);
  if (Array.isArray(content)) return content.some(hasRightToLeftLetter);
  return isValidElement<{ children?: ReactNode }>(content) && hasRightToLeftLetter(content.props.children);
}

/**
 * On a right-to-left page. A browser goes by the first letter, and so misreads a sentence that begins with a name.
 * A text wholly in another script keeps its own direction: it would else lose its beginning where it is cut.
 */
export const directionOf = (content: ReactNode) => (hasRightToLeftLetter(content) ? { dir: 'rtl' } : undefined);

/** A number after Latin letters joins them, away from its own word: a mark at each dot keeps the facts of a line apart. */
export const withSeparateParts = (content: ReactNode): ReactNode =>
  typeof content === 'string' && hasRightToLeftLetter(content) ? content.replaceAll(' · ', ' \u200f· ') : content;

/** On a right-to-left page. As on a phone, "left" and no alignment mean the layout's start, in whatever script. */
export function mirroredAlignment(style: StyleProp<TextStyle>): TextStyle | undefined {
  const { textAlign = 'left' } = StyleSheet.flatten(style) ?? {};
  if (textAlign === 'left') return styles.right;
  return textAlign === 'right' ? styles.left : undefined;
}

/**
 * On a left-to-right page. The dots of a right-to-left text that is cut off after several lines hang out at its left,
 * where it has no room: it gets some, without moving.
 */
export const roomForDots = (content: ReactNode, lines: number | undefined, style: StyleProp<TextStyle>) =>
  lines && lines > 1 && hasRightToLeftLetter(content) && StyleSheet.flatten(style)?.textAlign !== 'center'
    ? styles.roomAtLeft
    : undefined;

const styles = StyleSheet.create({
  left: { textAlign: 'left' },
  right: { textAlign: 'right' },
  roomAtLeft: { marginLeft: '-1em', paddingLeft: '1em' },
});
