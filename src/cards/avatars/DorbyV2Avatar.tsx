import { Defs, LinearGradient, Path, RadialGradient, Stop } from 'react-native-svg';
import { AvatarFrame, type AvatarFrameProps, useGradientPrefix } from './AvatarFrame';
import { dorbyPlan, type GradientPaint, gradientId } from './dorbyPlan';

interface DorbyV2AvatarProps extends AvatarFrameProps {
  avatarKey: string;
  bare: boolean;
}

export function DorbyV2Avatar({ avatarKey, size, borderRadius, bare }: DorbyV2AvatarProps) {
  const prefix = `dq${useGradientPrefix()}`;
  const { layers } = dorbyPlan(avatarKey, bare);
  const gradients = layers.flatMap(({ paint }) => (paint.kind === 'solid' ? [] : paint));
  return (
    <AvatarFrame size={size} borderRadius={borderRadius}>
      {gradients.length > 0 && (
        <Defs>
          {gradients.map((paint) => (
            <Gradient key={paint.index} id={gradientId(prefix, paint.index)} paint={paint} />
          ))}
        </Defs>
      )}
      {layers.map(({ index, d, paint, opacity }) => (
        <Path
          key={index}
          d={d}
          fill={paint.kind === 'solid' ? paint.color : `url(#${gradientId(prefix, index)})`}
          opacity={opacity}
        />
      ))}
    </AvatarFrame>
  );
}

function Gradient({ id, paint }: { id: string; paint: GradientPaint }) {
  const stops = paint.stops.map(({ offset, color, opacity }) => (
    <Stop key={offset} offset={offset} stopColor={color} stopOpacity={opacity} />
  ));
  return paint.kind === 'linear' ? (
    <LinearGradient id={id} gradientUnits="userSpaceOnUse" x1={paint.x1} y1={paint.y1} x2={paint.x2} y2={paint.y2}>
      {stops}
    </LinearGradient>
  ) : (
    <RadialGradient id={id} gradientUnits="userSpaceOnUse" cx={paint.cx} cy={paint.cy} r={paint.r}>
      {stops}
    </RadialGradient>
  );
}
