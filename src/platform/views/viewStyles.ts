import type { TextStyle, ViewStyle } from 'react-native';
import { elementOf } from './elementOf';

// Styles that only a browser knows.

/** A list that is moved as a layer of its own. On a screen of low density the page would be drawn anew with every frame. */
export const OWN_LAYER = { willChange: 'transform' } as ViewStyle;

/** Hears of every move of a finger. Where the page might scroll, a browser holds most of them back. */
export const FOLLOWS_FINGER = { touchAction: 'none' } as ViewStyle;

/** Keeps its place, but is neither seen nor reached by the keyboard. */
export const UNSEEN = { visibility: 'hidden' } as ViewStyle;

/**
 * Stays at the top of its scroll view for as long as its parent is in sight. It reaches beyond that, where a line of what
 * passes below would show between two of the display's pixels.
 */
export const STICKY = { position: 'sticky' as ViewStyle['position'], top: -1, zIndex: 1 };

/** For what people write: its own first letter says where it begins, and not the page or a name before it. */
export const OWN_DIRECTION = { unicodeBidi: 'plaintext' } as TextStyle;

/** For a field whose frame shows the focus. */
export const NO_FOCUS_LINE = { outlineStyle: 'none' as TextStyle['outlineStyle'] };

/** Hides what is typed. In a field that a browser knows as one for passwords it offers those that it has saved. */
export const HIDDEN_TEXT = { WebkitTextSecurity: 'disc' } as TextStyle;

/** Props of a pressable that fills the screen: the mouse that lies on it is no reason to light it up. */
export const UNLIT: object = { dataSet: { unlit: '' } };

/** Props of a pressable whose texts or pictures reach its edges: the light on it stands out around them. */
export const LIT_AROUND: object = { dataSet: { litAround: '' } };

/** For a view whose colours tell something: a contrast theme leaves them. */
export const KEEPS_COLORS: object = { dataSet: { keepsColors: '' } };

/** The ref of a view whose words a browser leaves as they are when it translates the page. */
export function keepLanguage(view: unknown): void {
  if (view) elementOf(view).translate = false;
}

/** How far from a scroll view's edges a control comes to stand when the focus brings it into sight. */
export const focusInsets = ({ top, bottom, sides }: { top?: number; bottom?: number; sides?: number }) =>
  ({ scrollPaddingTop: top, scrollPaddingBottom: bottom, scrollPaddingInline: sides }) as ViewStyle;
