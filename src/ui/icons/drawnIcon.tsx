// biome-ignore-all lint/correctness/noComponentHookFactories: called once for each icon, while the icon set loads
import type { ComponentType } from 'react';
import { type ColorValue, StyleSheet } from 'react-native';
import { Path, Svg, type SvgProps } from 'react-native-svg';
import { isRightToLeft } from '#/platform/device/locales';

export interface IconProps extends Omit<SvgProps, 'color' | 'fill' | 'strokeWidth'> {
  size?: number;
  color?: ColorValue;
  /** Fills a line icon; replaces `color` in a solid one. */
  fill?: ColorValue;
  /** In units of the 24 x 24 drawing, so it scales with the icon. Ignored by solid icons. */
  strokeWidth?: number;
}

export type Icon = ComponentType<IconProps>;

export function lineIcon(drawing: string, defaultStroke = 2.3): Icon {
  return function LineIcon({
    size = 24,
    color = 'currentColor',
    fill,
    strokeWidth = defaultStroke,
    style,
    ...surface
  }) {
    return (
      <Svg width={size} height={size} viewBox="0 0 24 24" color={color} style={[styles.surface, style]} {...surface}>
        <Path
          d={drawing}
          fill={fill || 'none'}
          stroke={color}
          strokeWidth={strokeWidth}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      </Svg>
    );
  };
}

export function solidIcon(drawing: string): Icon {
  return function SolidIcon({ size = 24, color = 'currentColor', fill, strokeWidth: _none, style, ...surface }) {
    return (
      <Svg width={size} height={size} viewBox="0 0 24 24" color={color} style={[styles.surface, style]} {...surface}>
        <Path d={drawing} fill={fill && fill !== 'none' ? fill : color} fillRule="evenodd" clipRule="evenodd" />
      </Svg>
    );
  };
}

/** Mirrors an icon, such as a back arrow, in right-to-left languages. */
export function mirrorInRtl(Drawn: Icon): Icon {
  return function MirroredIcon({ style, ...icon }) {
    return <Drawn {...icon} style={[isRightToLeft() && styles.mirrored, style]} />;
  };
}

// In a narrow row the label shrinks, not the icon.
const styles = StyleSheet.create({ surface: { flexShrink: 0 }, mirrored: { transform: [{ scaleX: -1 }] } });
