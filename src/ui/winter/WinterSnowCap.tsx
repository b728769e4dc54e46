/*
 * Lays a snow picture over an avatar, sized and placed in proportion to the avatar's diameter and
 * ignoring touches.
 */
import { Image } from 'react-native';
import { snowCapArt } from '#/assets/winterArt';

const source = { uri: `data:image/svg+xml,${encodeURIComponent(snowCapArt)}` };
const HEIGHT_TO_WIDTH = 144 / 389;

interface WinterSnowCapProps {
  diameter: number;
  originX?: number;
  originY?: number;
}

/**
 * The cap is slightly wider than the avatar and overlaps it at the left and top: a diameter of 100
 * gives left -4, top -7, width 108 and height 40.
 */
function snowCapFrame(diameter: number, originX = 0, originY = 0) {
  const width = Math.round(1.08 * diameter);
  return {
    left: originX - 0.04 * diameter,
    top: originY - 0.07 * diameter,
    width,
    height: Math.round(width * HEIGHT_TO_WIDTH),
  };
}

/** Snow on top of an avatar. Render it after the avatar, in the same parent. */
export function WinterSnowCap({ diameter, originX, originY }: WinterSnowCapProps) {
  return (
    <Image
      source={source}
      resizeMode="contain"
      aria-hidden
      style={[{ position: 'absolute', pointerEvents: 'none' }, snowCapFrame(diameter, originX, originY)]}
    />
  );
}
