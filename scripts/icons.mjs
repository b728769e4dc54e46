// Defines the icon set. `node scripts/icons.mjs` generates src/ui/icons/iconPaths.ts.
// Outlines come from Lucide where one fits. Solid shapes with cut-outs are constructed here, since Lucide only has
// strokes. Each icon becomes one path of absolute M, L, C, Q and Z commands in a square of 24 units.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { normalizePathData } from './normalizePathData.mjs';
import { root } from './prepare.mjs';

const lucideFile = join(root, 'node_modules/@iconify-json/lucide/icons.json');
const { icons: lucideIcons, aliases } = JSON.parse(readFileSync(lucideFile, 'utf8'));

/** Returns the lines and shapes of a Lucide icon as path data, in drawing order. */
function lucideParts(name) {
  const { body } = lucideIcons[aliases[name]?.parent ?? name];
  return [...body.matchAll(/<(\w+) ([^>]*)\/>/g)].flatMap(([, tag, attributes]) => {
    const value = (key) => new RegExp(`\\b${key}="(.*?)"`).exec(attributes)?.[1];
    const n = (key) => Number(value(key) ?? 0);
    if (tag === 'path') return normalizePathData(value('d')).split(/(?=M)/);
    if (tag === 'circle') return disc(n('cx'), n('cy'), n('r'));
    if (tag === 'rect') return box(n('x'), n('y'), n('width'), n('height'), n('rx'));
    throw new Error(`${name} has a ${tag}`);
  });
}

const lucide = (name) => lucideParts(name).join(' ');
/** A Lucide icon as a filled shape. */
const filled = (name, part = 0) => `${lucideParts(name)[part]}z`;

// Filled shapes. A shape inside another is cut out of it.

const disc = (x, y, r) => `M${x - r} ${y}a${r} ${r} 0 1 1 ${2 * r} 0a${r} ${r} 0 1 1 ${-2 * r} 0z`;
const box = (x, y, width, height, r) =>
  shape([x, y, r], [x + width, y, r], [x + width, y + height, r], [x, y + height, r]);

/** A polygon. Each corner is [x, y, radius]. */
function shape(...corners) {
  const steps = corners.map(([x, y, r = 0], i) => {
    const towards = ([tx, ty]) => {
      const length = Math.hypot(tx - x, ty - y);
      return [(tx - x) / length, (ty - y) / length];
    };
    const [ax, ay] = towards(corners.at(i - 1));
    const [bx, by] = towards(corners[(i + 1) % corners.length]);
    if (r === 0) return `L${x} ${y}`;
    const cut = r / Math.tan(Math.acos(ax * bx + ay * by) / 2);
    const sweep = ax * by - ay * bx < 0 ? 1 : 0;
    return `L${x + ax * cut} ${y + ay * cut}A${r} ${r} 0 0 ${sweep} ${x + bx * cut} ${y + by * cut}`;
  });
  return `M${steps.join('').slice(1)}z`;
}

/** The outline of a stroke through `points`, with round ends. */
function stroke(width, ...points) {
  const half = width / 2;
  const side = (list) => {
    const normals = list.slice(1).map(([x, y], i) => {
      const [px, py] = list[i];
      const length = Math.hypot(x - px, y - py);
      return [(y - py) / length, (px - x) / length];
    });
    return list.map(([x, y], i) => {
      const [ax, ay] = normals[Math.max(0, i - 1)];
      const [bx, by] = normals[Math.min(i, normals.length - 1)];
      const reach = half / (1 + ax * bx + ay * by);
      return `${x + (ax + bx) * reach} ${y + (ay + by) * reach}`;
    });
  };
  const there = side(points);
  const back = side([...points].reverse());
  const cap = (to) => `A${half} ${half} 0 0 1 ${to}`;
  return `M${there.join('L')}${cap(back[0])}L${back.slice(1).join('L')}${cap(there[0])}z`;
}

/** A mouth: the lower arc of a ring around (x, y), with round ends. */
function smile(x, y, r, halfWidth, width) {
  const half = width / 2;
  const drop = Math.sqrt(r * r - halfWidth * halfWidth);
  const at = (radius, side) => `${x + (side * halfWidth * radius) / r} ${y + (drop * radius) / r}`;
  return (
    `M${at(r + half, 1)}A${r + half} ${r + half} 0 0 1 ${at(r + half, -1)}A${half} ${half} 0 0 1 ${at(r - half, -1)}` +
    `A${r - half} ${r - half} 0 0 0 ${at(r - half, 1)}A${half} ${half} 0 0 1 ${at(r + half, 1)}z`
  );
}

const exclamation = (top, length) => stroke(2.2, [12, top], [12, top + length]) + disc(12, top + length + 3.9, 1.3);

const plus = (x, y, arm, half) => {
  const r = half - 0.01;
  const quarter = (sx, sy, [ax, ay], [bx, by], [cx, cy]) => [
    [x + sx * ax, y + sy * ay, r],
    [x + sx * bx, y + sy * by, 0.2],
    [x + sx * cx, y + sy * cy, r],
  ];
  const tall = [half, arm];
  const inner = [half, half];
  const wide = [arm, half];
  return shape(
    ...quarter(1, -1, tall, inner, wide),
    ...quarter(1, 1, wide, inner, tall),
    ...quarter(-1, 1, tall, inner, wide),
    ...quarter(-1, -1, wide, inner, tall),
  );
};

const drawings = {
  // Lines
  arrowDownUp: lucide('arrow-down-up'),
  arrowUpRight: lucide('arrow-up-right'),
  atSign: lucide('at-sign'),
  audioLines: 'M4 10v4M8 6.5v11M12 3v18M16 7v10M20 10v4',
  bookmarkMinus: lucide('bookmark-minus'),
  bookmarkPlus: lucide('bookmark-plus'),
  captionsOff: lucide('captions-off'),
  check: lucide('check'),
  checkCircle: lucide('circle-check'),
  chevronDown: lucide('chevron-down'),
  chevronLeft: lucide('chevron-left'),
  chevronRight: lucide('chevron-right'),
  chevronUp: lucide('chevron-up'),
  circle: lucide('circle'),
  circleQuestionMark: lucide('circle-question-mark'),
  cloudDownload: lucide('cloud-download'),
  cloudOff: lucide('cloud-off'),
  cloudUpload: lucide('cloud-upload'),
  copy: lucide('copy'),
  cpu: lucide('cpu'),
  delete: lucide('delete'),
  download: lucide('arrow-down-to-line'),
  ear: lucide('ear'),
  externalLink: lucide('external-link'),
  eyeOff: lucide('eye-off'),
  fastForward: lucide('fast-forward'),
  fileText: lucide('file-text'),
  globe: lucide('globe'),
  hardDrive: lucide('hard-drive'),
  headphones: lucide('headphones'),
  imagePlus: lucide('image-plus'),
  inbox: lucide('inbox'),
  keyRound: lucide('key-round'),
  layers: lucide('layers'),
  lightbulb: lucide('lightbulb'),
  link2: lucide('link-2'),
  list: lucide('list'),
  listChecks: lucide('list-checks'),
  logIn: lucide('log-in'),
  logOut: lucide('log-out'),
  maximize2: lucide('maximize'),
  messageSquarePlus: lucide('message-square-plus'),
  messageSquareReply: lucide('message-square-reply'),
  minimize2: lucide('minimize'),
  package: lucide('package'),
  palette: lucide('palette'),
  pencil: lucide('pencil'),
  plus: lucide('plus'),
  power: lucide('power'),
  refreshCw: lucide('refresh-cw'),
  rotateCcw: lucide('rotate-ccw'),
  rotateCw: lucide('rotate-cw'),
  search: lucide('search'),
  send: lucide('send'),
  share2: lucide('share-2'),
  shieldAlert: lucide('shield-alert'),
  shieldOff: lucide('shield-off'),
  slidersHorizontal: lucide('sliders-horizontal'),
  speaker: lucide('speaker'),
  tag: lucide('tag'),
  type: lucide('type'),
  unlink: lucide('link-broken'),
  userCheck: lucide('user-check'),
  userMinus: lucide('user-minus'),
  userPlus: lucide('user-plus'),
  wifi: lucide('wifi'),
  wifiOff: lucide('wifi-off'),
  x: lucide('x'),

  // Solid
  alertCircle: disc(12, 12, 10) + exclamation(7.3, 5),
  alertTriangle: shape([12, 1, 2.6], [23.4, 21.2, 2.6], [0.6, 21.2, 2.6]) + exclamation(9, 4.2),
  barChart3: box(2.6, 13, 5, 8, 1.7) + box(9.5, 3, 5, 18, 1.7) + box(16.4, 8, 5, 13, 1.7),
  bookmark: filled('bookmark'),
  calendar:
    shape(
      [3, 4, 3],
      ...[8, 16].flatMap((x) => [
        [x - 1.3, 4, 0.3],
        [x - 1.3, 1.6, 1.25],
        [x + 1.3, 1.6, 1.25],
        [x + 1.3, 4, 0.3],
      ]),
      [21, 4, 3],
      [21, 22, 3],
      [3, 22, 3],
    ) + stroke(2, [7.2, 9.6], [16.8, 9.6]),
  captions:
    box(2, 4, 20, 16, 3.6) +
    stroke(2, [6.6, 10.2], [11.4, 10.2]) +
    stroke(2, [15.4, 10.2], [17.4, 10.2]) +
    stroke(2, [6.6, 14.6], [8.6, 14.6]) +
    stroke(2, [12.6, 14.6], [17.4, 14.6]),
  clock: disc(12, 12, 10) + stroke(2.1, [12, 6.8], [12, 12.2], [15.4, 14]),
  crown: filled('crown') + stroke(2.2, [5.2, 20.9], [18.8, 20.9]),
  ellipsis: disc(5, 12, 2.2) + disc(12, 12, 2.2) + disc(19, 12, 2.2),
  episodes:
    stroke(2.6, [3.4, 5], [20.6, 5]) +
    stroke(2.6, [3.4, 12], [10.6, 12]) +
    stroke(2.6, [3.4, 19], [10.6, 19]) +
    shape([14.2, 9.6, 1.2], [22.8, 15.2, 1.2], [14.2, 20.8, 1.2]),
  eye: filled('eye') + disc(12, 12, 3.8) + disc(12, 12, 1.8),
  film: box(2, 4, 20, 16, 3.6) + shape([9.2, 7, 1], [17, 12, 1], [9.2, 17, 1]),
  flame: filled('flame'),
  home:
    'M3 10a2 2 0 0 1 .71-1.53l7-6a2 2 0 0 1 2.58 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2h-4v-5.6a1.9 1.9 0 0 0-1.9-1.9h-2.2' +
    'a1.9 1.9 0 0 0-1.9 1.9V21H5a2 2 0 0 1-2-2z',
  info: disc(12, 12, 10) + disc(12, 7.5, 1.35) + stroke(2.2, [12, 11.5], [12, 16.6]),
  lock:
    'M6.4 10V7.4a5.6 5.6 0 0 1 11.2 0V10A2.8 2.8 0 0 1 20.4 12.8v6.4a2.8 2.8 0 0 1-2.8 2.8H6.4a2.8 2.8 0 0 1-2.8-2.8v-6.4A2.8 2.8 0 0 1 6.4 10z' +
    `M8.8 10h6.4V7.4a3.2 3.2 0 0 0-6.4 0z${stroke(2.2, [12, 15], [12, 17.2])}`,
  mail: box(2, 4, 20, 16, 3.6) + stroke(2, [6.2, 8.8], [12, 12.9], [17.8, 8.8]),
  messageCircle: filled('message-circle'),
  mic:
    box(8.3, 1.8, 7.4, 13, 3.69) +
    'M4 10.9a1 1 0 0 1 2 0v.3a6 6 0 0 0 12 0v-.3a1 1 0 0 1 2 0v.3A8 8 0 0 1 13.1 19.12V21.2a1.1 1.1 0 0 1-2.2 0V19.12A8 8 0 0 1 4 11.2z',
  monitor:
    'M4.8 3h14.4A2.8 2.8 0 0 1 22 5.8v8.4a2.8 2.8 0 0 1-2.8 2.8h-5.7v2H16a1.1 1.1 0 0 1 0 2.2H8A1.1 1.1 0 0 1 8 19h2.5v-2H4.8' +
    'A2.8 2.8 0 0 1 2 14.2V5.8A2.8 2.8 0 0 1 4.8 3z',
  pause: box(4.8, 3.4, 5.2, 17.2, 1.8) + box(14, 3.4, 5.2, 17.2, 1.8),
  play: filled('play'),
  settings: filled('settings') + disc(12, 12, 3.3),
  shield: filled('shield'),
  skipBack: filled('skip-back') + stroke(2.6, [3.4, 5], [3.4, 19]),
  skipForward: filled('skip-forward', 1) + stroke(2.6, [20.6, 5], [20.6, 19]),
  smartphone: box(5.2, 1.8, 13.6, 20.4, 3.2) + stroke(1.8, [10.6, 18.5], [13.4, 18.5]),
  smile: disc(12, 12, 10) + disc(8.6, 9.3, 1.4) + disc(15.4, 9.3, 1.4) + smile(12, 11.2, 5.4, 4, 2),
  sparkles: filled('sparkles') + plus(19.9, 4.1, 2.9, 0.95),
  star: filled('star'),
  trash2:
    shape(
      [2.8, 4.6, 1.1],
      [7.6, 4.6, 0.5],
      [8.6, 1.8, 1.2],
      [15.4, 1.8, 1.2],
      [16.4, 4.6, 0.5],
      [21.2, 4.6, 1.1],
      [21.2, 7, 1.1],
      [2.8, 7, 1.1],
    ) +
    shape([4.6, 8.8, 0.6], [19.4, 8.8, 0.6], [18.5, 22.2, 2.4], [5.5, 22.2, 2.4]) +
    stroke(1.9, [10, 12.6], [10, 18]) +
    stroke(1.9, [14, 12.6], [14, 18]),
  tv:
    'M4.8 6.4h5.4L6.8 3a1.06 1.06 0 0 1 1.5-1.5L12 5.2l3.7-3.7A1.06 1.06 0 0 1 17.2 3l-3.4 3.4h5.4A2.8 2.8 0 0 1 22 9.2v6.2' +
    `a2.8 2.8 0 0 1-2.8 2.8H4.8A2.8 2.8 0 0 1 2 15.4V9.2a2.8 2.8 0 0 1 2.8-2.8z${stroke(2.2, [7.6, 21.2], [16.4, 21.2])}`,
  user:
    disc(12, 7, 4.9) +
    'M3.6 19.9c0-3.9 3.7-6.3 8.4-6.3s8.4 2.4 8.4 6.3a2.1 2.1 0 0 1-2.1 2.1H5.7a2.1 2.1 0 0 1-2.1-2.1z',
  users:
    disc(8.8, 7.4, 4.3) +
    'M1.5 18.9c0-3.4 3.2-5.5 7.3-5.5s7.3 2.1 7.3 5.5a1.9 1.9 0 0 1-1.9 1.9H3.4a1.9 1.9 0 0 1-1.9-1.9z' +
    'M14.4 3.4a4.2 4.2 0 1 1 0 8a6.9 6.9 0 0 0 0-8z' +
    'M16.6 13.5c3.4.3 5.9 2.4 5.9 5.4a1.9 1.9 0 0 1-1.9 1.9h-2.9c.3-.6.4-1.2.4-1.9c0-2.1-.5-4-1.5-5.4z',
  zap: filled('zap'),
};

const lines = Object.entries(drawings).map(([name, data]) => `  ${name}:\n    '${normalizePathData(data)}',`);
writeFileSync(
  join(root, 'src/ui/icons/iconPaths.ts'),
  `// Written by scripts/icons.mjs: change the drawings there.
// Outlines from Lucide, copyright Lucide Icons and Contributors (ISC licence), some of them from Feather,
// copyright Cole Bemis (MIT licence).
export const iconPaths = {
${lines.join('\n')}
} as const;
`,
);
