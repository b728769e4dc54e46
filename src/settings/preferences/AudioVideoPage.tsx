import { useSettings } from '#/core/settings/SettingsProvider';
import type { Fields } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { dvCapabilitiesLabel, dvDecisionLabel } from '#/playback/dolbyVision/dolbyVisionLabels';
import { NIGHT_MODE_HINT, playerAudioProps } from '#/playback/view/playerAudioSettings';
import { AudioLines, CirclePlay, Cpu, Headphones, Mic, Palette, Speaker, Zap } from '#/ui/icons/icons';
import { ToggleRow } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { ChoiceRow, SettingToggle } from '../settingControls';
import { languageChoices } from './languageChoices';

/** `dolbyVision` is the device's report on its support, if there is one. */
export function AudioVideoPage({ dolbyVision }: { dolbyVision: Fields | undefined }) {
  const { settings, updateSettings } = useSettings();
  const audio = playerAudioProps(settings);
  return (
    <>
      <SettingsGroup title={t('Audio')}>
        <ChoiceRow
          icon={Mic}
          label={t('Preferred audio language')}
          choices={languageChoices(t('Preferred audio language'), Mic)}
          selectedId={settings.audioLanguage}
          onChoose={(audioLanguage) => updateSettings({ audioLanguage })}
        />
        <ToggleRow
          icon={Speaker}
          label={t('Audio passthrough')}
          sublabel={t('For a connected receiver or soundbar.')}
          info={t(
            "Sends Dolby and DTS audio untouched to a connected receiver or soundbar. Leave this off for your phone's speakers or headphones, which cannot decode it.",
          )}
          value={audio.audioPassthrough}
          onToggle={(audioPassthrough) => updateSettings({ audioPassthrough })}
        />
        <SettingToggle
          name="nightMode"
          icon={AudioLines}
          label={t('Night mode')}
          sublabel={NIGHT_MODE_HINT()}
          info={t(
            'Evens out the volume: loud scenes get quieter and quiet dialogue gets easier to hear. Works on sound this phone decodes, so not while a receiver gets passthrough.',
          )}
        />
        <ToggleRow
          icon={Headphones}
          label={t('Stereo audio')}
          sublabel={t('Mixes surround sound down to two channels.')}
          sublabelLines={2}
          info={t(
            'For headphones and plain soundbars. Surround tracks are mixed down to left and right. Turns audio passthrough off while it is on. This device only.',
          )}
          value={audio.stereoDownmix}
          onToggle={(isOn) => updateSettings({ audioChannels: isOn ? 'stereo' : 'auto' })}
          last
        />
      </SettingsGroup>
      <SettingsGroup title={t('Video')}>
        <ChoiceRow
          icon={CirclePlay}
          label={t('Player engine')}
          sublabel={t('Which player handles a stream.')}
          choices={{
            title: t('Player engine'),
            subtitle: t(
              'Kinzo has two players. Auto picks one for each video and switches to the other if it does not play. Leave it on Auto unless a video will not play.',
            ),
            options: [
              {
                id: 'auto',
                label: t('Auto'),
                description: t('Picks a player for each video and switches if it fails. Recommended.'),
                icon: Zap,
              },
              {
                id: 'exo',
                label: t('ExoPlayer'),
                description: t('Always use the built-in Android player.'),
                icon: CirclePlay,
              },
              {
                id: 'mpv',
                label: t('MPV'),
                description: t('Always use the MPV player. It plays more file types.'),
                icon: Cpu,
              },
            ],
          }}
          selectedId={settings.videoPlayerEngine}
          onChoose={(videoPlayerEngine) => updateSettings({ videoPlayerEngine })}
        />
        <ChoiceRow
          icon={Palette}
          label={t('Dolby Vision handling')}
          sublabel={
            dolbyVision
              ? t(
                  'This device: {capabilitiesLabel}. Auto plays Dolby Vision using your screen. If a title shows a black screen, try Strip → HDR10.',
                  { capabilitiesLabel: dvCapabilitiesLabel(dolbyVision) },
                )
              : t('How Dolby Vision is handled. Auto uses your screen; Strip → HDR10 helps if a title plays black.')
          }
          sublabelLines={2}
          choices={{
            title: t('Dolby Vision'),
            subtitle: dolbyVision
              ? t(
                  'Auto picks: {decisionLabel}. Override it only if Dolby Vision plays black, green or washed out on this device.',
                  { decisionLabel: dvDecisionLabel(dolbyVision) },
                )
              : t('How Dolby Vision video is played on this phone.'),
            options: [
              {
                id: 'auto',
                label: t('Auto'),
                description: t(
                  'Match this device automatically. Change it only if Dolby Vision looks black, green or washed out.',
                ),
                icon: Zap,
              },
              {
                id: 'native',
                label: t('Native'),
                description: t('Always hand Dolby Vision to the decoder. Best if your screen truly supports DV.'),
                icon: Palette,
              },
              {
                id: 'strip_hdr10',
                label: t('Strip → HDR10'),
                description: t(
                  'Remove the Dolby Vision layer and play the HDR10 base. Fixes black screens on phones that wrongly claim DV support.',
                ),
                icon: Palette,
              },
              {
                id: 'strip_tonemap',
                label: t('Strip + Tonemap'),
                description: t('Remove Dolby Vision and tonemap to standard color, for screens without HDR.'),
                icon: Palette,
              },
              {
                id: 'convert_dv81',
                label: t('Convert P7→DV8.1'),
                description: t(
                  'Force on-the-fly Profile 7 → 8.1 conversion. Needs a DV screen plus a single-layer (P8) decoder.',
                ),
                icon: Palette,
              },
            ],
          }}
          selectedId={settings.dolbyVisionHandling}
          unknownLabel={t('Auto')}
          onChoose={(dolbyVisionHandling) => updateSettings({ dolbyVisionHandling })}
          last
        />
      </SettingsGroup>
    </>
  );
}
