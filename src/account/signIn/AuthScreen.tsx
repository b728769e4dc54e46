import { type ComponentRef, useEffect, useRef, useState } from 'react';
import { Pressable, Text, type TextInput, View } from 'react-native';
import { FORGOT_PASSWORD_URL } from '#/core/constants';
import { useAuth } from '#/core/session/AuthProvider';
import { SignInCancelledError } from '#/core/session/authService';
import { guestSession } from '#/core/session/guestSession';
import { t } from '#/i18n/messages';
import { offerToSavePassword } from '#/platform/input/savedPasswords';
import { openLink } from '#/platform/links';
import { WIDE_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { Wordmark } from '#/ui/brand/Wordmark';
import { NimboButton } from '#/ui/controls/NimboButton';
import { askToConfirm } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FIELD_HEIGHT, FormField } from '#/ui/form/FormField';
import { FormNotice } from '#/ui/form/FormNotice';
import { FormScreen } from '#/ui/form/FormScreen';
import { CloudOff, Download, Mail, TriangleAlert, User } from '#/ui/icons/icons';
import { resetToHome } from '#/ui/navigation/navigationRef';
import { useRootNavigation, useRouteParams } from '#/ui/navigation/routes';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { authErrorMessage } from '../failureText';
import { MAX_PROFILE_NAME_LENGTH } from '../profileLimits';
import { profileService } from '../profileService';
import { type AuthForm, describeFormProblem, describeUsernameProblem } from './authFieldRules';
import { ExplainedField } from './ExplainedField';
import { PasswordField } from './PasswordField';
import { trimEmail } from './trimEmail';

export function AuthScreen() {
  const styles = useThemedStyles(themedStyles);
  const navigation = useRootNavigation();
  const { login, register, withdrawSignIn, continueWithoutAccount, wasSessionEnded, wouldLoseUnsent } = useAuth();
  const { showDialog } = useDialog();
  const { mode, email = '', username = '', profileName = '' } = useRouteParams<'Auth'>() ?? {};
  const [isNewAccount, setNewAccount] = useState(mode === 'signup');
  const [form, setForm] = useState<AuthForm>({ email, password: '', username, profileName });
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState(wasSessionEnded ? t('Session ended, please sign in again') : undefined);
  const profileNameField = useRef<ComponentRef<typeof TextInput>>(null);
  const emailField = useRef<ComponentRef<typeof TextInput>>(null);
  const passwordField = useRef<ComponentRef<typeof TextInput>>(null);
  const passwordRule = isNewAccount ? t('8+ characters, with an uppercase, a lowercase and a number.') : undefined;
  const switchMode = () => {
    setNewAccount(!isNewAccount);
    setError(undefined);
  };
  useEffect(() => withdrawSignIn, [withdrawSignIn]);
  // Back returns to the form that the screen opened with, or to sign-in if there is no earlier screen.
  useBackStep({ has: () => isNewAccount !== (mode === 'signup' && navigation.canGoBack()), run: switchMode });

  const typed = (field: keyof AuthForm) => ({
    value: form[field],
    onChangeText: (text: string) => setForm((before) => ({ ...before, [field]: text })),
  });

  const send = async () => {
    const credentials = { email: trimEmail(form.email), password: form.password };
    setBusy(true);
    try {
      const user = isNewAccount
        ? await register({
            ...credentials,
            username: form.username.trim(),
            profileName: form.profileName.trim() || undefined,
          })
        : await login(credentials, () => agreesToReplace(credentials.email));
      offerToSavePassword();
      const { password: _, ...names } = form;
      const codeScreen = { name: 'EmailVerification', params: isNewAccount ? names : undefined } as const;
      navigation.reset({ index: 0, routes: [user.emailVerified === false ? codeScreen : { name: 'ProfileSelect' }] });
    } catch (failure) {
      if (!(failure instanceof SignInCancelledError)) setError(authErrorMessage(failure));
    }
    setBusy(false);
  };

  /** Warns that signing in to another account deletes the last user's unsent changes. */
  const agreesToLoseUnsent = (email?: string): Promise<boolean> => {
    if (!wouldLoseUnsent(email)) return Promise.resolve(true);
    const question = {
      title: t('Continue and lose changes?'),
      message: t(
        'The latest changes on this device have not reached the account that was signed in here. They are sent when you sign in to it again, and deleted if you continue.',
      ),
      icon: CloudOff,
    };
    return askToConfirm(showDialog, { ...question, destructive: true }, t('Continue'));
  };

  const agreesToReplace = async (email: string): Promise<boolean> => {
    if (!guestSession.isGuest()) return agreesToLoseUnsent(email);
    const hasDownloads = guestSession.hasDownloads();
    const aboutDownloads = t(
      'Your downloads stay on this device. You will find them again when you continue without an account.',
    );
    if (guestSession.hasGathered()) {
      const replaced = t(
        "Your account's data replaces the data on this device: library, history, addons and media servers here are deleted. To keep your library, history and addons, create a new account instead.",
      );
      const question = {
        title: t('Replace the data on this device?'),
        message: hasDownloads ? `${replaced} ${aboutDownloads}` : replaced,
        icon: TriangleAlert,
      };
      return askToConfirm(showDialog, { ...question, destructive: true }, t('Replace and sign in'));
    }
    const question = { title: t('Sign in without your downloads?'), message: aboutDownloads, icon: Download };
    return !hasDownloads || askToConfirm(showDialog, question, t('Sign in'));
  };

  const submit = async () => {
    if (isBusy) return;
    const problem = describeFormProblem(form, isNewAccount);
    setError(problem);
    if (!problem && (!isNewAccount || (await agreesToLoseUnsent()))) await send();
  };

  return (
    <FormScreen top={28} bottom={24}>
      <Wordmark height={52} beforeSignIn />
      <Text role="heading" style={styles.title}>
        {isNewAccount ? t('Create account') : t('Welcome back')}
      </Text>
      <View role="form" style={styles.fields}>
        <FormNotice text={error} />
        {isNewAccount && (
          <>
            <View>
              <ExplainedField
                {...typed('username')}
                label={t('Username')}
                icon={User}
                autoCapitalize="none"
                autoCorrect={false}
                autoComplete="nickname"
                returnKeyType="next"
                onSubmitEditing={() => profileNameField.current?.focus()}
                explanation={t('Permanent account username shown to friends. {rule} You still sign in with email.', {
                  rule: t('Letters, numbers, dots, dashes and underscores, no spaces.'),
                })}
              />
              <Text style={styles.hint}>
                {(form.username.trim() && describeUsernameProblem(form.username)) ||
                  t('Letters, numbers, dots, dashes and underscores, no spaces.')}
              </Text>
            </View>
            <ExplainedField
              {...typed('profileName')}
              ref={profileNameField}
              label={t('Main profile name')}
              icon={User}
              autoCorrect={false}
              autoComplete="off"
              maxLength={MAX_PROFILE_NAME_LENGTH}
              returnKeyType="next"
              onSubmitEditing={() => emailField.current?.focus()}
              explanation={t(
                'Editable name for the first watching profile. It can be different from your account username.',
              )}
            />
          </>
        )}
        <FormField
          {...typed('email')}
          ref={emailField}
          label={t('Email')}
          icon={Mail}
          keyboardType="email-address"
          autoCapitalize="none"
          autoCorrect={false}
          autoComplete="email"
          returnKeyType="next"
          onSubmitEditing={() => passwordField.current?.focus()}
        />
        <View>
          <PasswordField
            {...typed('password')}
            ref={passwordField}
            label={t('Password')}
            accessibilityHint={passwordRule}
            autoComplete={isNewAccount ? 'new-password' : 'current-password'}
            returnKeyType="go"
            onSubmitEditing={submit}
          />
          {passwordRule && <Text style={styles.hint}>{passwordRule}</Text>}
        </View>
      </View>
      {!isNewAccount && (
        <Pressable
          {...WIDE_HOVER_EFFECT}
          role="link"
          hitSlop={6}
          onPress={() => {
            // Ignores errors: if the page doesn't open, the user can press again.
            openLink(FORGOT_PASSWORD_URL).catch(() => {});
          }}
          style={styles.forgot}
        >
          <Text style={styles.forgotText}>{t('Forgot your password?')}</Text>
        </Pressable>
      )}
      <NimboButton
        label={isNewAccount ? t('Create Account') : t('Sign In')}
        busy={isBusy}
        onPress={submit}
        style={styles.main}
      />
      <Pressable {...WIDE_HOVER_EFFECT} role="button" hitSlop={6} onPress={switchMode} style={styles.switch}>
        <Text style={styles.switchText}>
          {isNewAccount ? t('Have an account?') : t('No account?')}{' '}
          <Text style={styles.switchAction}>{isNewAccount ? t('Sign in') : t('Sign up')}</Text>
        </Text>
      </Pressable>
      <View style={styles.divider}>
        <View style={styles.line} />
        <Text style={styles.or}>{t('or')}</Text>
        <View style={styles.line} />
      </View>
      <NimboButton
        kind="secondary"
        label={t('Continue without account')}
        onPress={async () => {
          if (!(await agreesToLoseUnsent())) return;
          continueWithoutAccount();
          resetToHome();
        }}
        style={styles.button}
      />
      <Text style={styles.note}>
        {profileService.isGuestKid()
          ? t('A kid profile was in use here: until someone signs in, only kids-safe titles are shown.')
          : t('An account syncs your library across devices.')}
      </Text>
    </FormScreen>
  );
}

const themedStyles = themed((colors) => ({
  title: {
    marginTop: 36,
    marginBottom: spacing.xl,
    color: colors.text,
    fontSize: 28,
    lineHeight: 34,
    fontWeight: '800',
    textAlign: 'center',
  },
  fields: { gap: spacing.md },
  hint: { marginTop: 6, marginHorizontal: 4, color: colors.textSecondary, fontSize: 12.5, lineHeight: 17 },
  forgot: { alignSelf: 'flex-end', marginTop: spacing.md },
  forgotText: { color: colors.textSecondary, fontSize: 14, fontWeight: '600' },
  button: { minHeight: FIELD_HEIGHT },
  main: { minHeight: FIELD_HEIGHT, marginTop: spacing.xl },
  switch: { alignSelf: 'center', marginTop: spacing.lg },
  switchText: { color: colors.textSecondary, fontSize: 15 },
  switchAction: { color: colors.primary, fontWeight: '700' },
  divider: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, marginVertical: spacing.xl },
  line: { flex: 1, height: 1, backgroundColor: colors.border },
  or: { color: colors.textSecondary, fontSize: 13 },
  note: { marginTop: spacing.md, color: colors.textSecondary, fontSize: 13, textAlign: 'center' },
}));
