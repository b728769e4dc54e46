/**
 * The older avatar set. A key such as "kz1:happy:cyan:still" names a face (`mark`), a palette and a background
 * (`field`). The drawings are in currentsMarks.ts, so that code that only handles keys doesn't load them.
 */
type CurrentsKey = string;

export const MARK_LABELS = {
  happy: 'Happy',
  joy: 'Joy',
  calm: 'Calm',
  sleepy: 'Sleepy',
  wink: 'Wink',
  mischief: 'Mischief',
  cool: 'Cool',
  curious: 'Curious',
  grumpy: 'Grumpy',
  surprised: 'Surprised',
  love: 'Love',
  starry: 'Starstruck',
  shy: 'Shy',
  vibe: 'Vibing',
  sad: 'Sad',
} as const;

export type MarkId = keyof typeof MARK_LABELS;
export const MARK_IDS = Object.keys(MARK_LABELS) as MarkId[];

const LEGACY_MARKS: Readonly<Record<string, MarkId>> = {
  drift: 'calm',
  coil: 'mischief',
  dart: 'curious',
  bloom: 'joy',
  spark: 'starry',
  tide: 'sleepy',
  wisp: 'shy',
  orbit: 'cool',
  ripple: 'wink',
  ember: 'grumpy',
  prism: 'surprised',
  echo: 'vibe',
};

/** Light and dark colour. */
const PALETTES = {
  cyan: ['#00E5FF', '#0069E0'],
  azure: ['#5AC8FA', '#0B4FC0'],
  violet: ['#C4A0FF', '#6D28D9'],
  rose: ['#FF9BC8', '#C81E6E'],
  ember: ['#FFC48A', '#DC4A0C'],
  citrus: ['#FFE9A0', '#E08A00'],
  mint: ['#7DF0C4', '#0B8A78'],
  lime: ['#CBF57A', '#4A9410'],
  coral: ['#FFB0A8', '#D01840'],
  frost: ['#EAF2FA', '#5A7290'],
} as const satisfies Record<string, readonly [string, string]>;

type PaletteId = keyof typeof PALETTES;

/** Backgrounds: top colour, bottom colour and opacity of the glow. */
export const FIELDS = {
  still: { a: '#121418', b: '#09090C', glow: 0.16 },
  deep: { a: '#0D1321', b: '#060A10', glow: 0.16 },
  bloom: { a: '#10131F', b: '#080910', glow: 0.16 },
  void: { a: '#131316', b: '#09090B', glow: 0.16 },
} as const;

type FieldId = keyof typeof FIELDS;

/** Gradient stops of the glow: offset, and factor for the field's `glow`. */
export const GLOW_STOPS = [
  [0, 1],
  [0.3, 0.82],
  [0.55, 0.5],
  [0.75, 0.22],
  [0.9, 0.06],
  [1, 0],
] as const;

const INK = '#071019';
const BLUSH = '#FF5C7A';

interface CurrentsCombination {
  mark: MarkId;
  palette: PaletteId;
  field: FieldId;
}

/** The stock avatars. Unknown avatar values are mapped to them by index, so the order must not change. */
export const CURATED: readonly CurrentsCombination[] = (
  [
    ['happy', 'cyan', 'still'],
    ['joy', 'citrus', 'deep'],
    ['calm', 'mint', 'bloom'],
    ['sleepy', 'violet', 'void'],
    ['wink', 'rose', 'still'],
    ['mischief', 'lime', 'deep'],
    ['cool', 'azure', 'bloom'],
    ['curious', 'ember', 'void'],
    ['grumpy', 'coral', 'still'],
    ['surprised', 'cyan', 'deep'],
    ['love', 'rose', 'bloom'],
    ['starry', 'violet', 'void'],
    ['shy', 'mint', 'still'],
    ['vibe', 'ember', 'deep'],
    ['happy', 'citrus', 'bloom'],
    ['joy', 'coral', 'void'],
    ['calm', 'azure', 'still'],
    ['sleepy', 'ember', 'deep'],
    ['wink', 'lime', 'bloom'],
    ['mischief', 'cyan', 'void'],
    ['cool', 'rose', 'still'],
    ['curious', 'mint', 'deep'],
    ['grumpy', 'frost', 'bloom'],
    ['surprised', 'violet', 'void'],
    ['love', 'citrus', 'still'],
    ['starry', 'coral', 'deep'],
    ['shy', 'azure', 'bloom'],
    ['vibe', 'ember', 'void'],
    ['happy', 'lime', 'still'],
    ['joy', 'cyan', 'deep'],
  ] as const
).map(([mark, palette, field]) => ({ mark, palette, field }));

const isOneOf = <Id extends string>(table: Readonly<Record<Id, unknown>>, id: string): id is Id =>
  Object.hasOwn(table, id);

/** Accepts current and legacy names. */
function resolveMarkId(id: string): MarkId | null {
  if (isOneOf(MARK_LABELS, id)) return id;
  return Object.hasOwn(LEGACY_MARKS, id) ? (LEGACY_MARKS[id] ?? null) : null;
}

export function parseKey(text: string): CurrentsCombination | null {
  const [prefix, markId = '', palette = '', field = '', ...more] = text.split(':');
  const mark = resolveMarkId(markId);
  if (prefix !== 'kz1' || more.length > 0 || !mark || !isOneOf(PALETTES, palette) || !isOneOf(FIELDS, field)) {
    return null;
  }
  return { mark, palette, field };
}

export function formatKey({ mark, palette, field }: { mark: string; palette: string; field: string }): CurrentsKey {
  return `kz1:${mark}:${palette}:${field}`;
}

/** Parses a stored avatar value. An unknown value is hashed, so that it gives the same avatar on every device. */
export function resolveCurrentsKey(value: string | null | undefined): CurrentsCombination {
  const stock = CURATED[0]!;
  if (!value) return stock;
  const parsed = parseKey(value);
  if (parsed) return parsed;
  let hash = 0;
  for (let index = 0; index < value.length; index++) hash = (Math.imul(hash, 31) + value.charCodeAt(index)) | 0;
  return CURATED[Math.abs(hash) % CURATED.length] ?? stock;
}

export function paletteColors(id: string): readonly [light: string, dark: string] {
  return isOneOf(PALETTES, id) ? PALETTES[id] : PALETTES.cyan;
}

export function roleColor(role: string, palette: string): string {
  switch (role) {
    case 'white':
    case 'star':
    case 'accent':
      return '#FFFFFF';
    case 'blush':
      return BLUSH;
    case 'tongue':
      return '#FF8FA8';
    case 'heart':
      return palette === 'rose' || palette === 'coral' ? '#FFFFFF' : '#FF5C8A';
    default:
      return INK;
  }
}
