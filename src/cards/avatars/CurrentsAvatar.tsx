import { Defs, LinearGradient, Path, RadialGradient, Rect, Stop } from 'react-native-svg';
import { AvatarFrame, type AvatarFrameProps, useGradientPrefix } from './AvatarFrame';
import { FIELDS, GLOW_STOPS, paletteColors, resolveCurrentsKey, roleColor } from './currentsAvatars';
import { MARKS, type MarkPart } from './currentsMarks';

interface CurrentsAvatarProps extends AvatarFrameProps {
  value: string | null | undefined;
  bare: boolean;
}

/** An avatar of the older set. Also drawn for a missing or unknown avatar value. */
export function CurrentsAvatar({ value, size, borderRadius, bare }: CurrentsAvatarProps) {
  const id = useGradientPrefix();
  const combination = resolveCurrentsKey(value);
  const mark = MARKS[combination.mark];
  const field = FIELDS[combination.field];
  const [light, dark] = paletteColors(combination.palette);
  const drawn = (parts: readonly MarkPart[]) =>
    parts.map(({ d, fill, opacity }) => (
      <Path key={d} d={d} fill={roleColor(fill, combination.palette)} opacity={opacity} />
    ));
  return (
    <AvatarFrame size={size} borderRadius={borderRadius}>
      <Defs>
        <LinearGradient id={`kzBg-${id}`} gradientUnits="userSpaceOnUse" x1={0} y1={0} x2={0} y2={128}>
          <Stop offset={0} stopColor={field.a} />
          <Stop offset={1} stopColor={field.b} />
        </LinearGradient>
        <RadialGradient id={`kzGl-${id}`} gradientUnits="userSpaceOnUse" cx={64} cy={64} r={99.84}>
          {GLOW_STOPS.map(([offset, factor]) => (
            <Stop
              key={offset}
              offset={offset}
              stopColor={light}
              stopOpacity={Math.round(field.glow * factor * 10000) / 10000}
            />
          ))}
        </RadialGradient>
        <LinearGradient id={`kzBd-${id}`} x1={0.18} y1={0.02} x2={0.82} y2={1}>
          <Stop offset={0} stopColor={light} />
          <Stop offset={0.55} stopColor={light} />
          <Stop offset={1} stopColor={dark} />
        </LinearGradient>
      </Defs>
      {!bare && <Rect width={128} height={128} fill={`url(#kzBg-${id})`} />}
      {!bare && <Rect width={128} height={128} fill={`url(#kzGl-${id})`} />}
      {drawn(mark.back)}
      <Path d={mark.body} fill={`url(#kzBd-${id})`} />
      {drawn(mark.gloss)}
      {drawn(mark.parts)}
    </AvatarFrame>
  );
}
