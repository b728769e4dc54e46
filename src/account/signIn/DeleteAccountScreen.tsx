import { useState } from 'react';
import { ActivityIndicator, Pressable, ScrollView, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { FIELD_HEIGHT, FormField } from '#/ui/form/FormField';
import { ShieldAlert, Trash2 } from '#/ui/icons/icons';
import { BackButton } from '#/ui/navigation/BackButton';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { accountFailureText, responseBody } from '../failureText';

const CONFIRMATION = 'DELETE';

export function DeleteAccountScreen() {
  const styles = useThemedStyles(themedStyles);
  const { error: danger } = useThemeColors();
  const insets = useSafeAreaInsets();
  const { deleteAccount } = useAuth();
  const [password, setPassword] = useState('');
  const [confirmation, setConfirmation] = useState('');
  const [isDeleting, setDeleting] = useState(false);
  const [error, setError] = useState<string>();

  const isConfirmed = confirmation.trim().toUpperCase() === CONFIRMATION;

  const submit = async () => {
    if (isDeleting) return;
    if (password === '') return setError(t('Enter your password to continue'));
    if (!isConfirmed) return setError(t('Type DELETE to confirm you really want to delete your account'));
    setDeleting(true);
    setError(undefined);
    try {
      // Doesn't leave the screen: the app resets the navigation when the session ends.
      await deleteAccount(password);
    } catch (failure) {
      const isUnconfirmed = responseBody(failure).code === 'CONFIRMATION_REQUIRED';
      setError(
        isUnconfirmed
          ? t('Type DELETE to confirm you really want to delete your account')
          : accountFailureText(failure, t('Failed to delete account')),
      );
    }
    setDeleting(false);
  };

  return (
    <View style={[styles.screen, { paddingTop: insets.top + 8 }]}>
      <View style={styles.header}>
        <BackButton />
        <Text role="heading" style={styles.title}>
          {t('Delete Account')}
        </Text>
      </View>
      <ScrollView
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.body, { paddingBottom: insets.bottom + 48 }]}
      >
        <View style={styles.warning}>
          <View style={styles.warningHead}>
            <ShieldAlert size={20} color={danger} />
            <Text style={styles.warningTitle}>{t('This action is permanent and cannot be undone.')}</Text>
          </View>
          <Text style={styles.warningText}>
            {t(
              'Your account, profiles, library, watch history, progress, addons and synced data are deleted right away. Payment records needed for accounting are kept, and backups clear within 30 days.',
            )}
          </Text>
        </View>
        <FormField
          value={password}
          onChangeText={setPassword}
          label={t('Enter your password to confirm')}
          secureTextEntry
          autoCapitalize="none"
          autoCorrect={false}
          autoComplete="current-password"
          readOnly={isDeleting}
        />
        <FormField
          value={confirmation}
          onChangeText={setConfirmation}
          onSubmitEditing={submit}
          label={t('Type DELETE to confirm')}
          autoCapitalize="characters"
          autoCorrect={false}
          autoComplete="off"
          readOnly={isDeleting}
        />
        {error && (
          <Text role="alert" style={styles.error}>
            {error}
          </Text>
        )}
        <Pressable
          role="button"
          aria-label={t('Delete My Account')}
          aria-busy={isDeleting}
          disabled={isDeleting || password === '' || !isConfirmed}
          onPress={submit}
          style={({ pressed }) => [
            styles.button,
            (password === '' || !isConfirmed) && styles.blocked,
            pressed && styles.pressed,
          ]}
        >
          {isDeleting ? (
            <ActivityIndicator size="small" color="#fff" />
          ) : (
            <>
              <Trash2 size={18} color="#fff" />
              <Text style={styles.buttonText}>{t('Delete My Account')}</Text>
            </>
          )}
        </Pressable>
      </ScrollView>
    </View>
  );
}

const COLUMN = { width: '100%', maxWidth: 600, alignSelf: 'center' } as const;

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  header: {
    ...COLUMN,
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    padding: spacing.lg,
    paddingTop: 4,
  },
  title: { color: colors.text, fontSize: 20, fontWeight: '800' },
  body: { ...COLUMN, gap: spacing.md, paddingHorizontal: spacing.lg },
  warning: {
    gap: 10,
    marginBottom: spacing.sm,
    padding: spacing.lg,
    borderRadius: radius.lg,
    backgroundColor: withAlpha(colors.error, 0.1),
  },
  warningHead: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  warningTitle: { flex: 1, color: colors.error, fontSize: 15, lineHeight: 20, fontWeight: '700' },
  warningText: { color: colors.textSecondary, fontSize: 14, lineHeight: 21 },
  error: { color: colors.error, fontSize: 14, lineHeight: 19 },
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 10,
    minHeight: FIELD_HEIGHT,
    marginTop: spacing.sm,
    borderRadius: radius.full,
    backgroundColor: colors.error,
  },
  blocked: { opacity: 0.4 },
  pressed: { opacity: 0.7 },
  buttonText: { color: '#fff', fontSize: 16, fontWeight: '700' },
}));
