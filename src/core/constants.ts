import { launchSetting } from '#/platform/launch';

/** The account backend. Absolute and without a trailing slash, like every base address here. */
export const API_BASE_URL = launchSetting('API_BASE_URL') ?? 'http://127.0.0.1:4200';
/** The backend that real users share, when there is one. Development builds send no reports to it. */
export const PRODUCTION_API_BASE_URL = launchSetting('PRODUCTION_API_BASE_URL');
/** A web page: whoever forgot the account's password gets a new one there. */
export const FORGOT_PASSWORD_URL = launchSetting('FORGOT_PASSWORD_URL') ?? `${API_BASE_URL}/sites/password`;
/** The public metadata add-on. */
export const CINEMETA_BASE_URL = launchSetting('CINEMETA_BASE_URL') ?? 'https://v3-cinemeta.strem.io';

export const MAX_HISTORY_ITEMS = 500;
