import type { PaletteColors } from './palettes';

/** The nine colours that every theme wears while the winter look is drawn. */
export const WINTER_PALETTE: PaletteColors = {
  background0: '#0a120f',
  background1: '#0f1d17',
  surface0: '#12201a',
  surface1: '#182a22',
  surface2: '#21382d',
  primary: '#ef5350',
  secondary: '#3fbf7f',
  onPrimary: '#22060a',
  focus: '#f2c46b',
};
