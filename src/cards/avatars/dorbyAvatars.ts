import { t } from '#/i18n/messages';
import { type MarkId, parseKey } from './currentsAvatars';
import { DORBY_CATALOG, type DorbyColor, type DorbyIcon } from './dorbyCatalog';

export { DORBY_CATALOG, type DorbyColor, type DorbyIcon } from './dorbyCatalog';

/** Style, mood and colour of a mascot avatar, such as "kz2:classic:happy:cyan". */
export type DorbyKey = string;

interface DorbyParts {
  style: string;
  mood: string;
  color: string;
}

/** The groups of avatars, in the order of the avatar picker. */
export const DORBY_GROUPS: readonly { readonly id: string; readonly label: string }[] = [
  { id: 'dorby', label: 'Dorby' },
  {
    id: 'styles',
    get label() {
      return t('Styles');
    },
  },
];

/** The mood that replaces each face of the older set. */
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
  return match ? { style: match[1]!, mood: match[2]!, color: match[3]! } : null;
}

const formatDorbyKey = ({ style, mood, color }: DorbyParts): DorbyKey => `kz2:${style}:${mood}:${color}`;

export const iconId = ({ style, mood }: Pick<DorbyIcon, 'style' | 'mood'>): string => `${style}:${mood}`;

const icons = new Map(DORBY_CATALOG.icons.map((icon) => [iconId(icon), icon]));

export const dorbyIcon = (style: string, mood: string): DorbyIcon | null => icons.get(iconId({ style, mood })) ?? null;

export const dorbyIconsByGroup = (group: string): DorbyIcon[] =>
  DORBY_CATALOG.icons.filter((icon) => icon.group === group);

export const iconKey = (icon: DorbyIcon, color: DorbyColor = icon.colors[0]!): DorbyKey =>
  formatDorbyKey({ ...icon, color: color.id });

export function lookupDorby(value: unknown): { icon: DorbyIcon; color: DorbyColor } | null {
  const parts = parseDorbyKey(value);
  const icon = parts && dorbyIcon(parts.style, parts.mood);
  const color = icon?.colors.find(({ id }) => id === parts?.color);
  return icon && color ? { icon, color } : null;
}

/** Looks up an avatar key. Returns the default avatar for an unknown one. */
export function resolveDorby(value: unknown): { key: DorbyKey; icon: DorbyIcon; color: DorbyColor } {
  for (const key of [value, DORBY_CATALOG.default]) {
    const found = lookupDorby(key);
    if (found) return { key: key as DorbyKey, ...found };
  }
  throw new Error('dorbyCatalog: default key is not in the catalogue');
}

export function dorbyLabel(value: unknown): string {
  const { icon, color } = resolveDorby(value);
  return `${t(icon.label)}, ${t(color.label)}`;
}

const allKeys = DORBY_CATALOG.icons.flatMap((icon) => icon.colors.map((color) => iconKey(icon, color)));

export const randomFreeDorbyKey = (random: () => number = Math.random): DorbyKey =>
  allKeys[Math.min(allKeys.length - 1, Math.floor(random() * allKeys.length))]!;

/** Converts a key of the older set to the mascot with the same mood and colour. */
function kz1ToKz2(value: unknown): DorbyKey | null {
  const older = typeof value === 'string' ? parseKey(value) : null;
  if (!older) return null;
  const mood = KZ1_MOOD[older.mark];
  const hasColor = dorbyIcon('classic', mood)?.colors.some(({ id }) => id === older.palette);
  return formatDorbyKey({ style: 'classic', mood, color: hasColor ? older.palette : 'cyan' });
}

/** The key for `DorbyV2Avatar`, or null if the value needs `CurrentsAvatar`. */
export const displayAvatarKey = (value: unknown): DorbyKey | null => (isKz2(value) ? value : kz1ToKz2(value));
