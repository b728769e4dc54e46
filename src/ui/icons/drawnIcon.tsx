// biome-ignore-all lint/correctness/noComponentHookFactories: called once for each icon, while the icon set loads
import type { ComponentType } from 'react';
import { type ColorValue, StyleSheet } from 'react-native';
import { Path, Svg, type SvgProps } from 'react-native-svg';
import { isRightToLeft } from '#/platform/device/locales';

export interface IconProps extends Omit<SvgProps, 'color' | 'fill' | 'strokeWidth'> {
  size?: number;
  color?: ColorValue;
  /** Fills a hollow line icon, and takes the colour's place in a solid one. */
  fill?: ColorValue;
  /** In the drawing's own 24 units, so a line grows with the icon. Solid icons have none. */
  strokeWidth?: number;
}

/** An icon as a value: what rows, buttons and sheets take and draw in their own size and colour. */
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

/** For what points back or onward, and so turns with the writing direction. */
export function directed(Drawn: Icon): Icon {
  return function DirectedIcon({ style, ...icon }) {
    return <Drawn {...icon} style={[isRightToLeft() && styles.mirrored, style]} />;
  };
}

// In a tight row the label gives way, not the icon.
const styles = StyleSheet.create({ surface: { flexShrink: 0 }, mirrored: { transform: [{ scaleX: -1 }] } });
