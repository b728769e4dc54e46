type HapticKind = 'selection' | 'light' | 'medium';

const LENGTH_MS: Record<HapticKind, number> = { selection: 5, light: 10, medium: 20 };

export function haptic(kind: HapticKind): void {
  if (typeof navigator !== 'undefined') navigator.vibrate?.(LENGTH_MS[kind]);
}
