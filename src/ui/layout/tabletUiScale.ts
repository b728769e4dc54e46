import { StyleSheet } from 'react-native';
import { screenSize } from '#/platform/device/screen';

/**
 * Tablets are held further away and have more room, so their style sheets get larger text and spacing. The scale is
 * fixed at start. Load this module before any module that creates a style sheet.
 */
const SCALE_STEPS = [
  { from: 840, scale: 1.22 },
  { from: 600, scale: 1.14 },
];

const SCALED_KEYS = [
  'fontSize',
  'lineHeight',
  ...['padding', 'margin'].flatMap((side) =>
    ['', 'Horizontal', 'Vertical', 'Top', 'Bottom', 'Left', 'Right', 'Start', 'End'].map((edge) => side + edge),
  ),
  'gap',
  'rowGap',
  'columnGap',
];

type NamedStyles = Record<string, Record<string, unknown> | null | undefined | false>;

function scaleOfScreen(): number {
  const screen = screenSize();
  const shorterSide = screen ? Math.min(screen.width, screen.height) : 0;
  return SCALE_STEPS.find((step) => shorterSide >= step.from)?.scale ?? 1;
}

export const TABLET_UI_SCALE = scaleOfScreen();

const createSheet = StyleSheet.create as (styles: NamedStyles) => NamedStyles;

/** Replaces `StyleSheet.create` on tablets. Scales text and spacing, but not widths, heights, positions or borders. */
function scaledCreate(styles: NamedStyles): NamedStyles {
  const scaled: NamedStyles = {};
  for (const [name, style] of Object.entries(styles)) {
    if (!style) {
      scaled[name] = style;
      continue;
    }
    const copy = { ...style };
    for (const key of SCALED_KEYS) {
      const value = copy[key];
      if (typeof value === 'number') copy[key] = Math.round(value * TABLET_UI_SCALE);
    }
    scaled[name] = copy;
  }
  return createSheet(scaled);
}

if (TABLET_UI_SCALE !== 1) {
  Object.assign(StyleSheet, { create: scaledCreate });
  // Logs only after the file has loaded. Otherwise the browser would parse the file again to locate the log call.
  queueMicrotask(() =>
    console.log(`[tabletFontScale] style sheets scale text, line heights and spacing by ${TABLET_UI_SCALE}`),
  );
}
