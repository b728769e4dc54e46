import { t } from '#/i18n/messages';
import { launchSetting } from '#/platform/launch';
import { openLink } from '#/platform/links';

/** Where people who use Kinzo help one another, and its own site. A link without an address is not shown. */
export const COMMUNITY = {
  discord: launchSetting('COMMUNITY_DISCORD_URL'),
  reddit: launchSetting('COMMUNITY_REDDIT_URL'),
  website: launchSetting('WEBSITE_URL'),
};

export function openCommunityLink(place: keyof typeof COMMUNITY): void {
  const address = COMMUNITY[place];
  // A blocked window is the browser's to tell about.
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
