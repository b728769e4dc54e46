import type { ViewStyle } from 'react-native';
import { mix, type ThemeColors, withAlpha } from '#/ui/theme/colors';

export interface OverlayLook {
  blurBehind: boolean;
  /** The blurred area: the whole screen under the scrim, or only the surface. */
  blurScope: 'screen' | 'surface';
  material: boolean;
}

const GLASS_BASE = '#15171b';

const glassTint = (colors: ThemeColors): string => mix(GLASS_BASE, colors.elevatedBackground, 0.85);

/**
 * Styles for an overlay's look. The scrim is darker if only the surface is blurred, because its surroundings stay
 * sharp.
 */
export function overlayMaterial(
  { blurBehind, blurScope, material }: OverlayLook,
  colors: ThemeColors,
  canBlur: boolean,
) {
  const glassBlur = canBlur && blurBehind;
  const surfaceBlur = blurBehind && blurScope === 'surface';
  const tint = withAlpha(glassTint(colors), glassBlur ? 0.62 : 0.97);
  const tintIsInside = glassBlur && surfaceBlur;
  return {
    blursScreen: blurBehind && !surfaceBlur,
    scrimColor: surfaceBlur ? 'rgba(0, 0, 0, 0.48)' : blurBehind ? 'rgba(0, 0, 0, 0.38)' : colors.overlay,
    /** Drawn over the blur inside the surface. */
    innerTint: material && tintIsInside ? tint : undefined,
    surface: material
      ? ({
          backgroundColor: tintIsInside ? 'transparent' : tint,
          overflow: 'hidden',
          borderColor: colors.popupBorder,
        } satisfies ViewStyle)
      : undefined,
    sheen: material
      ? `linear-gradient(to bottom, ${withAlpha(colors.primary, 0.03)} 0%, ${withAlpha(colors.primary, 0)} 60%)`
      : undefined,
  };
}
