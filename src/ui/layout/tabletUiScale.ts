import { StyleSheet } from 'react-native';
import { screenSize } from '#/platform/device/screen';

/**
 * Tablets are held further away and have room to spare, so every style sheet is made with larger text and spacing
 * there. The factor belongs to the device and holds for the whole run. This module must load before the first module
 * that makes a style sheet.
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

/** Stands in for the style-sheet factory on tablets. Sizes, positions, radii and borders keep their values. */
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
  // To name the place of a line that is logged while a file loads, the browser would parse that whole file again.
  queueMicrotask(() =>
    console.log(`[tabletFontScale] style sheets scale text, line heights and spacing by ${TABLET_UI_SCALE}`),
  );
}
