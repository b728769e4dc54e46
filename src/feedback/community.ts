import { launchSetting } from '#/platform/launch';

/** Where people who use Kinzo help one another. */
export const COMMUNITY = {
  discord: launchSetting('COMMUNITY_DISCORD_URL') ?? 'https://discord.com/',
};
