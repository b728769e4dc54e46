import { t } from '#/i18n/messages';
import { launchSetting } from '#/platform/launch';
import { openLink } from '#/platform/links';

/** Links to the community and to Kinzo's website. A link without a URL is hidden. */
export const COMMUNITY = {
  discord: launchSetting('COMMUNITY_DISCORD_URL'),
  reddit: launchSetting('COMMUNITY_REDDIT_URL'),
  website: launchSetting('WEBSITE_URL'),
};

export function openCommunityLink(site: keyof typeof COMMUNITY): void {
  const address = COMMUNITY[site];
  // Ignores errors, since the browser itself reports a blocked window.
  if (address) openLink(address).catch(() => {});
}

export const COMMUNITY_COPY = {
  get discord() {
    return t('Get help or report a bug. Usually the quickest reply.');
  },
  get reddit() {
    return t('Suggest a feature or join the discussion on r/Kinzo.');
  },
  get stuck() {
    return t('Still stuck?');
  },
  get getHelp() {
    return t('Get help on Discord');
  },
};
