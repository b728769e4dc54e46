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

/** `dolbyVision` is the device's report, where it gave one. */
export function AudioVideoPage({ dolbyVision }: { dolbyVision: Fields | undefined }) {
  const { settings, updateSettings } = useSettings();
  const audio = playerAudioProps(settings);
  return (
    <>
      <SettingsGroup title={t('~xbulq0')}>
        <ChoiceRow
          icon={Mic}
          label={t('~1wkmjqq')}
          choices={languageChoices(t('~1wkmjqq'), Mic)}
          selectedId={settings.audioLanguage}
          onChoose={(audioLanguage) => updateSettings({ audioLanguage })}
        />
        <ToggleRow
          icon={Speaker}
          label={t('~4w3sg0')}
          sublabel={t('~1w8gzco')}
          info={t('~yycuxd')}
          value={audio.audioPassthrough}
          onToggle={(audioPassthrough) => updateSettings({ audioPassthrough })}
        />
        <SettingToggle
          name="nightMode"
          icon={AudioLines}
          label={t('~dih0wc')}
          sublabel={NIGHT_MODE_HINT()}
          info={t('~1sts26f')}
        />
        <ToggleRow
          icon={Headphones}
          label={t('~1eloxan')}
          sublabel={t('~1kdjyhb')}
          sublabelLines={2}
          info={t('~svc5ey')}
          value={audio.stereoDownmix}
          onToggle={(isOn) => updateSettings({ audioChannels: isOn ? 'stereo' : 'auto' })}
          last
        />
      </SettingsGroup>
      <SettingsGroup title={t('~165b4p9')}>
        <ChoiceRow
          icon={CirclePlay}
          label={t('~1dblla7')}
          sublabel={t('~1ljt6ez')}
          choices={{
            title: t('~1dblla7'),
            subtitle: t('~99ebaf'),
            options: [
              { id: 'auto', label: t('~1etc5ze'), description: t('~2q3wjd'), icon: Zap },
              { id: 'exo', label: t('~816ok9'), description: t('~xmge53'), icon: CirclePlay },
              { id: 'mpv', label: t('~mxr8gs'), description: t('~gstizr'), icon: Cpu },
            ],
          }}
          selectedId={settings.videoPlayerEngine}
          onChoose={(videoPlayerEngine) => updateSettings({ videoPlayerEngine })}
        />
        <ChoiceRow
          icon={Palette}
          label={t('~1syrr8x')}
          sublabel={dolbyVision ? t('~7p481u', { capabilitiesLabel: dvCapabilitiesLabel(dolbyVision) }) : t('~1h00ezw')}
          sublabelLines={2}
          choices={{
            title: t('~ivdvw2'),
            subtitle: dolbyVision ? t('~zug5y9', { decisionLabel: dvDecisionLabel(dolbyVision) }) : t('~1ihwyfo'),
            options: [
              { id: 'auto', label: t('~1etc5ze'), description: t('~zeutnw'), icon: Zap },
              { id: 'native', label: t('~1j0rju5'), description: t('~1e3lo0s'), icon: Palette },
              { id: 'strip_hdr10', label: t('~cf9846'), description: t('~sl6gy'), icon: Palette },
              { id: 'strip_tonemap', label: t('~14vrizm'), description: t('~vt7swi'), icon: Palette },
              { id: 'convert_dv81', label: t('~10vlqis'), description: t('~k71kxq'), icon: Palette },
            ],
          }}
          selectedId={settings.dolbyVisionHandling}
          unknownLabel={t('~1etc5ze')}
          onChoose={(dolbyVisionHandling) => updateSettings({ dolbyVisionHandling })}
          last
        />
      </SettingsGroup>
    </>
  );
}
