/*
 * Turns a table of animals into finished drawings once, when the module loads. An entry holds only
 * what differs between animals; `hooded` adds the shared hood, the dark rim of the face opening
 * and the oval body that the face sits on. Ears come before the hood in `back`, so the hood covers
 * their bases, while trim is passed on as `shine`. Ears and trim are written in final coordinates,
 * but faces use those of the mascot without a costume and are shrunk to fit the opening.
 */
import { type Message, message } from '#/i18n/messages';
import {
  archedEye,
  cheeks,
  type Drawing,
  LEFT_EYE_X,
  laughingMouth,
  loweredEye,
  openEyes,
  RIGHT_EYE_X,
  smile,
} from './mascot';
import { type DrawnPart, type Fill, type HexColor, ink, linearGradient, pair, transformParts, white } from './paint';
import { oval, stroke } from './shapes';

interface Hood {
  mood: string;
  label: Message;
  /**
   * Passed through as the drawing's default colour id, so unlike `light` and `dark` it is not a
   * hex value.
   */
  color: string;
  light: HexColor;
  /**
   * Used twice: as the lower right end of the cloth gradient and as the flat rim around the face.
   */
  dark: HexColor;
  /** Drawn behind the hood, in the given fill. */
  ears?: (cloth: Fill) => DrawnPart[];
  /** Drawn on top of the hood. */
  trim: readonly DrawnPart[];
  /**
   * Placed for the full-size mascot, since `hooded` scales it by 0.84. An eye at (46.5, 71) lands
   * at about (49.3, 80.1), and the centre line x = 64 stays at 64.
   */
  face: readonly DrawnPart[];
}

/**
 * Symmetric about x = 64, with its top at y = 28. Ears must reach below that edge, or a gap shows
 * between them and the hood.
 */
const HOOD = 'M64 119C34 119 14.5 102 14.5 75C14.5 46 36 28 64 28C92 28 113.5 46 113.5 75C113.5 102 94 119 64 119Z';

/** The mascot in a hooded animal suit. */
function hooded({ mood, label, color, light, dark, ears, trim, face }: Hood): Drawing {
  // One gradient in box coordinates serves hood and ears, so an ear that is not mirrored continues
  // the hood's shading.
  const cloth = linearGradient(38, 12, 96, 116, light, dark);
  return {
    mood,
    label,
    color,
    back: [...(ears?.(cloth) ?? []), { d: HOOD, fill: cloth }, { d: oval(64, 82, 41, 32), fill: dark }],
    body: oval(64, 83, 38, 29),
    shine: trim,
    parts: transformParts(face, { x: 10.2, y: 20.5, scale: 0.84 }),
  };
}

/**
 * Shared by several hoods, which works because `transformParts` builds new parts and leaves these
 * unchanged.
 */
const FACE = [...cheeks(), ...openEyes(), smile()];
/** The small eyes of the animal suit, above the mascot's face. */
const beads = (apart: number, y: number, size = 3) =>
  [-1, 1].flatMap((side) => [
    ink(oval(64 + side * apart, y, size, size * 1.1)),
    white(oval(63.2 + side * apart, y - 1, 1)),
  ]);

/**
 * `beads` places both eyes itself instead of using `pair`, which would mirror the highlights too.
 * With 13 apart the eyes are at 51 and 77 and their highlights at 50.2 and 76.2, both to the left.
 */
export const HOODS: readonly Drawing[] = [
  {
    mood: 'cat',
    label: message('Cat'),
    color: 'mint',
    light: '#5B6484',
    dark: '#232A40',
    // The type of `cloth` is written out because the literal gets no type from `Hood` before `map`
    // passes it on. `pair` also mirrors the gradient, so its start at x = 38 becomes 90 for the
    // right ear.
    ears: (cloth: Fill) =>
      pair(
        { d: 'M19 60C19 44 22 28 28 15C29.6 11.6 33 11.4 35.4 14C42 21 48 28 54 36Z', fill: cloth },
        { d: 'M26 46C26.4 37 28.6 28 31.6 21.4C36 26 40 30.6 44 36Z', fill: '#FF9BC8' },
      ),
    trim: [...beads(13, 41), { d: 'M61 44.4L67 44.4L64 48Z', fill: '#FF9BC8' }],
    face: [
      ...cheeks(),
      ...openEyes(),
      ink(stroke(54, 84, 64, 84, 4.6, 4.2, 3.4)),
      ink(stroke(64, 84, 74, 84, 4.6, 4.2, 3.4)),
    ],
  },
  {
    mood: 'bear',
    label: message('Bear'),
    color: 'ember',
    light: '#C98A55',
    dark: '#7A4526',
    // The inner ear is one unit nearer the middle than the outer one. Mirroring keeps that: 32 and
    // 33 become 96 and 95.
    ears: (cloth: Fill) => pair({ d: oval(32, 33, 15), fill: cloth }, { d: oval(33, 34, 8.2), fill: '#F3C89A' }),
    trim: [...beads(14, 40), { d: oval(64, 44.4, 8, 5), fill: '#F3C89A' }, ink(oval(64, 42.6, 3.2, 2.2))],
    face: FACE,
  },
  {
    mood: 'bunny',
    label: message('Bunny'),
    color: 'rose',
    light: '#FFFFFF',
    dark: '#C3CCE0',
    // The tilt of -8 leans the ear's top outwards, and the mirrored copy gets +8, so the ears
    // spread apart.
    ears: (cloth: Fill) =>
      pair({ d: oval(46, 27, 10, 22, -8), fill: cloth }, { d: oval(46, 28, 4.8, 15, -8), fill: '#FF9BC8' }),
    trim: [...beads(12, 42), { d: oval(64, 46, 2.8, 2), fill: '#FF7BB0' }],
    face: [...cheeks(), archedEye(LEFT_EYE_X), archedEye(RIGHT_EYE_X), ...laughingMouth(83, 10, 12.5)],
  },
  {
    mood: 'fox',
    label: message('Fox'),
    color: 'citrus',
    light: '#FF9A4D',
    dark: '#D24A12',
    ears: (cloth: Fill) =>
      pair(
        { d: 'M16 62C15 44 19 27 26 13C27.6 9.6 31 9.6 33.6 12C42 20 50 29 56 38Z', fill: cloth },
        { d: 'M23 46C23.6 36 26 26.6 29.4 19.4C35 25 40 30.6 44.6 36.6Z', fill: '#3A1D12' },
      ),
    trim: [...beads(14, 42), ink(oval(64, 48, 3.2, 2.2))],
    face: [...cheeks(), ...openEyes(), smile(10, 6)],
  },
  {
    mood: 'frog',
    label: message('Frog'),
    color: 'coral',
    light: '#8BE86A',
    dark: '#2C8F3E',
    // The pupils are added after `pair`, at 37 and its mirror image 91, so that both highlights
    // stay on the left and the pupils lie over both whites.
    ears: (cloth: Fill) =>
      pair({ d: oval(37, 31, 15.6), fill: cloth }, white(oval(37, 29, 10.4))).concat(
        [37, 91].flatMap((x) => [ink(oval(x, 29, 6.4)), white(oval(x - 2, 26.6, 2.2))]),
      ),
    trim: [ink(stroke(54, 42, 74, 42, 3.4, 3, 2.2))],
    face: [...cheeks(), loweredEye(LEFT_EYE_X), loweredEye(RIGHT_EYE_X), smile()],
  },
  {
    mood: 'shark',
    label: message('Shark'),
    color: 'cyan',
    light: '#8FA6C8',
    dark: '#3F5478',
    // A single fin that leans to one side, hence no `pair`, which would add a second one facing
    // it.
    ears: (cloth: Fill) => [{ d: 'M46 34C48 21 58 11 74 7.4C77 7 78 9.4 77 11.4C73 20 75 28 82 36Z', fill: cloth }],
    trim: [
      ...beads(25, 45, 3.6),
      white(
        'M30 65L34 74L40.4 60.6L46 70L52.4 57L58 66.6L64 55.6L70 66.6L75.6 57L82 70L87.6 60.6L94 74L98 65C92 55 78 50.4 64 50.4C50 50.4 36 55 30 65Z',
      ),
    ],
    face: FACE,
  },
  {
    mood: 'panda',
    label: message('Panda'),
    color: 'lime',
    light: '#FFFFFF',
    dark: '#B9C3D9',
    // Ignores the cloth, as these ears are darker than the hood. The gradient follows the mirrored
    // ear, running from (106, 20) to (86, 46).
    ears: () => pair({ d: oval(32, 33, 14), fill: linearGradient(22, 20, 42, 46, '#4A5476', '#151A2B') }),
    trim: [
      ...pair({ d: oval(49, 42, 6, 4.6, -36), fill: '#262C3D' }),
      white(oval(50, 41.4, 1.7)),
      white(oval(78, 41.4, 1.7)),
      ink(oval(64, 46, 2.8, 2)),
    ],
    face: [...cheeks(), loweredEye(LEFT_EYE_X), loweredEye(RIGHT_EYE_X), smile(7, 5)],
  },
  {
    mood: 'penguin',
    label: message('Penguin'),
    color: 'azure',
    light: '#4A5A8C',
    dark: '#151D3A',
    trim: [
      ...pair(white(oval(48.6, 41.4, 7.4, 6.4, -20), 0.95)),
      ...beads(15, 41),
      {
        d: 'M55 44C58 41 70 41 73 44C71 49 67 52.4 64 52.4C61 52.4 57 49 55 44Z',
        fill: linearGradient(0, 42, 0, 53, '#FFD65A', '#F2901A'),
      },
    ],
    face: [...cheeks(), archedEye(LEFT_EYE_X), archedEye(RIGHT_EYE_X), smile()],
  },
  {
    mood: 'dragon',
    label: message('Dragon'),
    color: 'citrus',
    light: '#B08CFF',
    dark: '#5A2FB8',
    // The horns are paired, but the crest is already symmetric about x = 64 and is added once.
    ears: () => [
      ...pair({
        d: 'M33 42C25 34 22 24 25 15C26 12.6 28.6 12.6 30 14.6C35 22 42 28 50 32Z',
        fill: linearGradient(24, 12, 44, 42, '#FFF0BE', '#E8A228'),
      }),
      { d: 'M50 32C51 22 57 13 64 7C71 13 77 22 78 32Z', fill: linearGradient(0, 7, 0, 32, '#FFB35C', '#E8552C') },
    ],
    trim: [...beads(16, 41, 3.4), ink(oval(60.4, 46.6, 1.3)), ink(oval(67.6, 46.6, 1.3))],
    face: [...cheeks(), ...openEyes(), ...laughingMouth(83, 10, 12.5)],
  },
  {
    mood: 'unicorn',
    label: message('Unicorn'),
    color: 'violet',
    light: '#FFFFFF',
    dark: '#D3C4F0',
    // Only the ears belong behind the hood. The mane and horn are in `trim` because their lower
    // parts lie below the hood's top edge and would be covered here.
    ears: (cloth: Fill) => [
      ...pair(
        { d: 'M27 50C24 38 26 27 31 18.6C32.4 16.4 35 16.4 36.8 18.4C42 24 47 30 50 36Z', fill: cloth },
        { d: 'M31 40C30.4 33 31.6 28 33.8 24C37.6 28 40.6 32 43 36Z', fill: '#FF9BC8' },
      ),
    ],
    trim: [
      {
        d: 'M60 31C50 26 40 30 35 39C32 45 35 50 40 48C47 45 54 42 61 40Z',
        fill: linearGradient(36, 46, 60, 30, '#6FD3FF', '#B08CFF'),
      },
      {
        d: 'M68 31C78 26 88 30 93 39C96 45 93 50 88 48C81 45 74 42 67 40Z',
        fill: linearGradient(68, 30, 92, 46, '#FF9BC8', '#FFD65A'),
      },
      {
        d: 'M55.6 37L62.6 6C63 4.4 65 4.4 65.4 6L72.4 37Q64 41 55.6 37Z',
        fill: linearGradient(56, 6, 72, 38, '#FFF3B8', '#F2A01A'),
      },
      { d: stroke(58.4, 28, 69, 24, 1, 2), fill: '#D98310', opacity: 0.7 },
      { d: stroke(60.4, 19, 67, 16.4, 0.6, 1.8), fill: '#D98310', opacity: 0.7 },
    ],
    face: [...cheeks(), ...openEyes(), smile()],
  },
].map(hooded);
