import { BODY, DRAWINGS, type Drawing, type DrawnPart, SHINE } from './dorbyDrawings';

/** #RRGGBB, or #RRGGBBAA with an alpha. */
export type ColourText = string;

export type Fill =
  | ColourText
  | { t: 'l'; x1: number; y1: number; x2: number; y2: number; stops: readonly GradientStop[] }
  | { t: 'r'; cx: number; cy: number; r: number; stops: readonly GradientStop[] };

type GradientStop = readonly [offset: number, colour: ColourText];

export interface DorbyColour {
  id: string;
  label: string;
  /** The one colour that stands for the variant. */
  swatch: string;
  /** A paint for each path of the icon. */
  fills: readonly Fill[];
  /** An opacity for each path of the icon; a missing one counts as 1. */
  op: readonly number[];
}

export interface DorbyIcon {
  style: string;
  mood: string;
  label: string;
  group: string;
  /** How many leading paths are the square background. */
  bg: number;
  /** In a box of 128 units, the first at the back. */
  paths: readonly string[];
  /** The first one is the icon's default. */
  colours: readonly DorbyColour[];
}

export interface DorbyCatalog {
  version: number;
  default: string;
  viewBox: number;
  icons: readonly DorbyIcon[];
}

/** Swatch, and the body from its lit side into its shade. */
const COLOURS = [
  ['cyan', 'Cyan', '#00E5FF', '#52EDFF', '#0088E8'],
  ['violet', 'Violet', '#C4A0FF', '#D7BEFF', '#8346E2'],
  ['mint', 'Mint', '#7DF0C4', '#A7F5D7', '#28A48B'],
  ['ember', 'Ember', '#FFC48A', '#FFD7AF', '#E5682C'],
  ['rose', 'Rose', '#FF9BC8', '#FFBBDA', '#D63D84'],
  ['citrus', 'Citrus', '#FFE9A0', '#FFF0BE', '#E8A228'],
  ['azure', 'Azure', '#5AC8FA', '#8FDAFC', '#1F6DCE'],
  ['coral', 'Coral', '#FFB0A8', '#FFC9C4', '#DC3E5A'],
  ['lime', 'Lime', '#CBF57A', '#DCF8A5', '#6AAC2A'],
  ['frost', 'Frost', '#EAF2FA', '#F1F6FC', '#7E92AA'],
] as const;

const SQUARE = 'M0 0H128V128H0z';
const FIELD: Fill = {
  t: 'l',
  x1: 0,
  y1: 0,
  x2: 0,
  y2: 128,
  stops: [
    [0, '#121418'],
    [1, '#09090C'],
  ],
};

/** Each face is drawn once; its colours share the paths and differ in the glow and the body only. */
function iconOf({ style, mood, label, group, back = [], face }: Drawing): DorbyIcon {
  const parts: DrawnPart[] = [
    { d: SQUARE, fill: 'field' },
    { d: SQUARE, fill: 'glow' },
    ...back,
    { d: BODY, fill: 'body' },
    ...SHINE,
    ...face,
  ];
  const op = parts.map(({ opacity = 1 }) => opacity);
  const colours = COLOURS.map(([id, name, swatch, light, dark]): DorbyColour => {
    const paints: Readonly<Record<string, Fill>> = {
      field: FIELD,
      glow: {
        t: 'r',
        cx: 64,
        cy: 70,
        r: 77,
        stops: [
          [0, `${swatch}29`],
          [1, `${swatch}00`],
        ],
      },
      body: {
        t: 'r',
        cx: 52.3,
        cy: 45.3,
        r: 72,
        stops: [
          [0, light],
          [0.5, swatch],
          [1, dark],
        ],
      },
      light,
      dark,
    };
    return { id, label: name, swatch, fills: parts.map(({ fill }) => paints[fill] ?? fill), op };
  });
  return { style, mood, label, group, bg: 2, paths: parts.map(({ d }) => d), colours };
}

export const DORBY_CATALOG: DorbyCatalog = {
  version: 1,
  default: 'kz2:classic:happy:cyan',
  viewBox: 128,
  icons: DRAWINGS.map(iconOf),
};
