import { useId } from 'react';
import { View } from 'react-native';
import { Defs, LinearGradient, Path, Rect, Stop, Svg } from 'react-native-svg';
import { t } from '#/i18n/messages';
import { rowLogoLayout, TRACKER_LOGO_HEIGHT, type TrackerLogoDescriptor, trackerLogoAspect } from './trackerLogoLayout';
import { PINDLE_MARK, SIMKL_LOGO } from './trackerLogos';

interface TrackerLogoProps {
  logo: TrackerLogoDescriptor;
  height?: number;
}

/** A tracker's logo, at least TRACKER_LOGO_HEIGHT high. */
export function TrackerLogo({ logo, height = TRACKER_LOGO_HEIGHT }: TrackerLogoProps) {
  const gradient = useId();
  const drawn = Math.max(TRACKER_LOGO_HEIGHT, height);
  const size = { width: drawn * trackerLogoAspect(logo), height: drawn };
  const paint = `url(#${gradient})`;
  if (logo.kind === 'simkl-logo') {
    const { rect, path, pathFill, viewBox, size: side, gradient: shade } = SIMKL_LOGO;
    return (
      <Svg {...size} viewBox={viewBox} role="img" aria-label="Simkl">
        <Defs>
          <Gradient {...shade} id={gradient} />
        </Defs>
        <Rect width={side} height={side} {...rect} fill={paint} />
        <Path d={path} fill={pathFill} />
      </Svg>
    );
  }
  return (
    <Svg {...size} viewBox={PINDLE_MARK.viewBox} role="img" aria-label={t('Pindle')}>
      <Defs>
        <Gradient {...PINDLE_MARK.gradient} id={gradient} gradientUnits="userSpaceOnUse" />
      </Defs>
      <Path d={PINDLE_MARK.path} fill={paint} />
    </Svg>
  );
}

interface GradientProps {
  id: string;
  x1: string;
  y1: string;
  x2: string;
  y2: string;
  gradientUnits?: 'userSpaceOnUse';
  stops: readonly { offset: string; color: string }[];
}

function Gradient({ stops, ...line }: GradientProps) {
  return (
    <LinearGradient {...line}>
      {stops.map(({ offset, color }) => (
        <Stop key={offset} offset={offset} stopColor={color} />
      ))}
    </LinearGradient>
  );
}

/** The logo in the icon slot of a Settings row. */
export function RowTrackerLogo({ logo }: { logo: TrackerLogoDescriptor }) {
  const { height, shiftX } = rowLogoLayout(logo);
  const mark = <TrackerLogo logo={logo} height={height} />;
  return shiftX === 0 ? mark : <View style={{ transform: [{ translateX: shiftX }] }}>{mark}</View>;
}
