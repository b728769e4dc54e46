import { t } from '#/i18n/messages';
import { MARK_IDS, type MarkId } from './currentsAvatars';
import { BODY } from './drawings/mascot';
import { heart, laugh, oval, sparkle, star, stroke, tongue } from './drawings/shapes';

export interface MarkPart {
  d: string;
  /** The role that the part's colour plays, see `roleColor`. */
  fill: string;
  opacity: number;
}

export interface CurrentsMark {
  /** In the language of the moment. */
  readonly label: string;
  body: string;
  back: readonly MarkPart[];
  gloss: readonly MarkPart[];
  parts: readonly MarkPart[];
}

const part = (fill: string, d: string, opacity = 1): MarkPart => ({ d, fill, opacity });
const ink = (d: string) => part('ink', d);

/** An open eye with the light in it; a narrowed one has room for a single gleam. */
const eye = (x: number, y: number, rx = 6.4, ry = 7.6) => [
  ink(oval(x, y, rx, ry)),
  part('white', oval(x - 1.9, y - 2.8, 2.4), 0.95),
  part('white', oval(x + 1.9, y + 3.2, 1.2), 0.55),
];
const narrowEye = (x: number, y: number) => eye(x, y, 6, 6.4).slice(0, 2);
const cheeks = (opacity: number, y = 76) => [
  part('blush', oval(37.5, y, 6.4, 4.2), opacity),
  part('blush', oval(90.5, y, 6.4, 4.2), opacity),
];
const smile = (width = 8, bend = 5.6, y = 79) => ink(stroke(64 - width, y, 64 + width, y, bend, 4, 3.2));
const closedEye = (x: number, y: number, bend: number) => ink(stroke(x - 7, y, x + 7, y, bend, 4.6, 3.6));

const SHARED = { a: BODY, b: BODY, c: BODY };

interface Face {
  text: string;
  body?: string;
  back?: readonly MarkPart[];
  parts: readonly MarkPart[];
}

const FACES: Readonly<Record<MarkId, Face>> = {
  happy: { text: '~mhbr14', body: SHARED.a, parts: [...eye(49, 63), ...eye(79, 63), smile(), ...cheeks(0.62)] },
  joy: {
    text: '~10518ww',
    parts: [
      closedEye(49, 66, -7),
      closedEye(79, 66, -7),
      ink(laugh(64, 76, 11, 14)),
      part('tongue', tongue(64, 76, 11, 14), 0.9),
      ...cheeks(0.7),
    ],
  },
  calm: { text: '~1n0wmud', body: SHARED.a, parts: [closedEye(49, 62, 5), closedEye(79, 62, 5), smile(6, 3.6)] },
  sleepy: {
    text: '~hqudyw',
    parts: [
      closedEye(49, 65, 4),
      closedEye(79, 65, 4),
      ink(oval(64, 80, 3.4, 4)),
      part('accent', 'M92 30H102L95 40H103V43H91L98 33H92z', 0.85),
    ],
  },
  wink: {
    text: '~paobvd',
    body: SHARED.b,
    parts: [...eye(49, 63), closedEye(79, 64, -5.5), smile(8.5, 6.4), ...cheeks(0.55)],
  },
  mischief: {
    text: '~15ul8ou',
    parts: [
      ...narrowEye(49, 65),
      ...narrowEye(79, 65),
      ink(stroke(41, 52, 56, 56.5, -1.5, 3.8, 2.8)),
      ink(stroke(72, 56.5, 87, 52, -1.5, 3.8, 2.8)),
      smile(13, 7.4, 77),
    ],
  },
  cool: {
    text: '~1c2ot7v',
    body: SHARED.a,
    parts: [
      ink(stroke(32, 57.5, 96, 57.5, 0, 4.6)),
      ink(oval(48, 64, 13, 9.4)),
      ink(oval(80, 64, 13, 9.4)),
      part('white', stroke(41, 65, 46, 59, 0, 2.6), 0.7),
      part('white', stroke(73, 65, 78, 59, 0, 2.6), 0.7),
      smile(7, 4.6, 82),
    ],
  },
  curious: {
    text: '~5psut0',
    body: SHARED.b,
    parts: [...eye(49, 64), ...eye(79, 64), ink(stroke(71, 48, 87, 49, -4.5, 3.6, 2.6)), smile(4.4, 2.4, 81)],
  },
  grumpy: {
    text: '~18gtcv6',
    parts: [
      ...narrowEye(49, 66),
      ...narrowEye(79, 66),
      ink(stroke(40, 53, 56, 59, 0, 4.4, 3.4)),
      ink(stroke(72, 59, 88, 53, 0, 4.4, 3.4)),
      smile(7.5, -5, 86),
    ],
  },
  surprised: {
    text: '~1i6v39z',
    parts: [
      ...eye(49, 63, 7, 8.4),
      ...eye(79, 63, 7, 8.4),
      ink(stroke(42, 47, 55, 46, -3.6, 3.4, 2.6)),
      ink(stroke(73, 46, 86, 47, -3.6, 3.4, 2.6)),
      ink(oval(64, 83, 4.2, 5.4)),
    ],
  },
  love: {
    text: '~3zlnvq',
    body: SHARED.a,
    parts: [part('heart', heart(48.5, 63, 17)), part('heart', heart(79.5, 63, 17)), smile(8.5, 6.4), ...cheeks(0.7)],
  },
  starry: {
    text: '~wllzmq',
    parts: [
      part('star', star(48.5, 63, 10)),
      part('star', star(79.5, 63, 10)),
      ink(laugh(64, 77, 10, 13)),
      part('tongue', tongue(64, 77, 10, 13), 0.9),
      part('accent', sparkle(104, 34, 7), 0.9),
      part('accent', sparkle(27, 30, 5.5), 0.9),
    ],
  },
  shy: {
    text: '~byefzg',
    body: SHARED.c,
    parts: [...eye(50, 65), ...eye(78, 65), smile(4.6, 3, 80), ...cheeks(0.85, 77)],
  },
  vibe: {
    text: '~10rlkyd',
    back: [ink(stroke(22, 62, 106, 62, -48, 6))],
    parts: [
      ink(oval(22, 68, 6.6, 11)),
      part('white', oval(20, 63.5, 1.6, 3.4), 0.5),
      ink(oval(106, 68, 6.6, 11)),
      part('white', oval(104, 63.5, 1.6, 3.4), 0.5),
      closedEye(49, 65, -6),
      closedEye(79, 65, -6),
      smile(),
      ...cheeks(0.62),
    ],
  },
  sad: {
    text: '~dvev4y',
    body: SHARED.c,
    parts: [
      ...eye(50, 65),
      ...eye(78, 65),
      ink(stroke(42, 54, 55, 49.5, -1.6, 3.4, 2.6)),
      ink(stroke(73, 49.5, 86, 54, -1.6, 3.4, 2.6)),
      smile(6.4, -4, 84),
      part('white', 'M82 75C86 80 87 82 87 84.4A5 5 0 0 1 77 84.4C77 82 78 80 82 75z', 0.85),
    ],
  },
};

const GLOSS = [part('white', oval(43, 40, 8.6, 5, -42), 0.3), part('white', oval(53, 27.5, 2), 0.28)];

export const MARKS = Object.fromEntries(
  MARK_IDS.map((id): [MarkId, CurrentsMark] => {
    const { text, body = BODY, back = [], parts } = FACES[id];
    return [
      id,
      {
        get label() {
          return t(text);
        },
        body,
        back,
        gloss: GLOSS,
        parts,
      },
    ];
  }),
) as Readonly<Record<MarkId, CurrentsMark>>;
