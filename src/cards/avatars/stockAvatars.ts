import { CURATED, formatKey, MARK_LABELS, paletteColors } from './currentsAvatars';

interface StockAvatar {
  /** Stored as a profile's `avatarImage`. */
  id: string;
  gradient: readonly [light: string, dark: string];
  emoji: string;
  label: string;
}

/** The first one is the default avatar of a profile. */
export const STOCK_AVATARS: readonly StockAvatar[] = CURATED.map((combination) => ({
  id: formatKey(combination),
  gradient: paletteColors(combination.palette),
  emoji: '👤',
  label: MARK_LABELS[combination.mark],
}));

const first = STOCK_AVATARS[0]!;
/** The default avatar in the fields of a profile. */
export const DEFAULT_AVATAR = { avatarImage: first.id, avatarColor: first.gradient[0], avatarIcon: first.emoji };
