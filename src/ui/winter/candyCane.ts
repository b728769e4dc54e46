import type { ViewStyle } from 'react-native';

const CANDY_RED = '#e53935';
const CANDY_WHITE = '#fff4f2';
const CANDY_MIX = '#f29794';

/** Share of each stripe that blends into its neighbours. */
const CANDY_BLEND = 1 / 3;
const STRIPE_PERCENT = 25;

/** Gradient stops for red and white stripes. The first and last colour match, so that the tile repeats seamlessly. */
export function candyCaneStops(): string {
  const blend = (STRIPE_PERCENT * CANDY_BLEND) / 2;
  const stops: [string, number][] = [[CANDY_MIX, 0]];
  [CANDY_RED, CANDY_WHITE, CANDY_RED, CANDY_WHITE].forEach((color, index) => {
    stops.push([color, index * STRIPE_PERCENT + blend], [color, (index + 1) * STRIPE_PERCENT - blend]);
  });
  stops.push([CANDY_MIX, 100]);
  return stops.map(([color, position]) => `${color} ${Number(position.toFixed(3))}%`).join(', ');
}

/** Diagonal stripes as a view's background. */
export const CANDY_CANE_STYLE: ViewStyle = {
  backgroundImage: `linear-gradient(135deg, ${candyCaneStops()})`,
  backgroundSize: '6px 6px',
  backgroundRepeat: 'repeat',
};
