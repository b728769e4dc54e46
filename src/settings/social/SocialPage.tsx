import { useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { useAuth } from '#/core/session/AuthProvider';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { shareLinkService } from '#/party/share/shareLinkService';
import { AtSign, Eye, Tv, Users } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { AppFriendCodeRow, PrivacyRow } from './SocialRows';

export function SocialPage() {
  const navigation = useRootNavigation();
  const user = useAuth((state) => state.user);
  const profileId = useProfiles((state) => state.activeProfile?.id);
  const [tries, setTries] = useState(0);
  const code = useLoaded(user && `${user.id} ${tries}`, () => shareLinkService.fetchOwnFriendCode());
  useWhenOnline(() => {
    if (!code) setTries(tries + 1);
  });
  const openFriends = () => navigation.navigate('Friends');
  return (
    <>
      <SettingsGroup title={t('You')}>
        <Row
          icon={AtSign}
          label={t('Account username')}
          sublabel={t('The name friends see. It cannot be changed.')}
          sublabelLines={2}
          valueText={user?.username ? `@${user.username}` : t('Not set')}
          last={!code}
        />
        {code && <AppFriendCodeRow code={code} />}
      </SettingsGroup>
      <SettingsGroup title={t('Friends')}>
        <Row icon={Users} label={t('Friends')} onPress={openFriends} />
        {user && (
          <>
            <PrivacyRow
              name="activity_visible"
              owners={[user.id, profileId]}
              icon={Eye}
              label={t('Show activity to friends')}
              sublabel={t('Friends see what you are watching.')}
              info={t('Let your friends see what you are currently watching.')}
            />
            <PrivacyRow
              name="findable_by_name"
              owners={[user.id]}
              icon={AtSign}
              label={t('Others can add me by name')}
              sublabel={t('Friends can find you by account name.')}
              info={t('People who know your account name can send you a friend request.')}
            />
            <PrivacyRow
              name="kids_activity"
              owners={[user.id, profileId]}
              icon={Eye}
              label={t('Kids activity sharing')}
              sublabel={t('Off by default: kids stay hidden.')}
              info={t('When off (default), what a kids profile watches is never shown to friends.')}
            />
          </>
        )}
        <Row
          icon={Tv}
          label={t('Watch Party')}
          badge={<LabelPill quiet text={t('BETA')} />}
          sublabel={t('Start or join from Friends. Invites and the room code live there.')}
          sublabelLines={2}
          onPress={openFriends}
          last
        />
      </SettingsGroup>
    </>
  );
}
