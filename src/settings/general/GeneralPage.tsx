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
      <SettingsGroup title={t('Appearance')}>
        <ThemeSection last={!I18N_DEV && !appIconSupported} />
        {I18N_DEV && <LanguageSection last={!appIconSupported} />}
        {appIconSupported && <AppIconSection />}
      </SettingsGroup>
      <SettingsGroup title={t('Home page')}>
        <ModalRow icon={Package} label={t('Rows on Home')} sublabel={t('Reorder or hide your home rows.')} ownScroll>
          <HomeRowOrderEditor />
        </ModalRow>
        <ChoiceRow
          icon={Play}
          label={t('Continue watching layout')}
          choices={{
            title: t('Continue Watching layout'),
            subtitle: t('How Continue Watching cards look on the home screen.'),
            options: [
              {
                id: 'default',
                label: t('Classic'),
                description: t('Classic backdrop cards stacked vertically.'),
                icon: Play,
              },
              {
                id: 'horizontal-poster',
                label: t('Poster and info'),
                description: t('Poster thumbnail with show info on the right.'),
                icon: Play,
              },
              {
                id: 'horizontal-backdrop',
                label: t('Backdrop'),
                description: t('Full backdrop with title and progress overlay.'),
                icon: Play,
              },
            ],
          }}
          selectedId={settings.continueWatchingLayout}
          unknownLabel={t('Classic')}
          onChoose={(continueWatchingLayout) => updateSettings({ continueWatchingLayout })}
        />
        <SettingToggle name="showFriendsOnHome" icon={Users} label={t('Friends button on Home')} last />
      </SettingsGroup>
      <SettingsGroup title={t('Posters and episodes')}>
        <SettingToggle name="showRatingsOnPosters" icon={Star} label={t('Show ratings on posters')} />
        <SettingToggle name="blurUnwatchedEpisodes" icon={EyeOff} label={t('Blur unwatched episode thumbnails')} last />
      </SettingsGroup>
    </>
  );
}

function LanguageSection({ last }: { last: boolean }) {
  const { settings, updateSettings } = useSettings();
  const options = [{ code: '', name: t('System default') }, ...ENABLED_LOCALES].map(({ code, name }) => ({
    id: code,
    label: name,
    icon: Globe,
  }));
  return (
    <ChoiceRow
      icon={Globe}
      label={t('Language')}
      sublabel={t('The language Kinzo uses for this profile.')}
      choices={{ title: t('Language'), options }}
      selectedId={settings.uiLanguage ?? ''}
      onChoose={(uiLanguage) => updateSettings({ uiLanguage })}
      last={last}
    />
  );
}
