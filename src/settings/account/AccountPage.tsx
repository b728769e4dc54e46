import { useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { useParentalPin } from '#/account/pin/ParentalPinProvider';
import { KID_PIN_LOCKED_MESSAGE, pinResetLabel } from '#/account/pin/pinErrors';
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
        <Row icon={LogIn} label={t('~yztf9x')} sublabel={t('~aw68br')} onPress={resetToAuth} last />
      </SettingsGroup>
    );
  }
  return (
    <>
      <SettingsGroup title={t('~gxdmon')}>
        <Row
          icon={Users}
          label={t('~1k58fin')}
          sublabel={t('~c5q6u2')}
          onPress={() => navigation.navigate('ProfileSelect', { mode: 'switch' })}
        />
        <StartModeRow isKid={profile?.isKid === true} />
        <PinRows />
      </SettingsGroup>
      <SettingsGroup title={t('~tks02o')}>
        <SettingToggle
          name="errorReportingEnabled"
          icon={AlertCircle}
          label={t('~eltomg')}
          sublabel={t('~13c4mbj')}
          info={t('~1wix568')}
          last
        />
      </SettingsGroup>
      {/* "Watch history cleared" is true of one profile only. */}
      <AccountActions key={profile?.id} />
    </>
  );
}

function StartModeRow({ isKid }: { isKid: boolean }) {
  const { requirePin } = useParentalPin();
  const [mode, setMode] = useState(profileService.getStartMode);
  const row = {
    icon: UserCheck,
    label: t('~a0hvr4'),
    valueText: mode === 'ask' ? t('~7kt28u') : t('~11455oe'),
    sublabelLines: 2,
  };
  if (isKid) return <Row {...row} sublabel={t('~1ozsqrn')} />;
  return (
    <ChoiceRow
      {...row}
      sublabel={t('~16244vy')}
      mayOpen={() => requirePin(t('~1jxnduh'))}
      choices={{
        title: row.label,
        subtitle: t('~1sotiwf'),
        options: [
          { id: 'ask', label: t('~3mx495'), description: t('~f2hkk4'), icon: Users },
          { id: 'last', label: t('~1puzcb1'), description: t('~1senl9c'), icon: UserCheck },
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
  const state = hasPin ? t('~1gxcrk7') : t('~evkkeu');
  return (
    <>
      <Row
        icon={Lock}
        label={t('~vvs9oa')}
        sublabel={canManagePin ? t('~b3q4q4') : KID_PIN_LOCKED_MESSAGE}
        sublabelLines={2}
        valueText={hasPin === undefined ? undefined : state}
        onPress={canManagePin ? openPinManager : undefined}
        last={!hasPin}
      />
      {hasPin && (
        <Row icon={Lock} label={pinResetLabel(canManagePin)} sublabel={t('~j8xl1z')} onPress={openPinReset} last />
      )}
    </>
  );
}
