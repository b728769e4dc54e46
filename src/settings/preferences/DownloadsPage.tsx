import { t } from '#/i18n/messages';
import { CloudDownload, HardDrive, Wifi } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { SettingToggle } from '../settingControls';

export function DownloadsPage() {
  const navigation = useRootNavigation();
  return (
    <>
      <SettingsGroup>
        <SettingToggle
          name="downloadsEnabled"
          icon={CloudDownload}
          label={t('Offline downloads')}
          sublabel={t('Show the Download button.')}
        />
        <SettingToggle name="downloadWifiOnly" icon={Wifi} label={t('Download on Wi-Fi only')} last />
      </SettingsGroup>
      <SettingsGroup>
        <Row icon={HardDrive} label={t('Manage downloads')} onPress={() => navigation.navigate('Downloads')} last />
      </SettingsGroup>
    </>
  );
}
