import { MAX_PROFILES } from '#/core/constants';
import { t } from '#/i18n/messages';

export const profileMaxNote = (): string => t('{max} profiles is the maximum.', { max: String(MAX_PROFILES) });

export const addProfileAction = (count: number): 'editor' | 'max' => (count < MAX_PROFILES ? 'editor' : 'max');
