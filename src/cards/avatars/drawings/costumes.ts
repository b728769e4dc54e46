/*
 * Defines the costume drawings that the catalogue turns into icons of the style "film". Each entry
 * combines face helpers from the mascot module with its own paths, and `iconOf` then puts them
 * together as background, back, body, shine and parts, and repeats the result for each mascot
 * colour. Hats are drawn upright around their own origin, and `worn` places and tilts them as one
 * unit. Fixed hex colours look the same in each mascot colour, while the names 'light' and 'dark'
 * are replaced by the tones of the current one.
 */
import { message } from '#/i18n/messages';
import {
  archedEye,
  BODY,
  cheeks,
  type Drawing,
  eye,
  LEFT_EYE_X,
  laughingMouth,
  loweredEye,
  openEyes,
  RIGHT_EYE_X,
  roundHead,
  smile,
} from './mascot';
import { type DrawnPart, INK, ink, linearGradient, pair, transformParts, white } from './paint';
import { box, oval, sparkle, star, stroke } from './shapes';

/**
 * A vertical gradient, as both x values are 0. `top` and `bottom` should match the height of the
 * path it fills, in that path's own coordinates. The detective's lens is centred at y = 77 with
 * radius 19.5, so it spans 57.5 to 96.5 and gets `gold(58, 97)`. Inside `worn` the numbers are
 * relative to the hat's origin instead, which is why the crown uses `gold(-36, 6)`.
 */
const gold = (top: number, bottom: number) => linearGradient(0, top, 0, bottom, '#FFE98A', '#F2A01A');

/** Puts a hat, which is drawn upright, on the head at an angle. */
const worn = (parts: readonly DrawnPart[], tilt = 8) => transformParts(parts, { x: 65, y: 48, tilt });

/**
 * One kernel made of three overlapping ovals, with the lightest one last so that it lies on top.
 * All offsets and radii scale with `size`: for (19, 93, 8) the ovals are centred at (15, 94.6),
 * (23, 95.4) and (19.4, 90.2), with radii 4.96, 4.8 and 5.28. The kernels must come before the
 * bucket in the list of parts, because the bucket's path, drawn later, covers their lower halves
 * and makes them look as if they were inside it.
 */
const popcorn = (x: number, y: number, size: number): DrawnPart[] => [
  { d: oval(x - size * 0.5, y + size * 0.2, size * 0.62), fill: '#F7DFA0' },
  { d: oval(x + size * 0.5, y + size * 0.3, size * 0.6), fill: '#F3D284' },
  { d: oval(x + size * 0.05, y - size * 0.35, size * 0.66), fill: '#FFF6DA' },
];

/**
 * Parts are painted in list order, so hats and glasses follow the face they cover. `mood` becomes
 * part of the avatar key: it must be unique here and use only lower-case letters and digits, at
 * most 24. `color` names the colour that is moved to the front and so becomes the default. Without
 * `body` or `shine` the standard ones are used; an empty `shine` removes it. Only `body` gets the
 * mascot's shading, which is why the ninja puts `BODY` in `back` as the suit and uses `body` for
 * the face opening.
 */
export const COSTUMES: readonly Drawing[] = [
  {
    mood: 'cinema',
    label: message('3D Glasses'),
    color: 'citrus',
    parts: [
      ...cheeks(93, 33),
      { d: stroke(18, 66, 110, 66, 0, 6), fill: '#E8EDF7' },
      { d: box(25, 55, 36, 27, 7), fill: '#FFFFFF' },
      { d: box(67, 55, 36, 27, 7), fill: '#FFFFFF' },
      { d: 'M58 59L70 59L70 70Q64 65 58 70Z', fill: '#FFFFFF' },
      { d: box(29.5, 59.5, 27, 18, 4), fill: linearGradient(30, 60, 56, 78, '#FF6B81', '#E0193F') },
      { d: box(71.5, 59.5, 27, 18, 4), fill: linearGradient(72, 60, 98, 78, '#4FE3FF', '#0A7BE0') },
      white('M33 62L42 62L35 75L33 75Z', 0.45),
      white('M75 62L84 62L77 75L75 75Z', 0.45),
      ...laughingMouth(90, 11, 14),
    ],
  },
  {
    mood: 'popcorn',
    label: message('Popcorn'),
    color: 'coral',
    parts: [
      ...cheeks(74),
      archedEye(LEFT_EYE_X, 63),
      archedEye(RIGHT_EYE_X, 63),
      ...laughingMouth(70, 10, 12.5),
      ...popcorn(19, 93, 8),
      ...popcorn(33, 95, 7.4),
      ...popcorn(109, 93, 8),
      ...popcorn(95, 95, 7.4),
      ...popcorn(47, 98, 7.4),
      ...popcorn(81, 98, 7.4),
      ...popcorn(64, 99, 7.8),
      { d: 'M11 97Q64 111 117 97L108 130L20 130Z', fill: linearGradient(0, 100, 0, 128, '#FFFFFF', '#CDD5E6') },
      ...[-40.5, -13.4, 13.4, 40.5].map(
        (x): DrawnPart => ({
          d: `M${64 + x - 6.8} ${105.5 - Math.abs(x) * 0.055}L${64 + x + 6.8} ${105.5 - Math.abs(x) * 0.055}L${64 + x * 0.86 + 5.8} 130L${64 + x * 0.86 - 5.8} 130Z`,
          fill: linearGradient(0, 100, 0, 128, '#FF4763', '#C4143C'),
        }),
      ),
    ],
  },
  {
    mood: 'wizard',
    label: message('Wizard'),
    color: 'mint',
    body: roundHead(40),
    parts: [
      ...cheeks(),
      ...openEyes(74),
      smile(8, 6, 86),
      ...worn([
        { d: oval(0, 4, 45, 9.5), fill: linearGradient(-40, 0, 40, 10, '#5B45C9', '#2B1E78') },
        {
          d: 'M-29 2C-21 -10 -15 -23 -8 -32C-2 -40 13 -43 23 -36C27 -33 25 -28 21 -29C16 -30 13.5 -27.5 15 -23C17 -15 23 -7 29 2C16 8.5 -16 8.5 -29 2Z',
          fill: linearGradient(-14, -34, 18, 6, '#8B74FF', '#3A2A9E'),
        },
        { d: 'M-29 2C-16 8.5 16 8.5 29 2L24.4 -4.6C13 1 -13 1 -24.6 -4.4Z', fill: gold(-6, 7) },
        { d: star(-5, -14, 6.4), fill: '#FFE27A' },
        { d: sparkle(9, -27, 5), fill: '#FFE27A' },
        { d: oval(11, -10, 1.7), fill: '#FFE27A' },
      ]),
    ],
  },
  {
    mood: 'pirate',
    label: message('Pirate'),
    color: 'ember',
    body: roundHead(34),
    parts: [
      ...cheeks(88),
      ...eye(LEFT_EYE_X, 74),
      smile(10, 7.4, 87),
      ink(stroke(60, 58, 108, 74, -3, 3)),
      ink('M71 66C78 62.6 88 63.6 93 68.6C93 80 88.6 85 81.5 85C74.6 85 71 78 71 66Z'),
      { d: 'M104 50C112 46 121 50 123 56C117 55 112 57 108 59Z', fill: '#B3133A' },
      { d: 'M104 54C112 56 118 64 117 71C112 66 107 64 102 63Z', fill: '#C81E46' },
      {
        d: 'M19.4 62C21 42 40 29.5 64 29.5C88 29.5 107 42 108.6 62C97 53.6 82 50 64 50C46 50 31 53.6 19.4 62Z',
        fill: linearGradient(40, 30, 84, 62, '#FF5C78', '#C81E46'),
      },
      white(oval(45, 42, 3.4), 0.9),
      white(oval(64, 38, 3.4), 0.9),
      white(oval(83, 42, 3.4), 0.9),
      white(oval(32, 50, 2.8), 0.9),
      white(oval(96, 50, 2.8), 0.9),
    ],
  },
  {
    mood: 'cowboy',
    label: message('Cowboy'),
    color: 'lime',
    body: roundHead(40),
    parts: [
      ...cheeks(),
      ...eye(LEFT_EYE_X, 74),
      archedEye(RIGHT_EYE_X, 76),
      smile(9, 7, 86),
      ...worn(
        [
          {
            d: 'M-54 -9C-56 -14 -51 -17 -47 -13C-40 -5 -30 -3 -26 -3L26 -3C30 -3 40 -5 47 -13C51 -17 56 -14 54 -9C48 5 28 11 0 11C-28 11 -48 5 -54 -9Z',
            fill: linearGradient(-40, -10, 30, 12, '#B9763F', '#6E3A1C'),
          },
          {
            d: 'M-27 0C-27 -14 -24 -33 -13 -35C-7 -36 -4 -32 0 -32C4 -32 7 -36 13 -35C24 -33 27 -14 27 0C14 5 -14 5 -27 0Z',
            fill: linearGradient(-16, -34, 18, 4, '#D9935A', '#8A4B25'),
          },
          { d: 'M-27 0C-14 5 14 5 27 0L26.6 -7C14 -2 -14 -2 -26.6 -7Z', fill: '#4A2410' },
          { d: star(0, -3.4, 5.6), fill: '#FFD65A' },
        ],
        6,
      ),
    ],
  },
  {
    mood: 'detective',
    label: message('Detective'),
    color: 'azure',
    body: roundHead(40),
    parts: [
      ...cheeks(90),
      ...eye(LEFT_EYE_X, 75),
      ink(stroke(55, 93, 66, 92, 2.6, 4.2, 3.4)),
      ...worn(
        [
          { d: oval(0, 4, 46, 9), fill: linearGradient(-40, 0, 40, 10, '#59627A', '#262C3D') },
          {
            d: 'M-30 2C-30 -12 -28 -31 -15 -33C-8 -34 -5 -30 0 -30C5 -30 8 -34 15 -33C28 -31 30 -12 30 2C16 8 -16 8 -30 2Z',
            fill: linearGradient(-16, -34, 18, 6, '#7E89A6', '#3A4258'),
          },
          { d: 'M-30 2C-16 8 16 8 30 2L29.8 -6C16 0 -16 0 -29.8 -6Z', fill: '#1A1F2D' },
        ],
        -6,
      ),
      { d: stroke(95, 91, 106, 103, 0, 7.4), fill: '#7A4526' },
      { d: oval(83, 77, 19.5), fill: gold(58, 97) },
      { d: oval(83, 77, 15.5), fill: '#DDF6FF' },
      ...eye(83, 77, 10.4, 12),
    ],
  },
  {
    mood: 'ninja',
    label: message('Ninja'),
    color: 'rose',
    back: [
      { d: 'M103 48C110 42 118 42 122 47C116 48 110 52 106 57Z', fill: '#B3133A' },
      { d: 'M103 51C112 53 119 60 119.6 70C114 65 108 61 102 60Z', fill: '#D8244C' },
      { d: BODY, fill: linearGradient(40, 30, 90, 110, '#4A5476', '#151A2B') },
      {
        d: 'M22.5 55C29 45 40 40 50.5 35.5C70 38 92 42 104.6 52.6L106.6 58.6C84 46 48 46 19.4 63Z',
        fill: linearGradient(24, 40, 104, 60, '#FF5C78', '#B3133A'),
      },
    ],
    body: 'M64 88C42 88 24 87 24 75C24 62 42 58.5 64 58.5C86 58.5 104 62 104 75C104 87 86 88 64 88Z',
    shine: [white(oval(70, 25.5, 7, 2.2, -34), 0.2)],
    parts: [
      ...eye(LEFT_EYE_X, 74, 6.8, 7.8),
      ...eye(RIGHT_EYE_X, 74, 6.8, 7.8),
      ink(stroke(36, 62.6, 55, 67, 0, 4.4, 3.2)),
      ink(stroke(73, 67, 92, 62.6, 0, 4.4, 3.2)),
    ],
  },
  {
    mood: 'vampire',
    label: message('Vampire'),
    color: 'violet',
    back: pair(
      { d: 'M64 128L18 128C18 106 13 78 5 54C21 58 34 68 44 88L64 96Z', fill: '#1B1F33' },
      {
        d: 'M64 128L25 128C25 108 19 82 12 61C25 66 36 76 44 92L64 100Z',
        fill: linearGradient(10, 64, 30, 126, '#FF3B5C', '#8E0E2E'),
      },
    ),
    parts: [
      ...cheeks(),
      ...openEyes(73),
      ink(stroke(38, 57.5, 53, 59.5, -2.4, 3.8, 2.8)),
      ink(stroke(75, 59.5, 90, 57.5, -2.4, 3.8, 2.8)),
      white('M53.8 87.4L61 89.6L56.8 97.6Z'),
      white('M67 89.6L74.2 87.4L71.2 97.6Z'),
      smile(12, 5, 86),
    ],
  },
  {
    mood: 'hero',
    label: message('Hero'),
    color: 'cyan',
    parts: [
      ...cheeks(92),
      {
        d: 'M17.8 70C30 56 50 55 64 62C78 55 98 56 110.4 70C108 84 96 88 84 87C74 86 69 80 64 80C59 80 54 86 44 87C32 88 20 84 17.8 70Z',
        fill: linearGradient(30, 56, 96, 88, '#FF5C78', '#B3133A'),
      },
      white(oval(LEFT_EYE_X, 72, 10, 10.6)),
      white(oval(RIGHT_EYE_X, 72, 10, 10.6)),
      ...eye(LEFT_EYE_X + 1, 72.5, 6.6, 8),
      ...eye(RIGHT_EYE_X - 1, 72.5, 6.6, 8),
      smile(9, 6, 92),
    ],
  },
  {
    mood: 'royal',
    label: message('Royal'),
    color: 'violet',
    body: roundHead(40),
    parts: [
      ...cheeks(),
      loweredEye(LEFT_EYE_X, 73),
      loweredEye(RIGHT_EYE_X, 73),
      smile(7, 5.6, 86),
      ...worn(
        [
          {
            d: 'M-29 2L-34 -25C-34.5 -28 -31 -29.6 -29 -27.4L-17 -15L-3 -35C-1.6 -37 1.6 -37 3 -35L17 -15L29 -27.4C31 -29.6 34.5 -28 34 -25L29 2C16 7.6 -16 7.6 -29 2Z',
            fill: gold(-36, 6),
          },
          { d: oval(0, -3, 4.4, 5), fill: '#FF4F7A' },
          { d: oval(-17, -5.4, 3, 3.4), fill: '#3CC8FF' },
          { d: oval(17, -5.4, 3, 3.4), fill: '#3CC8FF' },
          white(oval(-1.4, -4.8, 1.4), 0.8),
        ],
        7,
      ),
    ],
  },
  {
    mood: 'robot',
    label: message('Robot'),
    color: 'frost',
    body: roundHead(34),
    back: [
      { d: stroke(64, 34, 64, 16, 0, 4.4), fill: '#8A97B0' },
      { d: oval(64, 13, 7), fill: 'light' },
      ...pair({ d: box(8, 62, 16, 26, 6), fill: '#8A97B0' }),
    ],
    parts: [
      { d: box(27, 52, 74, 46, 17), fill: linearGradient(0, 52, 0, 98, '#1A2233', INK) },
      { d: box(41, 63, 10, 16, 5), fill: '#52EDFF' },
      { d: box(77, 63, 10, 16, 5), fill: '#52EDFF' },
      { d: stroke(56, 82, 72, 82, 5, 4.2), fill: '#52EDFF' },
      white('M36 58L50 55.4L40 70L32 74C32 66 32 60 36 58Z', 0.12),
    ],
  },
  {
    mood: 'alien',
    label: message('Alien'),
    color: 'lime',
    body: roundHead(34),
    back: [
      { d: stroke(50, 42, 38, 19, -5, 4.6), fill: 'dark' },
      { d: stroke(78, 42, 90, 19, 5, 4.6), fill: 'dark' },
      { d: oval(37, 16, 7), fill: 'light' },
      { d: oval(91, 16, 7), fill: 'light' },
    ],
    parts: [
      ink(oval(43.5, 70, 12, 16, -24)),
      ink(oval(84.5, 70, 12, 16, 24)),
      white(oval(39, 63, 4.4, 3.4, -40), 0.9),
      white(oval(80, 63, 4.4, 3.4, -40), 0.9),
      white(oval(47, 78, 2), 0.6),
      white(oval(88, 78, 2), 0.6),
      smile(6, 4.4, 92),
    ],
  },
  {
    mood: 'astronaut',
    label: message('Astronaut'),
    color: 'ember',
    back: [
      { d: stroke(90, 34, 96, 18, 0, 3.6), fill: '#9AA6BE' },
      { d: oval(97, 16, 4.8), fill: '#FF4F6D' },
      ...pair({ d: box(6, 60, 18, 30, 7), fill: linearGradient(0, 60, 0, 90, '#B9C3D6', '#6E7B96') }),
      { d: oval(64, 70, 51, 48.5), fill: linearGradient(30, 24, 96, 112, '#FFFFFF', '#A9B5CC') },
      { d: oval(64, 74, 43, 37.5), fill: '#1B2338' },
    ],
    body: oval(64, 75, 39.4, 34.4),
    shine: [],
    parts: [
      ...transformParts([...cheeks(), ...openEyes(), ...laughingMouth(83, 9.4, 12)], { x: 9, y: 15, scale: 0.86 }),
      white('M29.6 64C32.6 52 42 44.6 55 43C46 48.6 38 56 34.8 67C33.6 70 29 67.6 29.6 64Z', 0.5),
      white(oval(33, 75.6, 2.2, 3), 0.5),
    ],
  },
  {
    mood: 'monster',
    label: message('Monster'),
    color: 'lime',
    back: pair({ d: box(8, 74, 16, 9, 3), fill: '#8A97B0' }, { d: box(6, 70, 6, 17, 2.6), fill: '#B9C3D6' }),
    body: 'M64 114C37 114 18 102 18 78L18 44C18 32 24 26 36 26L92 26C104 26 110 32 110 44L110 78C110 102 91 114 64 114Z',
    shine: [],
    parts: [
      ...cheeks(88),
      ...openEyes(74),
      {
        d: 'M16 52L16 38C16 24 24 17 38 17L90 17C104 17 112 24 112 38L112 52L103 44L95 53L85 43L75 52L64 43L53 52L43 43L33 53L25 44Z',
        fill: linearGradient(40, 17, 80, 54, '#3A4258', '#10141F'),
      },
      ink(stroke(52, 90, 76, 90, 4.4, 4.2, 3.4)),
      ink(stroke(58, 87.5, 57, 96, 0, 2.4)),
      ink(stroke(70, 87.5, 71, 96, 0, 2.4)),
      white(oval(38, 27, 9, 3, -8), 0.22),
    ],
  },
  {
    mood: 'artist',
    label: message('Artist'),
    color: 'frost',
    body: roundHead(40),
    parts: [
      ...cheeks(86),
      loweredEye(LEFT_EYE_X, 72),
      ...eye(RIGHT_EYE_X, 72),
      smile(4.4, 3, 98),
      ink(
        'M64 87C59 82 52 83 47 87.6C44.6 89.8 41 89 40 86.4C39.4 93 46 95.6 52 94.4C57.4 93.4 61 91.6 64 89.6C67 91.6 70.6 93.4 76 94.4C82 95.6 88.6 93 88 86.4C87 89 83.4 89.8 81 87.6C76 83 69 82 64 87Z',
      ),
      ...worn(
        [
          { d: stroke(-2, -24, 2, -34, 1, 4.4), fill: '#B3133A' },
          {
            d: 'M-38 4C-50 -2 -48 -20 -28 -25C-8 -30 30 -27 42 -13C50 -3 40 4 30 5C14 -1 -14 -2 -38 4Z',
            fill: linearGradient(-30, -26, 30, 6, '#FF5C78', '#B3133A'),
          },
          {
            d: 'M-38.6 3.6C-14 -3.6 14 -2.6 30.6 5C13 3.6 -13 3.8 -34 9.6C-36.6 10.2 -39.6 5.4 -38.6 3.6Z',
            fill: '#7E0C28',
          },
        ],
        -9,
      ),
    ],
  },
];
