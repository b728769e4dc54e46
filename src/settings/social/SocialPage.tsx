import { useProfiles } from '#/account/ProfileProvider';
import { useAuth } from '#/core/session/AuthProvider';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { AtSign, Eye, Tv, Users } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { AppFriendCodeRow, loadFriendCode, PrivacyRow } from './SocialRows';

export function SocialPage() {
  const navigation = useRootNavigation();
  const user = useAuth((state) => state.user);
  const profileId = useProfiles((state) => state.activeProfile?.id);
  const code = useLoaded(user?.id, loadFriendCode);
  const openFriends = () => navigation.navigate('Friends');
  return (
    <>
      <SettingsGroup title={t('~vgm9nn')}>
        <Row
          icon={AtSign}
          label={t('~1szuc1f')}
          sublabel={t('~1y0jryi')}
          sublabelLines={2}
          valueText={user?.username ? `@${user.username}` : t('~evkkeu')}
          last={!code}
        />
        {code && <AppFriendCodeRow code={code} />}
      </SettingsGroup>
      <SettingsGroup title={t('~fmacp7')}>
        <Row icon={Users} label={t('~fmacp7')} onPress={openFriends} />
        {user && (
          <>
            <PrivacyRow
              name="activity_visible"
              owners={[user.id, profileId]}
              icon={Eye}
              label={t('~cl2yf6')}
              sublabel={t('~po44of')}
              info={t('~qik74r')}
            />
            <PrivacyRow
              name="findable_by_name"
              owners={[user.id]}
              icon={AtSign}
              label={t('~nheb0m')}
              sublabel={t('~1c0othf')}
              info={t('~1fjxqso')}
            />
            <PrivacyRow
              name="kids_activity"
              owners={[user.id, profileId]}
              icon={Eye}
              label={t('~1ki38cu')}
              sublabel={t('~v7xbgx')}
              info={t('~1ggf81c')}
            />
          </>
        )}
        <Row
          icon={Tv}
          label={t('~hcm253')}
          badge={<LabelPill quiet text={t('~d93fvh')} />}
          sublabel={t('~48lfxy')}
          sublabelLines={2}
          onPress={openFriends}
          last
        />
      </SettingsGroup>
    </>
  );
}
