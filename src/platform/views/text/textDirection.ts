import { isValidElement, type ReactNode } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import { StyleSheet } from 'react-native-web';

/** Letters of Hebrew, Arabic and related scripts, and the right-to-left override character. */
const RIGHT_TO_LEFT_LETTER = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u202e]/;

function hasRightToLeftLetter(content: ReactNode): boolean {
  if (typeof content === 'string') return RIGHT_TO_LEFT_LETTER.test(content);
  if (Array.isArray(content)) return content.some(hasRightToLeftLetter);
  return isValidElement<{ children?: ReactNode }>(content) && hasRightToLeftLetter(content.props.children);
}

/**
 * On right-to-left pages, makes a text right-to-left if it has any such letter. Browsers only look at the first letter,
 * which is wrong for a sentence that begins with a Latin name. Other texts stay left-to-right: otherwise truncation
 * would cut off their beginning.
 */
export const directionOf = (content: ReactNode) => (hasRightToLeftLetter(content) ? { dir: 'rtl' } : undefined);

/**
 * The bidi algorithm joins a number to Latin letters before it, even if a dot separates them. A right-to-left mark at
 * each dot keeps the parts apart.
 */
export const withDirectionMarks = (content: ReactNode): ReactNode =>
  typeof content === 'string' && hasRightToLeftLetter(content) ? content.replaceAll(' · ', ' \u200f· ') : content;

/**
 * For right-to-left pages: swaps left and right alignment, as phones do. A text without alignment counts as
 * left-aligned, whatever its script.
 */
export function mirroredAlignment(style: StyleProp<TextStyle>): TextStyle | undefined {
  const { textAlign = 'left' } = StyleSheet.flatten(style) ?? {};
  if (textAlign === 'left') return styles.right;
  return textAlign === 'right' ? styles.left : undefined;
}

/**
 * For left-to-right pages. The ellipsis of a truncated right-to-left text with several lines overflows at its left
 * edge. Adds padding for it there, and a negative margin, so that the text doesn't move.
 */
export const ellipsisPadding = (content: ReactNode, lines: number | undefined, style: StyleProp<TextStyle>) =>
  lines && lines > 1 && hasRightToLeftLetter(content) && StyleSheet.flatten(style)?.textAlign !== 'center'
    ? styles.roomAtLeft
    : undefined;

const styles = StyleSheet.create({
  left: { textAlign: 'left' },
  right: { textAlign: 'right' },
  roomAtLeft: { marginLeft: '-1em', paddingLeft: '1em' },
});
