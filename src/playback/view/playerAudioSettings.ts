import type { ProfileSettings } from '#/core/settings/profileSettings';
import { t } from '#/i18n/messages';

type AudioSettings = Pick<ProfileSettings, 'audioChannels' | 'nightMode' | 'audioPassthrough'>;

/** Downmixing needs decoded audio, so stereo disables passthrough. */
export function playerAudioProps({ audioChannels, nightMode, audioPassthrough }: AudioSettings) {
  const stereoDownmix = audioChannels === 'stereo';
  return {
    stereoDownmix,
    nightMode: nightMode === true,
    audioPassthrough: !stereoDownmix && audioPassthrough === true,
  };
}

export const NIGHT_MODE_HINT = (): string => t('Quieter loud scenes, clearer dialogue.');
