import { MAX_PROFILES } from '#/core/constants';

export const PROFILE_MAX_NOTE = `${MAX_PROFILES} profiles is the maximum.`;

export const addProfileAction = (count: number): 'editor' | 'max' => (count < MAX_PROFILES ? 'editor' : 'max');
