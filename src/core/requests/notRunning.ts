import { t } from '#/i18n/messages';
import { isCompanionOnline } from '#/platform/launch';

/** Returns `text`, or another one if Kinzo has ended while its page is still open. */
export const orNotRunning = (text: string): string =>
  isCompanionOnline() ? text : t("Kinzo isn't running on this computer. Start it again.");
