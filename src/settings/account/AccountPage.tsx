import { useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { useParentalPin } from '#/account/pin/ParentalPinProvider';
import { kidPinLockedText, pinResetLabel } from '#/account/pin/pinErrors';
import { profileService } from '#/account/profileService';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { AlertCircle, Lock, LogIn, UserCheck, Users } from '#/ui/icons/icons';
import { resetToAuth } from '#/ui/navigation/navigationRef';
import { useRootNavigation } from '#/ui/navigation/routes';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { ChoiceRow, SettingToggle } from '../settingControls';
import { AccountActions } from './AccountActions';

export function AccountPage() {
  const navigation = useRootNavigation();
  const user = useAuth((state) => state.user);
  const profile = useProfiles((state) => state.activeProfile);
  if (!user) {
    return (
      <SettingsGroup>
        <Row
          icon={LogIn}
          label={t('Sign in or create an account')}
          sublabel={t('Sync your library across devices.')}
          onPress={resetToAuth}
          last
        />
      </SettingsGroup>
    );
  }
  return (
    <>
      <SettingsGroup title={t('Profiles')}>
        <Row
          icon={Users}
          label={t('Manage profiles')}
          sublabel={t('Switch profile or manage them.')}
          onPress={() => navigation.navigate('ProfileSelect', { mode: 'switch' })}
        />
        <StartModeRow isKid={profile?.isKid === true} />
        <PinRows />
      </SettingsGroup>
      <SettingsGroup title={t('Privacy')}>
        <SettingToggle
          name="errorReportingEnabled"
          icon={AlertCircle}
          label={t('Anonymous error reporting')}
          sublabel={t('Helps us fix bugs. No account or titles.')}
          info={t(
            'When playback fails or the app crashes, Kinzo sends a short technical report, such as the error, app version and device model. It also counts how many videos start. It never includes your account, email or what you watch. This phone only.',
          )}
          last
        />
      </SettingsGroup>
      {/* Remounted for each profile, since "Watch history cleared" applies to a single profile. */}
      <AccountActions key={profile?.id} />
    </>
  );
}

function StartModeRow({ isKid }: { isKid: boolean }) {
  const { requirePin } = useParentalPin();
  const [mode, setMode] = useState(profileService.getStartMode);
  const row = {
    icon: UserCheck,
    label: t('When Kinzo opens'),
    valueText: mode === 'ask' ? t('Ask|who watches') : t('Last profile'),
    sublabelLines: 2,
  };
  if (isKid) return <Row {...row} sublabel={t('Only a grown-up profile can change this.')} />;
  return (
    <ChoiceRow
      {...row}
      sublabel={t('On this device, when there is more than one profile.')}
      mayOpen={() => requirePin(t('Enter the parental PIN to change who Kinzo opens as.'))}
      choices={{
        title: row.label,
        subtitle: t('Applies to this device only. With a single profile, Kinzo always opens in it.'),
        options: [
          {
            id: 'ask',
            label: t("Ask who's watching"),
            description: t('Show the profile picker every time the app starts.'),
            icon: Users,
          },
          {
            id: 'last',
            label: t('Continue with the last profile'),
            description: t('Open in the profile used last on this device.'),
            icon: UserCheck,
          },
        ],
      }}
      selectedId={mode}
      onChoose={(chosen) => {
        profileService.setStartMode(chosen);
        setMode(chosen);
      }}
    />
  );
}

function PinRows() {
  const { hasPin, canManagePin, openPinManager, openPinReset } = useParentalPin();
  const state = hasPin ? t('On') : t('Not set');
  return (
    <>
      <Row
        icon={Lock}
        label={t('Parental PIN')}
        sublabel={canManagePin ? t('Locks kid profiles and management.') : kidPinLockedText()}
        sublabelLines={2}
        valueText={hasPin === undefined ? undefined : state}
        onPress={canManagePin ? openPinManager : undefined}
        last={!hasPin}
      />
      {hasPin && (
        <Row
          icon={Lock}
          label={pinResetLabel(canManagePin)}
          sublabel={t('Reset the PIN with your account password.')}
          onPress={openPinReset}
          last
        />
      )}
    </>
  );
}
