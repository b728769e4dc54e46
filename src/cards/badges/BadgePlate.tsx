import { type ReactNode, type RefObject, useEffect, useState } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { BlurredCopy } from '#/platform/pictures/BlurredCopy';
import { GLASS } from '#/ui/theme/glassTokens';
import { requestFrost } from './frostQueue';

export const BADGE = {
  height: 20,
  padX: 8,
  gap: 4,
  radius: 9999,
  bg: 'rgba(8, 12, 18, 0.62)',
  fontSize: 10,
  fontWeight: '700',
  icon: 11,
  inset: 8,
  rating: '#ffd700',
} as const;

export const BADGE_PILL = {
  flexDirection: 'row',
  alignItems: 'center',
  height: BADGE.height,
  paddingHorizontal: BADGE.padX,
  gap: BADGE.gap,
  borderRadius: BADGE.radius,
} as const;

/** Shape of an icon badge in a corner of an image. */
export const CORNER_BADGE = {
  position: 'absolute',
  width: BADGE.height,
  height: BADGE.height,
  alignItems: 'center',
  justifyContent: 'center',
  borderRadius: BADGE.radius,
} as const;

/** The image behind a badge, which is blurred beneath its text. */
export interface BlurSource {
  uri?: string | null;
  /** Size at which the image is shown. */
  width?: number;
  height?: number;
  /** Position of the image's top left corner within `anchor`. */
  offsetX?: number;
  offsetY?: number;
  /** The view that `offsetX` and `offsetY` refer to. Defaults to the badge's parent. */
  anchor?: RefObject<unknown>;
  /** Opacity of the blurred copy. Below 1 if the image itself is darkened by a gradient, as in Home's hero. */
  strength?: number;
}

/** URLs whose blurred copy has loaded before. Their badges are blurred at once, without waiting for `requestFrost`. */
const blurred = new Set<string>();
const MAX_BLURRED = 600;

const BLUR_RADIUS = Math.max(1, Math.round((GLASS.badgeBlurRadius * 3) / 12));
const FADE_MS = 150;

interface BadgePlateProps {
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
  blurSource?: BlurSource;
}

/** A small pill over an image, which is blurred behind its text. */
export function BadgePlate({ style, children, blurSource }: BadgePlateProps) {
  const { uri, width = 0, height = 0, offsetX = 0, offsetY = 0, anchor, strength = 1 } = blurSource ?? {};
  const wantsBlur = !!uri && width > 0 && height > 0;
  const [granted, setGranted] = useState(() => !!uri && blurred.has(uri));

  useEffect(() => {
    if (wantsBlur && !granted) return requestFrost(() => setGranted(true));
  }, [wantsBlur, granted]);

  return (
    <View style={[styles.pill, wantsBlur && styles.clipped, style]}>
      {wantsBlur && granted && (
        <>
          <BlurredCopy
            key={uri}
            uri={uri}
            width={width}
            height={height}
            offsetX={offsetX}
            offsetY={offsetY}
            anchor={anchor}
            blurRadius={BLUR_RADIUS}
            opacity={strength}
            fadeInMs={blurred.has(uri) ? 0 : FADE_MS}
            onLoad={() => {
              if (blurred.size >= MAX_BLURRED) blurred.clear();
              blurred.add(uri);
            }}
          />
          <View style={[StyleSheet.absoluteFill, styles.tint]} />
        </>
      )}
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  pill: { ...BADGE_PILL, backgroundColor: BADGE.bg },
  clipped: { overflow: 'hidden' },
  tint: { zIndex: -1, backgroundColor: BADGE.bg, pointerEvents: 'none' },
});
