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
        <SettingToggle name="downloadsEnabled" icon={CloudDownload} label={t('~1a0hwzp')} sublabel={t('~1ujmc4u')} />
        <SettingToggle name="downloadWifiOnly" icon={Wifi} label={t('~1ozmmll')} last />
      </SettingsGroup>
      <SettingsGroup>
        <Row icon={HardDrive} label={t('~3q7t1i')} onPress={() => navigation.navigate('Downloads')} last />
      </SettingsGroup>
    </>
  );
}
