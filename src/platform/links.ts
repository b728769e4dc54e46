import { launchSetting } from './launch';

const VIDEO_SITE_BASE_URL = launchSetting('VIDEO_SITE_BASE_URL') ?? 'https://www.youtube.com';

export const videoPageUrl = (key: string): string => `${VIDEO_SITE_BASE_URL}/watch?v=${encodeURIComponent(key)}`;

/** Opens an http or https URL outside the app. Rejects for other URLs, or if the browser blocks the window. */
export async function openLink(address: string): Promise<void> {
  const { protocol, href } = new URL(address);
  if (protocol !== 'http:' && protocol !== 'https:') throw new Error('Only http and https addresses are opened');
  const opened = window.open(href, '_blank');
  if (!opened) throw new Error('The browser did not open the address');
  opened.opener = null;
}
