import { t } from '#/i18n/messages';
export type AspectMode = 'fit' | 'cover';

export const nextAspectMode = (mode: AspectMode): AspectMode => (mode === 'fit' ? 'cover' : 'fit');

export const aspectModeLabel = (mode: AspectMode): string => (mode === 'cover' ? t('Crop') : t('Fit'));
