export type AspectMode = 'fit' | 'cover';

export const nextAspectMode = (mode: AspectMode): AspectMode => (mode === 'fit' ? 'cover' : 'fit');

export const aspectModeLabel = (mode: AspectMode): string => (mode === 'cover' ? 'Crop' : 'Fit');
