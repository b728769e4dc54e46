import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Text, View } from 'react-native';
import { useAuth } from '#/core/session/AuthProvider';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { guestSession } from '#/core/session/guestSession';
import { t } from '#/i18n/messages';
import { BrandLoadingScreen } from '#/ui/brand/BrandLoadingScreen';
import { NimboButton } from '#/ui/controls/NimboButton';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FormScreen } from '#/ui/form/FormScreen';
import { CloudOff, LogOut, Pencil, Plus, RefreshCw, Shield, TriangleAlert } from '#/ui/icons/icons';
import { resetToHome } from '#/ui/navigation/navigationRef';
import { useRootNavigation, useRouteParams } from '#/ui/navigation/routes';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useProfiles } from '../ProfileProvider';
import { useParentalPin } from '../pin/ParentalPinProvider';
import { useMayLeaveKidProfile } from '../pin/useMayLeaveKidProfile';
import { MAX_PROFILES } from '../profileLimits';
import type { Profile } from '../profileService';
import { decideStartupPicker, type ProfileSelectMode } from '../profileStartDecisions';
import { useMayLeaveAccount } from '../useMayLeaveAccount';
import { ProfileEditor } from './ProfileEditor';
import { ProfileGrid } from './ProfileGrid';
import { draftOfNewProfile, draftOfProfile, type ProfileDraft } from './profileDraft';

/** Switches to a profile. Leaving a kid's profile requires the parental PIN. */
function useEnterProfile(onEntered: (profile: Profile) => void) {
  const navigation = useRootNavigation();
  const { switchProfile } = useProfiles();
  const mayLeaveKidProfile = useMayLeaveKidProfile();
  const [enteringId, setEnteringId] = useState<string>();
  // A ref, since a second quick tap comes before the next render.
  const isEntering = useRef(false);

  const enter = async (profile: Profile) => {
    if (isEntering.current) return;
    isEntering.current = true;
    setEnteringId(profile.id);
    const mayLeave = profile.isKid || (await mayLeaveKidProfile());
    if (mayLeave && navigation.isFocused()) {
      switchProfile(profile.id);
      onEntered(profile);
    }
    isEntering.current = false;
    setEnteringId(undefined);
  };
  return { enteringId, enter };
}

/** "Who's watching?": at startup, to switch profiles, and to manage them. */
export function ProfileSelectScreen() {
  const mode: ProfileSelectMode = useRouteParams<'ProfileSelect'>()?.mode ?? 'auth';
  const navigation = useRootNavigation();
  const { profiles, activeProfile, isLoading, loadFailed } = useProfiles();
  const { requirePin } = useParentalPin();
  const [wasManageOpened, setManageOpened] = useState(false);
  const [isAskingPin, setAskingPin] = useState(false);
  const [edited, setEdited] = useState<ProfileDraft | null>(null);
  const isManaged = mode === 'manage' || wasManageOpened;
  const isMainActive = activeProfile !== null && activeProfile.id === profiles[0]?.id;

  const hasLeft = useRef(false);
  const goIntoApp = () => {
    if (!hasLeft.current) navigation.reset({ index: 0, routes: [{ name: 'MainTabs' }] });
    hasLeft.current = true;
  };
  const { enteringId, enter } = useEnterProfile(({ isKid }) => {
    if (mode === 'auth') goIntoApp();
    // Switching to a kid's profile closes the manage view, which an adult's PIN has opened.
    else if (!isManaged || isKid) navigation.goBack();
  });

  const picker = decideStartupPicker({
    mode: isManaged ? 'manage' : mode,
    isLoading,
    profiles,
    activeProfileId: activeProfile?.id,
    guestProfileId: GUEST_PROFILE_ID,
  });
  const enterByItself = useEffectEvent(goIntoApp);
  useEffect(() => {
    if (picker === 'enter') enterByItself();
  }, [picker]);

  const closeManaged = () => (wasManageOpened ? setManageOpened(false) : navigation.goBack());
  useBackStep({
    has: () => edited !== null || wasManageOpened,
    run: () => (edited ? setEdited(null) : setManageOpened(false)),
  });

  if (loadFailed && profiles.length === 0) return <NoProfiles />;
  if (edited) {
    return (
      <ProfileEditor
        start={edited}
        // A slow save must not close the editor of the next profile.
        onClose={() => setEdited((current) => (current === edited ? null : current))}
        onUse={enter}
      />
    );
  }
  if (picker !== 'show') return <BrandLoadingScreen />;
  return (
    <ProfileGrid
      isManaged={isManaged}
      enteringId={enteringId}
      onPress={(profile) => (isManaged ? setEdited(draftOfProfile(profile)) : void enter(profile))}
      onBack={mode === 'switch' && !isManaged ? () => navigation.goBack() : undefined}
    >
      {isManaged ? (
        <ManageActions isMainActive={isMainActive} onAdd={setEdited} onDone={closeManaged} />
      ) : (
        mode === 'switch' &&
        isMainActive && (
          <NimboButton
            kind="text"
            icon={Pencil}
            label={t('Manage profiles')}
            busy={isAskingPin}
            onPress={async () => {
              setAskingPin(true);
              if (await requirePin(t('Enter the parental PIN to manage profiles.'))) setManageOpened(true);
              setAskingPin(false);
            }}
          />
        )
      )}
    </ProfileGrid>
  );
}

interface ManageActionsProps {
  isMainActive: boolean;
  onAdd: (draft: ProfileDraft) => void;
  onDone: () => void;
}

function ManageActions({ isMainActive, onAdd, onDone }: ManageActionsProps) {
  const styles = useThemedStyles(themedStyles);
  const { showDialog } = useDialog();
  const { profiles, canCreateMore } = useProfiles();

  const add = (isKid: boolean) => {
    if (isKid && !isMainActive) {
      showDialog({
        title: t('Main profile required'),
        message: t('Only the main profile can create kids profiles.'),
        icon: TriangleAlert,
      });
    } else onAdd(draftOfNewProfile(isKid, profiles));
  };
  return (
    <>
      {profiles.length >= MAX_PROFILES && (
        <Text style={styles.note}>{t('{max} profiles is the maximum.', { max: String(MAX_PROFILES) })}</Text>
      )}
      {canCreateMore && (
        <NimboButton
          kind="secondary"
          icon={Plus}
          label={t('Add Profile')}
          onPress={() => add(false)}
          style={styles.button}
        />
      )}
      {canCreateMore && isMainActive && (
        <NimboButton
          kind="secondary"
          icon={Shield}
          label={t('Add Kids')}
          onPress={() => add(true)}
          style={styles.button}
        />
      )}
      <NimboButton label={t('Done')} onPress={onDone} style={styles.button} />
    </>
  );
}

/** Shown when the profiles could not be loaded and this device has no cached ones. */
function NoProfiles() {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary } = useThemeColors();
  const { logout } = useAuth();
  const { loadProfiles } = useProfiles();
  const mayLeave = useMayLeaveAccount();
  const [busy, setBusy] = useState<'loading' | 'leaving'>();
  const tryAgain = async () => {
    setBusy('loading');
    await loadProfiles();
    setBusy(undefined);
  };
  const leave = async () => {
    // Asks nothing if a guest has just created the account: signing out makes them a guest again, with their data.
    const isGuestAgain = guestSession.isAdoptionPending();
    setBusy('leaving');
    if (isGuestAgain || (await mayLeave())) await logout();
    setBusy(undefined);
    if (isGuestAgain) resetToHome();
  };
  return (
    <FormScreen top={28} bottom={24}>
      <View style={styles.failure}>
        <CloudOff size={44} strokeWidth={1.8} color={textSecondary} />
        <Text role="heading" style={styles.failureTitle}>
          {t('Your profiles could not be loaded')}
        </Text>
        <Text style={styles.note}>{t('Check your connection. Kinzo keeps trying.')}</Text>
        <NimboButton
          icon={RefreshCw}
          label={t('Try again')}
          busy={busy === 'loading'}
          onPress={tryAgain}
          style={styles.button}
        />
        <NimboButton
          kind="text"
          muted
          icon={LogOut}
          label={t('Use another account')}
          busy={busy === 'leaving'}
          onPress={leave}
        />
      </View>
    </FormScreen>
  );
}

const themedStyles = themed((colors) => ({
  button: { width: 280, maxWidth: '100%' },
  note: { color: colors.textSecondary, fontSize: 14, lineHeight: 20, textAlign: 'center' },
  failure: { alignItems: 'center', gap: spacing.md },
  failureTitle: { color: colors.text, fontSize: 20, fontWeight: '800', textAlign: 'center' },
}));
