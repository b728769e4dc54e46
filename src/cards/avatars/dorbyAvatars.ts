import { t } from '#/i18n/messages';
import { type MarkId, parseKey } from './currentsAvatars';
import { DORBY_CATALOG, type DorbyColour, type DorbyIcon } from './dorbyCatalog';

export { DORBY_CATALOG, type DorbyColour, type DorbyIcon } from './dorbyCatalog';

/** Names an avatar of the mascot: "kz2", style, mood and colour, such as "kz2:classic:happy:cyan". */
export type DorbyKey = string;

interface DorbyParts {
  style: string;
  mood: string;
  colour: string;
}

/** In the order in which the picker shows them. */
export const DORBY_GROUPS: readonly { readonly id: string; readonly label: string }[] = [
  { id: 'dorby', label: 'Dorby' },
  {
    id: 'styles',
    get label() {
      return t('Styles');
    },
  },
];

/** What became of the faces of the older set. */
export const KZ1_MOOD: Readonly<Record<MarkId, string>> = {
  happy: 'happy',
  joy: 'joy',
  calm: 'calm',
  sleepy: 'calm',
  wink: 'wink',
  mischief: 'wink',
  cool: 'cool',
  curious: 'happy',
  grumpy: 'cool',
  surprised: 'happy',
  love: 'love',
  starry: 'joy',
  shy: 'calm',
  vibe: 'joy',
  sad: 'calm',
};

const isKz2 = (value: unknown): value is string => typeof value === 'string' && value.startsWith('kz2:');

const keyForm = /^kz2:([a-z0-9]{1,24}):([a-z0-9]{1,24}):([a-z0-9]{1,24})$/;

export function parseDorbyKey(value: unknown): DorbyParts | null {
  const match = typeof value === 'string' ? keyForm.exec(value) : null;
  return match ? { style: match[1]!, mood: match[2]!, colour: match[3]! } : null;
}

const formatDorbyKey = ({ style, mood, colour }: DorbyParts): DorbyKey => `kz2:${style}:${mood}:${colour}`;

export const iconId = ({ style, mood }: Pick<DorbyIcon, 'style' | 'mood'>): string => `${style}:${mood}`;

const icons = new Map(DORBY_CATALOG.icons.map((icon) => [iconId(icon), icon]));

export const dorbyIcon = (style: string, mood: string): DorbyIcon | null => icons.get(iconId({ style, mood })) ?? null;

export const dorbyIconsByGroup = (group: string): DorbyIcon[] =>
  DORBY_CATALOG.icons.filter((icon) => icon.group === group);

export const iconKey = (icon: DorbyIcon, colour: DorbyColour = icon.colours[0]!): DorbyKey =>
  formatDorbyKey({ ...icon, colour: colour.id });

export function lookupDorby(value: unknown): { icon: DorbyIcon; colour: DorbyColour } | null {
  const parts = parseDorbyKey(value);
  const icon = parts && dorbyIcon(parts.style, parts.mood);
  const colour = icon?.colours.find(({ id }) => id === parts?.colour);
  return icon && colour ? { icon, colour } : null;
}

/** Any value as an avatar of the catalogue: an unknown key gives the default one. */
export function resolveDorby(value: unknown): { key: DorbyKey; icon: DorbyIcon; colour: DorbyColour } {
  for (const key of [value, DORBY_CATALOG.default]) {
    const found = lookupDorby(key);
    if (found) return { key: key as DorbyKey, ...found };
  }
  throw new Error('dorbyCatalog: default key is not in the catalogue');
}

export function dorbyLabel(value: unknown): string {
  const { icon, colour } = resolveDorby(value);
  return `${t(icon.label)}, ${t(colour.label)}`;
}

const allKeys = DORBY_CATALOG.icons.flatMap((icon) => icon.colours.map((colour) => iconKey(icon, colour)));

export const randomFreeDorbyKey = (random: () => number = Math.random): DorbyKey =>
  allKeys[Math.min(allKeys.length - 1, Math.floor(random() * allKeys.length))]!;

/** An avatar of the older set as the mascot in the same mood and colour. */
function kz1ToKz2(value: unknown): DorbyKey | null {
  const older = typeof value === 'string' ? parseKey(value) : null;
  if (!older) return null;
  const mood = KZ1_MOOD[older.mark];
  const hasColour = dorbyIcon('classic', mood)?.colours.some(({ id }) => id === older.palette);
  return formatDorbyKey({ style: 'classic', mood, colour: hasColour ? older.palette : 'cyan' });
}

/** What the mascot's renderer draws for a stored avatar value; null leaves it to the older set's. */
export const displayAvatarKey = (value: unknown): DorbyKey | null => (isKz2(value) ? value : kz1ToKz2(value));
