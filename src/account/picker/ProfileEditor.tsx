import { type ComponentRef, useRef, useState } from 'react';
import { ScrollView, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ProfileAvatar } from '#/cards/avatars/ProfileAvatar';
import { t } from '#/i18n/messages';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import { NimboButton } from '#/ui/controls/NimboButton';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FIELD_HEIGHT, FormField } from '#/ui/form/FormField';
import { Check, Shield, Trash2, TriangleAlert } from '#/ui/icons/icons';
import { BackButton } from '#/ui/navigation/BackButton';
import { useKeyboardOverlap } from '#/ui/text/keyboardOverlap';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { accountFailureText } from '../failureText';
import { useProfiles } from '../ProfileProvider';
import { useParentalPin } from '../pin/ParentalPinProvider';
import { MAX_PROFILE_NAME_LENGTH } from '../profileLimits';
import type { Profile, ProfileInput } from '../profileService';
import { DorbyColorPicker, DorbyIconPicker } from './dorbyPickers';
import { avatarFields, describeNameProblem, editedFields, type ProfileDraft } from './profileDraft';

interface ProfileEditorProps {
  start: ProfileDraft;
  onClose: () => void;
  onUse: (profile: Profile) => void;
}

/** Creates, edits or deletes a profile. */
export function ProfileEditor({ start, onClose, onUse }: ProfileEditorProps) {
  const styles = useThemedStyles(themedStyles);
  const { success, textMuted } = useThemeColors();
  const insets = useSafeAreaInsets();
  const { width } = useWindowDimensions();
  const { showDialog } = useDialog();
  const { hasPin, canManagePin, openPinManager } = useParentalPin();
  const { profiles, activeProfile, createProfile, updateProfile, deleteProfile } = useProfiles();
  const [draft, setDraft] = useState(start);
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const [nameProblem, setNameProblem] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const body = useRef<ComponentRef<typeof View>>(null);
  const covered = useKeyboardOverlap(body);

  const { profile, name, avatarImage } = draft;
  const main = profiles[0];
  const isMainActive = main !== undefined && activeProfile?.id === main.id;
  const isMain = profile !== undefined && profile.id === main?.id;
  const canChangeKid = isMainActive && !isMain;
  const change = (changes: Partial<ProfileDraft>) => setDraft((before) => ({ ...before, ...changes }));

  const run = async (failureTitle: string, operation: () => Promise<void>) => {
    setBusy(true);
    try {
      await operation();
      onClose();
    } catch (failure) {
      showDialog({
        title: failureTitle,
        message: accountFailureText(failure, t('Please try again.')),
        destructive: true,
      });
    }
    setBusy(false);
  };

  const suggestPin = () =>
    showDialog({
      title: t('Protect kid profiles with a PIN?'),
      message: t('Set a 4-digit parental PIN so only you can leave a kid profile or manage profiles.'),
      icon: Shield,
      actions: [{ label: t('Not now') }, { label: t('Set PIN'), onPress: openPinManager }],
    });

  const save = async () => {
    if (isBusy) return;
    const problem = describeNameProblem(draft, profiles);
    setNameProblem(problem);
    if (problem) return scroller.current?.scrollTo({ y: 0 });
    const isKid = canChangeKid ? draft.isKid : (profile?.isKid ?? false);
    const input: Required<ProfileInput> = { name: name.trim(), ...avatarFields(avatarImage), isKid };
    await run(profile ? t('Profile not saved') : t('Profile not created'), async () => {
      if (profile) {
        const changes = editedFields(profile, input);
        if (Object.keys(changes).length > 0) await updateProfile(profile.id, changes);
        return;
      }
      await createProfile(input);
      if (isKid && hasPin === false && canManagePin) suggestPin();
    });
  };

  const remove = () => {
    if (!profile || isBusy) return;
    if (profile.isKid && !isMainActive) {
      return showDialog({
        title: t('Main profile required'),
        message: t('Only the main profile can delete kids profiles.'),
        icon: TriangleAlert,
      });
    }
    const question = {
      title: t('Delete profile?'),
      message: t('Delete {name} and its saved data?', { name: profile.name }),
      icon: Trash2,
    };
    showDialog(
      confirmation(question, t('Delete'), () => void run(t('Profile not deleted'), () => deleteProfile(profile.id))),
    );
  };

  return (
    <View style={[styles.screen, { paddingTop: insets.top }]}>
      <View style={[styles.header, { maxWidth: column.maxWidth }]}>
        <BackButton label={t('Back')} onPress={onClose} />
        <Text role="heading" style={styles.title}>
          {profile ? t('Edit Profile') : t('New Profile')}
        </Text>
      </View>
      <View ref={body} style={styles.fill}>
        <ScrollView
          ref={scroller}
          keyboardShouldPersistTaps="handled"
          showsVerticalScrollIndicator={false}
          contentContainerStyle={[styles.body, column, { paddingBottom: insets.bottom + 32 + covered }]}
        >
          <View style={styles.preview}>
            <ProfileAvatar profile={{ avatarImage }} size={104} borderRadius={52} />
          </View>
          <DorbyColorPicker value={avatarImage} onChange={(key) => change({ avatarImage: key })} />
          <View>
            <Text style={styles.label}>{t('Name')}</Text>
            <FormField
              value={name}
              onChangeText={(text) => {
                change({ name: text.slice(0, MAX_PROFILE_NAME_LENGTH) });
                setNameProblem(undefined);
              }}
              onSubmitEditing={save}
              label={t('Profile name')}
              maxLength={MAX_PROFILE_NAME_LENGTH}
              autoCorrect={false}
              autoComplete="off"
              // Typing replaces a new profile's suggested name.
              selectTextOnFocus={!profile && name === start.name}
              invalid={nameProblem !== undefined}
            />
            {nameProblem && (
              <Text role="alert" style={styles.problem}>
                {nameProblem}
              </Text>
            )}
          </View>
          <View>
            <Text style={styles.label}>{t('Profile Picture')}</Text>
            <DorbyIconPicker
              value={avatarImage}
              keepKey={profile?.avatarImage}
              width={width - 2 * EDGE}
              onChange={(key) => change({ avatarImage: key })}
            />
          </View>
          <View style={styles.kids}>
            <Shield size={22} color={canChangeKid ? success : textMuted} />
            <View style={styles.fill}>
              <Text style={styles.kidsTitle}>{t('Kids Profile')}</Text>
              <Text style={styles.kidsText}>
                {isMain
                  ? t('The main profile cannot be a kids profile.')
                  : canChangeKid
                    ? t('Limits browse, search, and details to kids-safe content, and needs the parental PIN to leave.')
                    : t('Only the main profile can change kids profile settings.')}
              </Text>
            </View>
            <KinzoSwitch
              label={t('Kids Profile')}
              value={draft.isKid}
              disabled={!canChangeKid}
              onChange={(isKid) => change({ isKid })}
            />
          </View>
          <View style={styles.buttons}>
            {profile && profile.id !== activeProfile?.id && (
              <NimboButton
                kind="secondary"
                icon={Check}
                label={t('Use This Profile')}
                onPress={() => onUse(profile)}
                style={styles.button}
              />
            )}
            <NimboButton
              label={profile ? t('Save Changes') : t('Create Profile')}
              busy={isBusy}
              onPress={save}
              style={styles.button}
            />
            {profile && !isMain && (!profile.isKid || isMainActive) && (
              <NimboButton
                kind="danger"
                icon={Trash2}
                label={t('Delete Profile')}
                disabled={isBusy}
                onPress={remove}
                style={styles.button}
              />
            )}
          </View>
        </ScrollView>
      </View>
    </View>
  );
}

/**
 * Padding beside the content, which is as wide as the largest row of avatars. `column` isn't a themed style, since
 * these are scaled on tablets, but avatars aren't.
 */
const EDGE = 22;
const column = { maxWidth: 400 + 2 * EDGE, paddingHorizontal: EDGE };

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  fill: { flex: 1 },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'center',
    gap: spacing.md,
    width: '100%',
    paddingVertical: 12,
    paddingHorizontal: 16,
  },
  title: { color: colors.text, fontSize: 20, fontWeight: '800' },
  body: { width: '100%', alignSelf: 'center', gap: spacing.xl, paddingTop: 8 },
  preview: { alignItems: 'center' },
  label: { marginBottom: spacing.sm, color: colors.text, fontSize: 15, fontWeight: '700' },
  problem: { marginTop: 6, marginHorizontal: 4, color: colors.error, fontSize: 13, lineHeight: 18 },
  kids: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 14,
    padding: spacing.lg,
    borderRadius: radius.lg,
    backgroundColor: colors.cardBackground,
  },
  kidsTitle: { color: colors.text, fontSize: 15, fontWeight: '700' },
  kidsText: { marginTop: 3, color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  buttons: { gap: 10 },
  button: { minHeight: FIELD_HEIGHT },
}));
