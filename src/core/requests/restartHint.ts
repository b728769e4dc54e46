import { t } from '#/i18n/messages';
import { isCompanionOnline } from '#/platform/launch';

/** Returns `text`, or a hint to start Kinzo again if its companion process no longer runs. */
export const orRestartHint = (text: string): string =>
  isCompanionOnline() ? text : t("Kinzo isn't running on this computer. Start it again.");
