import { useSettings } from '#/core/settings/SettingsProvider';
import { ENABLED_LOCALES, I18N_DEV } from '#/i18n/locales';
import { t } from '#/i18n/messages';
import { appIconSupported } from '#/ui/brand/appIconBridge';
import { EyeOff, Globe, Package, Play, Star, Users } from '#/ui/icons/icons';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { ChoiceRow, ModalRow, SettingToggle } from '../settingControls';
import { AppIconSection } from './AppIconSection';
import { HomeRowOrderEditor } from './HomeRowOrderEditor';
import { ThemeSection } from './ThemeSection';

export function GeneralPage() {
  const { settings, updateSettings } = useSettings();
  return (
    <>
      <SettingsGroup title={t('~1e74dsg')}>
        <ThemeSection last={!I18N_DEV && !appIconSupported} />
        {I18N_DEV && <LanguageSection last={!appIconSupported} />}
        {appIconSupported && <AppIconSection />}
      </SettingsGroup>
      <SettingsGroup title={t('~1jwecsi')}>
        <ModalRow icon={Package} label={t('~1ymeb8q')} sublabel={t('~1rrizdn')}>
          <HomeRowOrderEditor />
        </ModalRow>
        <ChoiceRow
          icon={Play}
          label={t('~1ghsz00')}
          choices={{
            title: t('~1ff8wol'),
            subtitle: t('~kokqt3'),
            options: [
              { id: 'default', label: t('~1u8qn3j'), description: t('~j125e5'), icon: Play },
              { id: 'horizontal-poster', label: t('~3jz8ov'), description: t('~1k4yaeq'), icon: Play },
              { id: 'horizontal-backdrop', label: t('~id2io7'), description: t('~gdmmiw'), icon: Play },
            ],
          }}
          selectedId={settings.continueWatchingLayout}
          unknownLabel={t('~1u8qn3j')}
          onChoose={(continueWatchingLayout) => updateSettings({ continueWatchingLayout })}
        />
        <SettingToggle name="showFriendsOnHome" icon={Users} label={t('~mxfe27')} last />
      </SettingsGroup>
      <SettingsGroup title={t('~m52yr0')}>
        <SettingToggle name="showRatingsOnPosters" icon={Star} label={t('~mg2d29')} />
        <SettingToggle name="blurUnwatchedEpisodes" icon={EyeOff} label={t('~1tatipn')} last />
      </SettingsGroup>
    </>
  );
}

function LanguageSection({ last }: { last: boolean }) {
  const { settings, updateSettings } = useSettings();
  const options = [{ code: '', name: t('~xzsg1i') }, ...ENABLED_LOCALES].map(({ code, name }) => ({
    id: code,
    label: name,
    icon: Globe,
  }));
  return (
    <ChoiceRow
      icon={Globe}
      label={t('~xorwp8')}
      sublabel={t('~o5x47c')}
      choices={{ title: t('~xorwp8'), options }}
      selectedId={settings.uiLanguage ?? ''}
      onChoose={(uiLanguage) => updateSettings({ uiLanguage })}
      last={last}
    />
  );
}
