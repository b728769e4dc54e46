import { launchSetting } from '#/platform/launch';

/** The account backend. Like all base URLs here, it is absolute and has no trailing slash. */
export const API_BASE_URL = launchSetting('API_BASE_URL') ?? 'http://127.0.0.1:4200';
/** The backend of real users, if there is one. Development builds send it no reports. */
export const PRODUCTION_API_BASE_URL = launchSetting('PRODUCTION_API_BASE_URL');
export const FORGOT_PASSWORD_URL = launchSetting('FORGOT_PASSWORD_URL') ?? `${API_BASE_URL}/sites/password`;
/** The public metadata add-on. */
export const CINEMETA_BASE_URL = launchSetting('CINEMETA_BASE_URL') ?? 'https://v3-cinemeta.strem.io';

export const MAX_HISTORY_ITEMS = 500;
