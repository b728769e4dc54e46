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
  const languages = languageChoices(t('Subtitle language'), MessageSquare);
  return (
    <>
      <SettingsGroup title={t('Languages')}>
        <ChoiceRow
          icon={Globe}
          label={t('Subtitle language')}
          choices={languages}
          selectedId={settings.subtitleLanguage}
          onChoose={(subtitleLanguage) => updateSettings({ subtitleLanguage })}
        />
        <ChoiceRow
          icon={Globe}
          label={t('Second subtitle language')}
          choices={{
            title: t('Second subtitle language'),
            subtitle: t('Loads automatically when a video has no subtitles in your main language.'),
            options: [{ id: SECONDARY_SUBTITLE_NONE_ID, label: t('None'), icon: MessageSquare }, ...languages.options],
          }}
          selectedId={secondarySubtitlePickerId(secondarySubtitleLanguage)}
          unknownLabel={secondarySubtitleLanguage}
          onChoose={(id) => updateSettings({ secondarySubtitleLanguage: id === SECONDARY_SUBTITLE_NONE_ID ? '' : id })}
        />
        <SettingToggle
          name="preferHearingImpaired"
          icon={Ear}
          label={t('Prefer hearing impaired (SDH)')}
          sublabel={t('Prefer subtitles that describe sounds.')}
          last
        />
      </SettingsGroup>
      <SettingsGroup title={t('Behaviour')}>
        <ChoiceRow
          icon={startIcon(startMode)}
          label={t('When a video starts')}
          choices={{
            title: t('When a video starts'),
            subtitle: t("Best match picks the file's own subtitle or an addon subtitle in your language."),
            options: subtitleStartOptions().map((option) => ({ ...option, icon: startIcon(option.id) })),
          }}
          selectedId={startMode}
          onChoose={(mode) => updateSettings(subtitleStartPatch(mode, settings))}
        />
        <SettingToggle
          name="subtitleAutoSync"
          sublabelLines={2}
          icon={RefreshCw}
          label={t('Sync addon subtitles automatically')}
          sublabel={t('Lines up addon subtitles with the video.')}
          info={t(
            'Works when the video has its own subtitle track to line up with. You can undo it from the subtitle list.',
          )}
          last
        />
      </SettingsGroup>
      <SettingsGroup title={t('Look')}>
        <Row
          icon={Type}
          label={t('Subtitle appearance')}
          sublabel={t('Size, height, text, outline and background.')}
          onPress={() => navigation.navigate('SubtitleSettings')}
          last
        />
      </SettingsGroup>
    </>
  );
}
