import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import {
  readSubtitleAutoLoad,
  SECONDARY_SUBTITLE_NONE_ID,
  secondarySubtitlePickerId,
  subtitleStartModeFromFlags,
  subtitleStartOptions,
  subtitleStartPatch,
} from '#/subtitles/choice/subtitleStartMode';
import { Captions, CaptionsOff, Ear, Globe, MessageSquare, RefreshCw, Type } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { ChoiceRow, SettingToggle } from '../settingControls';
import { languageChoices } from './languageChoices';

const startIcon = (mode: string) => (mode === 'off' ? CaptionsOff : Captions);

export function SubtitlesPage() {
  const navigation = useRootNavigation();
  const { settings, updateSettings } = useSettings();
  const { subtitlesOffByDefault, subtitles, secondarySubtitleLanguage } = settings;
  const startMode = subtitleStartModeFromFlags({ subtitlesOffByDefault, autoLoad: readSubtitleAutoLoad(subtitles) });
  const languages = languageChoices(t('~1gugxtb'), MessageSquare);
  return (
    <>
      <SettingsGroup title={t('~126q7d1')}>
        <ChoiceRow
          icon={Globe}
          label={t('~1gugxtb')}
          choices={languages}
          selectedId={settings.subtitleLanguage}
          onChoose={(subtitleLanguage) => updateSettings({ subtitleLanguage })}
        />
        <ChoiceRow
          icon={Globe}
          label={t('~xsg9io')}
          choices={{
            title: t('~xsg9io'),
            subtitle: t('~kkzy5s'),
            options: [
              { id: SECONDARY_SUBTITLE_NONE_ID, label: t('~1x3ah2c'), icon: MessageSquare },
              ...languages.options,
            ],
          }}
          selectedId={secondarySubtitlePickerId(secondarySubtitleLanguage)}
          unknownLabel={secondarySubtitleLanguage}
          onChoose={(id) => updateSettings({ secondarySubtitleLanguage: id === SECONDARY_SUBTITLE_NONE_ID ? '' : id })}
        />
        <SettingToggle name="preferHearingImpaired" icon={Ear} label={t('~khmnkd')} sublabel={t('~e7dmjy')} last />
      </SettingsGroup>
      <SettingsGroup title={t('~1qodduu')}>
        <ChoiceRow
          icon={startIcon(startMode)}
          label={t('~1m1bcoq')}
          choices={{
            title: t('~1m1bcoq'),
            subtitle: t('~ck9bw5'),
            options: subtitleStartOptions().map((option) => ({ ...option, icon: startIcon(option.id) })),
          }}
          selectedId={startMode}
          onChoose={(mode) => updateSettings(subtitleStartPatch(mode, settings))}
        />
        <SettingToggle
          name="subtitleAutoSync"
          sublabelLines={2}
          icon={RefreshCw}
          label={t('~ffnxz5')}
          sublabel={t('~dfcmw8')}
          info={t('~qoissm')}
          last
        />
      </SettingsGroup>
      <SettingsGroup title={t('~12atjvc')}>
        <Row
          icon={Type}
          label={t('~oqvkf1')}
          sublabel={t('~13w4d4l')}
          onPress={() => navigation.navigate('SubtitleSettings')}
          last
        />
      </SettingsGroup>
    </>
  );
}
