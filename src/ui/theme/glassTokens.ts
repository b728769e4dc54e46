/** Frosted glass: blur radii in the unit of an image's `blurRadius`, opacities from 0 to 1. */
export const GLASS = {
  panelBlurRadius: 24,
  panelScrim: 'rgba(6, 8, 14, 0.80)',
  playerScrimOpacity: 0.62,
  playerScrimStyleTabOpacity: 0.12,
  badgeBlurRadius: 12,
} as const;

/** Switches off a platform's default shadow, since the glass already sets pop-ups apart. */
export const POPUP_SHADOW = {
  shadowColor: 'transparent',
  shadowOpacity: 0,
  shadowRadius: 0,
  shadowOffset: { width: 0, height: 0 },
  elevation: 0,
} as const;
