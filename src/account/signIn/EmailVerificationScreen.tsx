import { useEffect, useEffectEvent, useState } from 'react';
import { Text, View } from 'react-native';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { Wordmark } from '#/ui/brand/Wordmark';
import { NimboButton } from '#/ui/controls/NimboButton';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FIELD_HEIGHT, FormField } from '#/ui/form/FormField';
import { FormNotice } from '#/ui/form/FormNotice';
import { FormScreen } from '#/ui/form/FormScreen';
import { LogOut, Mail, RefreshCw } from '#/ui/icons/icons';
import { useRootNavigation, useRouteParams } from '#/ui/navigation/routes';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useProfiles } from '../ProfileProvider';
import {
  cleanVerificationCode,
  codeFieldValue,
  VERIFICATION_CODE_LENGTH,
  verificationErrorMessage,
} from './emailVerification';
import { cooldownAfterSend, cooldownFromError, resendButtonLabel, resendCooldownMessage } from './resendCooldown';
import { useResendCooldown } from './useResendCooldown';

/** Leaves the screen once the email address is confirmed, here or on another device. */
function useWayOn(isConfirmed: boolean): void {
  const navigation = useRootNavigation();
  const hasProfile = useProfiles(({ isReady, activeProfile }) => isReady && activeProfile !== null);
  const onConfirmed = useEffectEvent(() => {
    navigation.reset({ index: 0, routes: [{ name: hasProfile ? 'MainTabs' : 'ProfileSelect' }] });
  });
  useEffect(() => {
    if (isConfirmed) onConfirmed();
  }, [isConfirmed]);
}

export function EmailVerificationScreen() {
  const styles = useThemedStyles(themedStyles);
  const { primary, textMuted } = useThemeColors();
  const { user, verifyEmail, resendVerification, logout } = useAuth();
  const cooldown = useResendCooldown(user?.id || user?.email);
  useWayOn(user?.emailVerified === true);
  const [typed, setTyped] = useState('');
  const code = cleanVerificationCode(typed);
  const [isVerifying, setVerifying] = useState(false);
  const [isResending, setResending] = useState(false);
  const [error, setError] = useState<string>();
  const [notice, setNotice] = useState<string>();
  const [wasTooSoon, setTooSoon] = useState(false);
  const { showDialog } = useDialog();
  const navigation = useRootNavigation();
  const signUpNames = useRouteParams<'EmailVerification'>();
  const leave = async () => {
    await logout();
    const params = signUpNames && { mode: 'signup' as const, ...signUpNames };
    navigation.reset({ index: 0, routes: [{ name: 'Auth', params }] });
  };
  // Back signs out, so it asks first.
  const question = { title: t('Use another account'), message: t('Are you sure you want to sign out?'), icon: LogOut };
  useBackStep({
    has: () => true,
    run: () => showDialog(confirmation(question, t('Sign out'), () => void leave())),
  });

  const startAnew = () => {
    setError(undefined);
    setNotice(undefined);
    setTooSoon(false);
  };

  const verify = async () => {
    if (isVerifying) return;
    startAnew();
    if (code.length < VERIFICATION_CODE_LENGTH) return setError(t('Enter the 6-digit code from your email'));
    setVerifying(true);
    try {
      await verifyEmail(code);
    } catch (failure) {
      setError(verificationErrorMessage(failure, t('Verification failed')));
    }
    setVerifying(false);
  };

  const resend = async () => {
    startAnew();
    setResending(true);
    try {
      const reply = await resendVerification();
      // No code is sent if another device has confirmed the address.
      if (reply.alreadyVerified !== true) {
        cooldown.start(cooldownAfterSend(reply));
        setNotice(t('A new code was sent'));
      }
    } catch (failure) {
      const seconds = cooldownFromError(failure);
      if (seconds === undefined) setError(verificationErrorMessage(failure, t('Failed to resend code')));
      else {
        cooldown.start(seconds);
        setTooSoon(true);
      }
    }
    setResending(false);
  };

  const sendsMail = user?.sendsMail !== false;
  const isTooSoon = wasTooSoon && cooldown.secondsLeft > 0;
  return (
    <FormScreen top={56} bottom={32}>
      <Wordmark height={56} beforeSignIn />
      <Text style={styles.tagline}>{t('Confirm your account')}</Text>
      <View style={styles.circle}>
        <Mail size={30} color={primary} />
      </View>
      <Text role="heading" style={styles.title}>
        {t('Enter your sign-in code')}
      </Text>
      <Text style={styles.subtitle}>
        {sendsMail && `${t('We sent a 6-digit code to')} `}
        <Text selectable style={styles.address}>
          {user?.email || t('your email')}
        </Text>
        {sendsMail && '.'}
      </Text>
      <View style={styles.form}>
        <FormNotice
          kind="good"
          text={
            sendsMail
              ? undefined
              : t("This account server doesn't send emails: the code is in the terminal where it was started.")
          }
        />
        <FormNotice text={isTooSoon ? resendCooldownMessage(cooldown.secondsLeft) : error} />
        <FormNotice kind="good" text={notice} />
        <FormField
          value={codeFieldValue(typed)}
          onChangeText={setTyped}
          onSubmitEditing={verify}
          label="000000"
          placeholderTextColor={textMuted}
          aria-label={t('Enter your sign-in code')}
          keyboardType="number-pad"
          autoComplete="one-time-code"
          autoFocus
          style={styles.code}
        />
        <NimboButton
          label={t('Verify Email')}
          busy={isVerifying}
          disabled={code.length < VERIFICATION_CODE_LENGTH}
          onPress={verify}
          style={styles.button}
        />
        <NimboButton
          kind="secondary"
          icon={RefreshCw}
          label={resendButtonLabel(cooldown.secondsLeft)}
          busy={isResending}
          disabled={cooldown.secondsLeft > 0}
          onPress={resend}
          style={styles.button}
        />
        <NimboButton kind="text" muted icon={LogOut} label={t('Use another account')} onPress={leave} />
      </View>
    </FormScreen>
  );
}

const LETTER_SPACING = 7;

const themedStyles = themed((colors) => ({
  tagline: { marginTop: spacing.sm, color: colors.textSecondary, fontSize: 15, textAlign: 'center' },
  circle: {
    width: 68,
    height: 68,
    alignItems: 'center',
    justifyContent: 'center',
    alignSelf: 'center',
    marginTop: 36,
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
  },
  title: {
    marginTop: spacing.xl,
    color: colors.text,
    fontSize: 25,
    lineHeight: 31,
    fontWeight: '800',
    textAlign: 'center',
  },
  subtitle: { marginTop: spacing.sm, color: colors.textSecondary, fontSize: 15, lineHeight: 22, textAlign: 'center' },
  address: { color: colors.text, fontWeight: '600' },
  form: { marginTop: 28, gap: spacing.md },
  code: {
    height: 64,
    // Balances the letter spacing after the last digit, which keeps the code centred.
    paddingLeft: spacing.lg + LETTER_SPACING,
    paddingRight: spacing.lg,
    fontSize: 28,
    fontWeight: '800',
    letterSpacing: LETTER_SPACING,
    textAlign: 'center',
  },
  button: { minHeight: FIELD_HEIGHT },
}));
