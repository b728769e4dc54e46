import type { TextStyle, ViewStyle } from 'react-native';
import { elementOf } from './elementOf';

// Styles that exist only in browsers.

/**
 * Gives a moving list its own compositing layer. On low-density screens the browser would otherwise repaint the page in
 * every frame.
 */
export const OWN_LAYER = { willChange: 'transform' } as ViewStyle;

/** Delivers every move of a finger. By default browsers hold most of them back, in case the page scrolls. */
export const FOLLOWS_FINGER = { touchAction: 'none' } as ViewStyle;

/** Keeps the view's space, but hides it from the user and the keyboard. */
export const INVISIBLE = { visibility: 'hidden' } as ViewStyle;

/**
 * Keeps the view at the top of its scroll view while its parent is visible. `top: -1` closes a gap, less than a pixel
 * high, through which the content behind would show.
 */
export const STICKY = { position: 'sticky' as ViewStyle['position'], top: -1, zIndex: 1 };

/** For user-written text: its own first letter decides the direction, not the page or a name before it. */
export const OWN_DIRECTION = { unicodeBidi: 'plaintext' } as TextStyle;

/** For fields whose frame shows the focus. */
export const NO_FOCUS_OUTLINE = { outlineStyle: 'none' as TextStyle['outlineStyle'] };

/**
 * Props of a field that masks its text. Unlike in a password field, the browser neither fills in a saved password nor
 * offers to save the typed one.
 */
export const MASKED_FIELD = {
  style: { WebkitTextSecurity: 'disc' } as TextStyle,
  autoCapitalize: 'none',
  autoCorrect: false,
  autoComplete: 'off',
} as const;

/** Props that turn off the hover effect of a pressable, or of a picture in it. */
export const NO_HOVER_EFFECT: object = { dataSet: { unlit: '' } };

/** Props of a pressable whose content reaches its edges: the hover effect extends beyond them. */
export const WIDE_HOVER_EFFECT: object = { dataSet: { litAround: '' } };

/** Props of a view whose colours have a meaning: contrast themes don't change them. */
export const KEEPS_COLORS: object = { dataSet: { keepsColors: '' } };

/** Props of a pressable that a long press by touch doesn't press, though it has no menu. */
export const IGNORES_LONG_PRESS: object = { dataSet: { hasLongPress: '' } };

/** A `ref` that excludes the view's text from the browser's page translation. */
export function excludeFromTranslation(view: unknown): void {
  if (view) elementOf(view).translate = false;
}

/** Minimum distance between a focused control and the scroll view's edges when the browser scrolls it into view. */
export const focusInsets = ({ top, bottom, sides }: { top?: number; bottom?: number; sides?: number }) =>
  ({ scrollPaddingTop: top, scrollPaddingBottom: bottom, scrollPaddingInline: sides }) as ViewStyle;
