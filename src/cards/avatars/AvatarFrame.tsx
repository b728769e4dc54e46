import { type ReactNode, useId } from 'react';
import { StyleSheet, View } from 'react-native';
import { Svg } from 'react-native-svg';

export interface AvatarFrameProps {
  size: number;
  borderRadius: number;
}

/** A rounded SVG frame. Avatars are drawn in a box of 128 units. */
export function AvatarFrame({ size, borderRadius, children }: AvatarFrameProps & { children: ReactNode }) {
  return (
    <View style={[styles.frame, { width: size, height: size, borderRadius }]}>
      <Svg width={size} height={size} viewBox="0 0 128 128">
        {children}
      </Svg>
    </View>
  );
}

/** A unique prefix for gradient ids, which would otherwise clash between avatars. */
export const useGradientPrefix = (): string => useId().replace(/[^\w-]/g, '');

const styles = StyleSheet.create({ frame: { alignItems: 'center', justifyContent: 'center', overflow: 'hidden' } });
