/*
 * Lists the expressions of the mascot without a costume as finished drawings, built once when the
 * module loads. Each entry combines the face helpers, whose defaults give the standard positions,
 * with strokes and paths of its own where the expression needs them. Order within `parts` matters,
 * because later parts cover earlier ones, such as a star over its dark eye. Most entries leave the
 * outline to the default body; the grumpy one passes a wider drop with a lower tip, and the vibing
 * one adds a band behind the body. None sets a default colour.
 */
import { message } from '#/i18n/messages';
import {
  archedEye,
  cheeks,
  type Drawing,
  drop,
  eye,
  heartEye,
  LEFT_EYE_X,
  laughingMouth,
  loweredEye,
  openEyes,
  RIGHT_EYE_X,
  smile,
} from './mascot';
import { type DrawnPart, ink, linearGradient, pair, white } from './paint';
import { oval, star, stroke } from './shapes';

/**
 * The gradient is vertical, so the x values have no effect and one fill serves both eyes. Its
 * range from 60 to 82 encloses the stars, which are centred on y = 71.4 and reach from about 62 to
 * 79. It is fixed in the box rather than tied to the star, so moving the stars up or down means
 * moving these numbers too.
 */
const GOLD = linearGradient(0, 60, 0, 82, '#FFF3B8', '#FFC93C');

/** The dark eye behind the star keeps it visible on a yellow face. */
const starEye = (x: number): DrawnPart[] => [ink(oval(x, 71, 10.4, 11.4)), { d: star(x, 71.4, 9.4), fill: GOLD }];
/**
 * Give the points from left to right: `bend` is relative to that direction, so swapping them turns
 * an arch into a sag. A matching right brow is therefore the left one mirrored with its ends
 * exchanged, as (37, 58) to (55, 63) becomes (73, 63) to (91, 58). A bend of 0.6, as in the grumpy
 * face, leaves the upper edge straight and lets only the lower one curve.
 */
const brow = (x1: number, y1: number, x2: number, y2: number, bend: number) => ink(stroke(x1, y1, x2, y2, bend, 4, 3));

/** The mascot's faces without a costume. */
export const MOODS: readonly Drawing[] = [
  { mood: 'happy', label: message('Happy'), parts: [...cheeks(), ...openEyes(), smile()] },
  {
    mood: 'joy',
    label: message('Joy'),
    parts: [...cheeks(), archedEye(LEFT_EYE_X), archedEye(RIGHT_EYE_X), ...laughingMouth()],
  },
  {
    mood: 'wink',
    label: message('Wink'),
    parts: [...cheeks(), ...eye(LEFT_EYE_X), archedEye(RIGHT_EYE_X, 72), smile(9.4, 7.6, 83)],
  },
  {
    mood: 'love',
    label: message('Love'),
    parts: [...cheeks(), ...heartEye(LEFT_EYE_X), ...heartEye(RIGHT_EYE_X), smile(9, 7.4, 84)],
  },
  {
    mood: 'calm',
    label: message('Calm'),
    parts: [...cheeks(), loweredEye(LEFT_EYE_X), loweredEye(RIGHT_EYE_X), smile(6.4, 4.6, 84)],
  },
  {
    mood: 'cool',
    label: message('Cool'),
    parts: [
      ...cheeks(90),
      ink(stroke(19, 62, 109, 62, 0, 5)),
      ...pair(ink('M28 61L61 61C61 74 56 81.5 45 81.5C34 81.5 28 74 28 61Z')),
      white('M35 65L43.5 65L37.5 75.5C35.5 72.5 34.8 69 35 65Z', 0.75),
      white('M74 65L82.5 65L76.5 75.5C74.5 72.5 73.8 69 74 65Z', 0.75),
      ink(stroke(56, 91, 75, 88.5, 5.6, 4.6, 3.6)),
    ],
  },
  {
    mood: 'starry',
    label: message('Starstruck'),
    parts: [...cheeks(), ...starEye(LEFT_EYE_X), ...starEye(RIGHT_EYE_X), ...laughingMouth(84, 10.5, 13.5)],
  },
  {
    mood: 'shy',
    label: message('Shy'),
    parts: [
      ...cheeks(),
      ...cheeks(),
      ...eye(LEFT_EYE_X + 2),
      ...eye(RIGHT_EYE_X + 2),
      ink(stroke(60, 86, 70, 86, 3.4, 4, 3.2)),
    ],
  },
  {
    mood: 'silly',
    label: message('Silly'),
    parts: [
      ...cheeks(),
      ...eye(LEFT_EYE_X, 71, 8.6, 10),
      ink(stroke(76, 71.4, 89, 65.6, 0.8, 4.8, 3.8)),
      ink(stroke(76, 71.4, 89, 77, -0.8, 4.8, 3.8)),
      { d: 'M63 87L76 85C78 93 76 98.5 71 99C66 99.4 63 95 63 87Z', fill: '#FF8FA8' },
      ink(stroke(53, 84.5, 77, 83, 5.4, 4.6, 3.6)),
    ],
  },
  {
    mood: 'sleepy',
    label: message('Sleepy'),
    parts: [
      ...cheeks(),
      loweredEye(LEFT_EYE_X, 73),
      loweredEye(RIGHT_EYE_X, 73),
      ink(oval(64, 88, 4, 4.8)),
      white('M97 22L110 22L110 25.4L102.6 34.4L110.4 34.4L110.4 38.4L96.4 38.4L96.4 35L103.8 26L97 26Z', 0.9),
      white('M111 44L120 44L120 46.4L115 52.6L120.2 52.6L120.2 55.4L110.6 55.4L110.6 53L115.6 46.8L111 46.8Z', 0.7),
    ],
  },
  {
    mood: 'mischief',
    label: message('Mischief'),
    parts: [
      ...cheeks(),
      ...eye(LEFT_EYE_X, 73, 7, 7.8),
      ...eye(RIGHT_EYE_X, 73, 7, 7.8),
      brow(37, 58, 55, 63, -2.4),
      brow(73, 63, 91, 58, -2.4),
      ink(stroke(51, 84, 78, 82, 8.4, 4.8, 3.4)),
    ],
  },
  {
    mood: 'curious',
    label: message('Curious'),
    parts: [
      ...cheeks(),
      ...eye(LEFT_EYE_X, 73),
      ...eye(RIGHT_EYE_X, 71, 8.4, 10.2),
      brow(72, 53.5, 91, 54.5, -5),
      ink(stroke(60, 87.5, 71, 85, 2.6, 4.4, 3.2)),
    ],
  },
  {
    mood: 'surprised',
    label: message('Surprised'),
    parts: [
      ...cheeks(),
      ...eye(LEFT_EYE_X, 71, 8, 9.8),
      ...eye(RIGHT_EYE_X, 71, 8, 9.8),
      brow(39, 54, 53, 53, -3.6),
      brow(75, 53, 89, 54, -3.6),
      ink(oval(64, 91, 5.4, 6.6)),
      { d: oval(64, 94.4, 3.2, 2.4), fill: '#FF8FA8' },
    ],
  },
  {
    mood: 'vibe',
    label: message('Vibing'),
    back: [{ d: stroke(17, 66, 111, 66, -50, 7), fill: '#E8EDF7' }],
    parts: [
      ...cheeks(),
      archedEye(LEFT_EYE_X),
      archedEye(RIGHT_EYE_X),
      smile(),
      ...pair({ d: oval(15, 74, 9, 15), fill: '#E8EDF7' }, { d: oval(13, 74, 5, 10), fill: '#39415E' }),
    ],
  },
  {
    mood: 'grumpy',
    label: message('Grumpy'),
    body: drop({ tip: [86, 16], left: 15.5, right: 112.5, belly: 78 }),
    parts: [
      ...cheeks(),
      ...eye(LEFT_EYE_X, 74, 7, 7.6),
      ...eye(RIGHT_EYE_X, 74, 7, 7.6),
      brow(36, 59, 56, 66, 0.6),
      brow(72, 66, 92, 59, 0.6),
      ink(stroke(55, 92, 73, 92, -5.4, 4.6, 3.6)),
    ],
  },
];
