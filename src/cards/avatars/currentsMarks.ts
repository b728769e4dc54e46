/*
 * Builds the table of face marks, one per `MarkId`, as SVG path strings paired with colour roles
 * instead of final colours. Small helpers turn a few coordinates into eyes, brows, mouths and
 * cheeks, and the face table combines these with a body outline. When the module loads, the last
 * step walks `MARK_IDS` and adds the shared gloss and an empty back where a face has none. The
 * paths are computed once at that point, while labels stay untranslated until they are read.
 */
import { type Message, message, t } from '#/i18n/messages';
import { MARK_IDS, type MarkId } from './currentsAvatars';
import { drop } from './drawings/mascot';
import { heart, laugh, oval, sparkle, star, stroke, tongue } from './drawings/shapes';

export interface MarkPart {
  d: string;
  /** A colour role, see `roleColor`. */
  fill: string;
  /**
   * Required here, so `part` fills in 1 when a caller gives no opacity.
   */
  opacity: number;
}

interface CurrentsMark {
  /** Translated into the current language. */
  readonly label: string;
  /**
   * Path data only. Unlike the other shapes it carries no fill or opacity, so the code that draws
   * the mark has to choose them.
   */
  body: string;
  back: readonly MarkPart[];
  /**
   * The same array object in every mark, so it must not be changed for a single one.
   */
  gloss: readonly MarkPart[];
  parts: readonly MarkPart[];
}

const part = (fill: string, d: string, opacity = 1): MarkPart => ({ d, fill, opacity });
const ink = (d: string) => part('ink', d);

/**
 * The eye centres lie 17 units either side of x = 64, the middle line that `smile` and `cheeks`
 * also use.
 */
const LEFT = 47;
const RIGHT = 81;
/**
 * The order matters: dark oval, large highlight, small highlight, because `narrowEye` keeps just
 * the first two. Highlights are offset and sized in proportion to the radii, so a bigger eye needs
 * no new numbers. With x = 47 and the defaults, the large one sits at about (45.0, 57.7) with
 * radius 2.73. The offsets are not mirrored, so both eyes catch the light on the same side.
 */
const eye = (x: number, y = 61, rx = 7, ry = 8.6) => [
  ink(oval(x, y, rx, ry)),
  part('white', oval(x - rx * 0.28, y - ry * 0.38, rx * 0.39), 0.95),
  part('white', oval(x + rx * 0.3, y + ry * 0.42, rx * 0.2), 0.55),
];
/** A half-closed eye, which only has room for one highlight. */
const narrowEye = (x: number) => eye(x, 64, 6.8, 7.2).slice(0, 2);
/**
 * Differs from `lowered` mainly in the sign of the bend, -7.6 against 5, which makes the closed
 * eye curve the other way.
 */
const arched = (x: number, y = 64) => ink(stroke(x - 7.2, y, x + 7.2, y, -7.6, 5, 3.8));
const lowered = (x: number, y = 60) => ink(stroke(x - 7.2, y, x + 7.2, y, 5, 4.8, 3.6));
/**
 * Ends are given left to right. A mirrored brow therefore swaps them: (38, 50) to (55, 55) becomes
 * (73, 55) to (90, 50), and both sides can use the same bend.
 */
const brow = (x1: number, y1: number, x2: number, y2: number, bend: number) =>
  ink(stroke(x1, y1, x2, y2, bend, 3.8, 2.8));
/**
 * `y` is the height of the mouth's two ends, not of its middle. A negative bend turns the smile
 * into a frown, as `grumpy` and `sad` do, and both also pass a larger `y` to make room for it.
 */
const smile = (halfWidth = 8.2, bend = 6, y = 77) => ink(stroke(64 - halfWidth, y, 64 + halfWidth, y, bend, 4.4, 3.4));
const cheeks = (opacity: number) => [
  part('blush', oval(37, 76, 6.6, 4.4), opacity),
  part('blush', oval(91, 76, 6.6, 4.4), opacity),
];

/** Body outlines. `A`, `B` and `C` are shared by several faces. */
const outline = (tipX: number, tipY: number, belly: number, left = 21.5, right = 105.5) =>
  drop({ tip: [tipX, tipY], left, right, belly, ground: 110 });
const A = outline(76, 10, 64.5);
/**
 * Only the left side is overridden; the right side keeps the default of 105.5.
 */
const B = outline(77, 9, 64, 22);
const C = outline(75, 12, 65.5, 22, 105);

/**
 * Holds the source form of a mark. The text is still a `Message`, because this table is built at
 * load time and a string translated then would not follow a later change of language.
 */
interface Face {
  text: Message;
  body: string;
  back?: readonly MarkPart[];
  parts: readonly MarkPart[];
}

/**
 * The `Record` type makes the compiler reject a missing face, so a new `MarkId` needs an entry
 * here.
 */
const FACES: Readonly<Record<MarkId, Face>> = {
  happy: { text: message('Happy'), body: A, parts: [...eye(LEFT), ...eye(RIGHT), smile(), ...cheeks(0.62)] },
  joy: {
    text: message('Joy'),
    body: outline(77, 8.4, 63.5, 22, 105),
    parts: [
      arched(LEFT),
      arched(RIGHT),
      ink(laugh(64, 75, 11.6, 15)),
      part('tongue', tongue(64, 75, 11.6, 15), 0.9),
      ...cheeks(0.7),
    ],
  },
  calm: { text: message('Calm'), body: A, parts: [lowered(LEFT), lowered(RIGHT), smile(6.4, 4.2)] },
  sleepy: {
    text: message('Sleepy'),
    body: outline(74, 14, 67, 21, 106),
    parts: [
      lowered(LEFT, 64),
      lowered(RIGHT, 64),
      smile(4, 2.6, 80),
      part(
        'accent',
        'M91 27L103.4 27L103.4 30.4L96.4 39.4L103.8 39.4L103.8 43.4L90.4 43.4L90.4 40L97.4 31L91 31Z',
        0.85,
      ),
    ],
  },
  wink: {
    text: message('Wink'),
    body: B,
    parts: [...eye(LEFT), arched(RIGHT, 63), smile(9, 7, 76.5), ...cheeks(0.55)],
  },
  mischief: {
    text: message('Mischief'),
    body: outline(78, 10, 64.5, 21.5, 106),
    parts: [
      ...narrowEye(LEFT),
      ...narrowEye(RIGHT),
      brow(38, 50, 55, 55, -2.2),
      brow(73, 55, 90, 50, -2.2),
      ink(stroke(50, 77, 79, 75, 8.6, 4.8, 3.4)),
    ],
  },
  cool: {
    text: message('Cool'),
    body: A,
    parts: [
      ink(stroke(23, 53, 105, 53, 0, 4.6)),
      ink('M31 52L61.4 52C61.4 64 57 71 46.4 71C36 71 31 64 31 52Z'),
      ink('M66.6 52L97 52C97 64 92 71 81.6 71C71 71 66.6 64 66.6 52Z'),
      part('white', 'M37 56L44.8 56L39.4 65.6C37.4 63 36.6 59.6 37 56Z', 0.7),
      part('white', 'M72.4 56L80.2 56L74.8 65.6C72.8 63 72 59.6 72.4 56Z', 0.7),
      ink(stroke(56, 82, 74, 80, 5.2, 4.4, 3.4)),
    ],
  },
  curious: {
    text: message('Curious'),
    body: B,
    parts: [...eye(LEFT, 62), ...eye(RIGHT, 60.5, 7.8, 9.6), brow(72, 45, 90, 46, -4.6), smile(5, 3, 79)],
  },
  grumpy: {
    text: message('Grumpy'),
    body: outline(73.4, 15, 67, 21, 106),
    parts: [
      ...narrowEye(LEFT),
      ...narrowEye(RIGHT),
      brow(37, 50, 56, 57, 0.6),
      brow(72, 57, 91, 50, 0.6),
      smile(8.4, -5, 85),
    ],
  },
  surprised: {
    text: message('Surprised'),
    body: outline(76, 7.6, 63, 23, 104),
    parts: [
      ...eye(LEFT, 61, 7.6, 9.2),
      ...eye(RIGHT, 61, 7.6, 9.2),
      brow(40, 45, 54, 44, -3.6),
      brow(74, 44, 88, 45, -3.6),
      ink(oval(64, 82.5, 5, 6.2)),
    ],
  },
  love: {
    text: message('Love'),
    body: A,
    parts: [
      part('heart', heart(LEFT, 61, 18.4)),
      part('heart', heart(RIGHT, 61, 18.4)),
      smile(8.8, 6.8),
      ...cheeks(0.7),
    ],
  },
  starry: {
    text: message('Starstruck'),
    body: outline(77.6, 8, 64, 21, 105),
    parts: [
      part('star', star(LEFT, 61, 11)),
      part('star', star(RIGHT, 61, 11)),
      ink(laugh(64, 76, 10.6, 13.6)),
      part('tongue', tongue(64, 76, 10.6, 13.6), 0.9),
      part('accent', sparkle(103, 36, 8), 0.9),
      part('accent', sparkle(30, 32, 6), 0.9),
    ],
  },
  shy: {
    text: message('Shy'),
    body: C,
    parts: [...eye(LEFT + 1), ...eye(RIGHT + 1), smile(4.8, 3.2, 78), ...cheeks(0.85)],
  },
  vibe: {
    text: message('Vibing'),
    body: outline(75, 11, 65, 22, 105),
    back: [ink(stroke(20, 62, 108, 62, -46, 6.4))],
    parts: [
      ink(oval(19.5, 67, 7.6, 12.4)),
      ink(oval(108.5, 67, 7.6, 12.4)),
      part('white', oval(17.4, 61.6, 1.8, 3.8), 0.5),
      part('white', oval(106.4, 61.6, 1.8, 3.8), 0.5),
      arched(LEFT),
      arched(RIGHT),
      smile(),
      ...cheeks(0.62),
    ],
  },
  sad: {
    text: message('Sad'),
    body: C,
    parts: [
      ...eye(LEFT, 62),
      ...eye(RIGHT, 62),
      brow(38, 51, 53, 45.6, -1.8),
      brow(75, 45.6, 90, 51, -1.8),
      smile(7, -4.6, 84),
      part(
        'white',
        'M85 72.4C89 77.4 90.6 80 90.6 82.8C90.6 86 88.2 88.4 85 88.4C81.8 88.4 79.4 86 79.4 82.8C79.4 80 81 77.4 85 72.4Z',
        0.85,
      ),
    ],
  },
};

const GLOSS = [part('white', oval(42.4, 40.6, 9.6, 5, -42), 0.3), part('white', oval(53.2, 28.6, 2), 0.28)];

/**
 * `Object.fromEntries` only yields string keys, hence the cast. It holds as long as `MARK_IDS`
 * lists every `MarkId`, which the compiler does not check at this point.
 */
export const MARKS = Object.fromEntries(
  MARK_IDS.map((id): [MarkId, CurrentsMark] => {
    const { text, body, back = [], parts } = FACES[id];
    return [
      id,
      {
        // A getter, so each read translates again. Spreading or copying a mark would run it once
        // and freeze the label in the language of that moment.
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
