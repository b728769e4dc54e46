/*
 * Describes the six classic moods of the mascot as lists of painted paths. The body and its shine
 * are exported separately because they are the same for each mood, so a drawing holds only its
 * face. Helpers build the eyes and ink strokes, and the shared cheeks open every face list, ahead
 * of the features that follow them.
 */
import { heart, laugh, oval, stroke, tongue } from './shapes';

/** A path and its paint. 'body' is shaded in the mascot's colour, 'light' and 'dark' are that colour's own tones. */
export interface DrawnPart {
  d: string;
  fill: string;
  opacity?: number;
}

/**
 * `style` and `mood` together identify a drawing, so the pair should stay unique within
 * `DRAWINGS`.
 */
export interface Drawing {
  style: string;
  mood: string;
  label: string;
  group: 'dorby' | 'styles';
  /** What stands behind the body. */
  back?: readonly DrawnPart[];
  face: readonly DrawnPart[];
}

const INK = '#071019';

/** A drop that rests on the ground, its tip blown to the right. */
export const BODY =
  'M86 10.5C90 7.6 94.2 11.2 92.6 15.8C88.6 28.4 107 44 107 71.6C107 96.6 88.4 112 63.6 112C38.6 112 21 96.4 21 72.8' +
  'C21 50.6 35.4 41.2 52.4 33.4C66.4 27 75.6 18 86 10.5z';

export const SHINE: readonly DrawnPart[] = [
  { d: oval(41, 52, 10.5, 5.4, -38), fill: '#FFFFFF', opacity: 0.55 },
  { d: oval(54.5, 41.4, 2.8, 2.2, -30), fill: '#FFFFFF', opacity: 0.75 },
];

/**
 * Centred 27 units either side of x = 64. The same two objects are spread into every face, so
 * changing one in place would affect all moods.
 */
const CHEEKS: readonly DrawnPart[] = [
  { d: oval(37, 82, 7.2, 4.6), fill: '#FF6F92', opacity: 0.55 },
  { d: oval(91, 82, 7.2, 4.6), fill: '#FF6F92', opacity: 0.55 },
];

/**
 * The size is fixed and highlights use absolute offsets. For the eye at (49, 69) the large one
 * lands at (47.1, 66) and the small one at (51, 72.4). Both eyes use the same offsets, so the
 * light comes from one side.
 */
const eye = (x: number, y: number): DrawnPart[] => [
  { d: oval(x, y, 6.6, 8), fill: INK },
  { d: oval(x - 1.9, y - 3, 2.5), fill: '#FFFFFF' },
  { d: oval(x + 2, y + 3.4, 1.3), fill: '#FFFFFF', opacity: 0.8 },
];
const ink = (d: string): DrawnPart => ({ d, fill: INK });

/**
 * Keep the arguments of `laugh` and `tongue` identical within a face, as in `joy`, since the
 * tongue is shaped to fit that mouth. Eyes sit at equal distances from x = 64: 49 and 79 for open
 * ones, 48.5 and 79.5 for the arcs and hearts.
 */
export const DRAWINGS: readonly Drawing[] = [
  {
    style: 'classic',
    mood: 'happy',
    label: 'Happy',
    group: 'dorby',
    face: [...CHEEKS, ...eye(49, 69), ...eye(79, 69), ink(stroke(56, 81.5, 72, 81.5, 6.4, 4.2, 3.4))],
  },
  {
    style: 'classic',
    mood: 'joy',
    label: 'Joy',
    group: 'dorby',
    face: [
      ...CHEEKS,
      ink(stroke(41.5, 71, 55.5, 71, -7.5, 4.8, 3.8)),
      ink(stroke(72.5, 71, 86.5, 71, -7.5, 4.8, 3.8)),
      ink(laugh(64, 80, 11.5, 15)),
      { d: tongue(64, 80, 11.5, 15), fill: '#FF8FA8' },
    ],
  },
  {
    style: 'classic',
    mood: 'wink',
    label: 'Wink',
    group: 'dorby',
    face: [
      ...CHEEKS,
      ...eye(49, 69),
      ink(stroke(72, 70, 87, 69, -5.5, 4.8, 3.6)),
      ink(stroke(55, 81, 73, 80, 7, 4.2, 3.4)),
    ],
  },
  {
    style: 'classic',
    mood: 'love',
    label: 'Love',
    group: 'dorby',
    face: [
      ...CHEEKS,
      { d: heart(48.5, 69, 17), fill: '#FF4F7A' },
      { d: oval(44.6, 65, 2.6, 1.9, -30), fill: '#FFFFFF', opacity: 0.8 },
      { d: heart(79.5, 69, 17), fill: '#FF4F7A' },
      { d: oval(75.6, 65, 2.6, 1.9, -30), fill: '#FFFFFF', opacity: 0.8 },
      ink(stroke(55.5, 82, 72.5, 82, 7, 4.2, 3.4)),
    ],
  },
  {
    style: 'classic',
    mood: 'calm',
    label: 'Calm',
    group: 'dorby',
    face: [
      ...CHEEKS,
      ink(stroke(41.5, 68, 55.5, 68, 5, 4.6, 3.6)),
      ink(stroke(72.5, 68, 86.5, 68, 5, 4.6, 3.6)),
      ink(stroke(58, 83, 70, 83, 4, 4, 3.2)),
    ],
  },
  {
    style: 'classic',
    mood: 'cool',
    label: 'Cool',
    group: 'dorby',
    face: [
      ...CHEEKS,
      ink(
        'M33 59.5H95V64C95 74 91 78.5 82 78.5C73 78.5 69 73.6 67.4 66.4H60.6C59 73.6 55 78.5 46 78.5C37 78.5 33 74 33 64z',
      ),
      { d: 'M40 64L47 64L42 73z', fill: '#FFFFFF', opacity: 0.7 },
      { d: 'M74 64L81 64L76 73z', fill: '#FFFFFF', opacity: 0.7 },
      ink(stroke(58, 86, 73, 84.5, 5, 4, 3.2)),
    ],
  },
];
