import { type Message, message } from '#/i18n/messages';
import { COSTUMES } from './drawings/costumes';
import { HOODS } from './drawings/hoods';
import { BODY, type Drawing, SHINE } from './drawings/mascot';
import { MOODS } from './drawings/moods';
import type { DrawnPart, Fill } from './drawings/paint';

export interface DorbyColor {
  id: string;
  label: Message;
  /** The main colour, also stored as a profile's `avatarColor`. */
  swatch: string;
  /** A fill for each path of the icon. */
  fills: readonly Fill[];
  /** Opacity of each path. Defaults to 1. */
  op: readonly number[];
}

export interface DorbyIcon {
  style: string;
  mood: string;
  label: Message;
  group: string;
  /** Number of leading paths that draw the background. */
  bg: number;
  /** In a box of 128 units, from back to front. */
  paths: readonly string[];
  /** The default colour comes first. */
  colors: readonly DorbyColor[];
}

export interface DorbyCatalog {
  version: number;
  default: string;
  viewBox: number;
  icons: readonly DorbyIcon[];
}

/** Id, label, swatch, and the body's light and dark shade. */
const COLORS = [
  ['cyan', message('Cyan'), '#00E5FF', '#52EDFF', '#0088E8'],
  ['violet', message('Violet'), '#C4A0FF', '#D7BEFF', '#8346E2'],
  ['mint', message('Mint'), '#7DF0C4', '#A7F5D7', '#28A48B'],
  ['ember', message('Ember'), '#FFC48A', '#FFD7AF', '#E5682C'],
  ['rose', message('Rose'), '#FF9BC8', '#FFBBDA', '#D63D84'],
  ['citrus', message('Citrus'), '#FFE9A0', '#FFF0BE', '#E8A228'],
  ['azure', message('Azure'), '#5AC8FA', '#8FDAFC', '#1F6DCE'],
  ['coral', message('Coral'), '#FFB0A8', '#FFC9C4', '#DC3E5A'],
  ['lime', message('Lime'), '#CBF57A', '#DCF8A5', '#6AAC2A'],
  ['frost', message('Frost'), '#EAF2FA', '#F1F6FC', '#7E92AA'],
] as const;

const SQUARE = 'M0 0L128 0L128 128L0 128Z';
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

/** Creates an icon in all colours, which share its paths and differ only in the fills. */
function iconOf(style: string, group: string, drawing: Drawing): DorbyIcon {
  const { mood, label, color: first, back = [], body = BODY, shine = SHINE } = drawing;
  const parts: DrawnPart[] = [
    { d: SQUARE, fill: 'field' },
    { d: SQUARE, fill: 'glow' },
    ...back,
    { d: body, fill: 'body' },
    ...shine,
    ...drawing.parts,
  ];
  const op = parts.map(({ opacity = 1 }) => opacity);
  const colors = COLORS.map(([id, name, swatch, light, dark]): DorbyColor => {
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
    const fills = parts.map(({ fill }) => (typeof fill === 'string' ? (paints[fill] ?? fill) : fill));
    return { id, label: name, swatch, fills, op };
  });
  colors.sort((one, other) => Number(other.id === first) - Number(one.id === first));
  return { style, mood, label, group, bg: 2, paths: parts.map(({ d }) => d), colors };
}

export const DORBY_CATALOG: DorbyCatalog = {
  version: 1,
  default: 'kz2:classic:happy:cyan',
  viewBox: 128,
  icons: [
    ...MOODS.map((drawing) => iconOf('classic', 'dorby', drawing)),
    ...COSTUMES.map((drawing) => iconOf('film', 'styles', drawing)),
    ...HOODS.map((drawing) => iconOf('cosy', 'styles', drawing)),
  ],
};
