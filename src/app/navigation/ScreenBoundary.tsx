/*
 * Catches errors thrown while its children render and shows an error page in their place. The
 * class only records and reports the failure; `FailedScreen` gets its text from `describeFailure`,
 * on mount and again at each retry. Nothing sets `hasFailed` back to false, so the children return
 * only with a new instance of the boundary, for example after a restart.
 */
import { Component, type ReactNode, useEffect, useState } from 'react';
import { Text, View } from 'react-native';
import { orRestartHint } from '#/core/requests/restartHint';
import { t } from '#/i18n/messages';
import { reportUncaught } from '#/platform/device/uncaughtErrors';
import { checkCompanion, isCompanionOnline } from '#/platform/launch';
import { restartApp } from '#/platform/root';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ArrowLeft, RefreshCw, TriangleAlert } from '#/ui/icons/icons';
import { navigationRef } from '#/ui/navigation/navigationRef';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface ScreenBoundaryProps {
  children: ReactNode;
}

/**
 * Shows an error page in place of a screen that fails to render, for example because its code belongs to an older
 * version of the app.
 */
export class ScreenBoundary extends Component<ScreenBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  /**
   * React calls this during rendering, so it must have no side effects. Reporting waits for
   * `componentDidCatch`, which runs after the error page is committed.
   */
  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown) {
    reportUncaught(error);
  }

  override render() {
    return this.state.hasFailed ? <FailedScreen /> : this.props.children;
  }
}

/**
 * The companion is checked again on each call, before the text is chosen. `tryAgain` awaits this,
 * so its `isCompanionOnline` reads the state after a new check.
 */
async function describeFailure(): Promise<string> {
  await checkCompanion();
  return orRestartHint(t('Something went wrong. Try again.'));
}

function FailedScreen() {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary } = useThemeColors();
  // Empty until the first check has finished, so the icon and buttons can appear before the text.
  const [text, setText] = useState('');
  useEffect(() => void describeFailure().then(setText), []);
  // Without the companion nothing serves the page, so a reload would lose it.
  const tryAgain = async () => {
    setText(await describeFailure());
    if (isCompanionOnline()) restartApp();
  };
  // A boundary also wraps the navigator itself, so this page can appear while no navigation
  // container is mounted. That is why `isReady` is asked before `canGoBack`.
  return (
    <View role="alert" style={styles.page}>
      <TriangleAlert size={40} color={textSecondary} />
      <Text style={styles.text}>{text}</Text>
      <NimboButton kind="secondary" icon={RefreshCw} label={t('Try again')} onPress={tryAgain} />
      {navigationRef.isReady() && navigationRef.canGoBack() && (
        <NimboButton kind="secondary" icon={ArrowLeft} label={t('Go back')} onPress={() => navigationRef.goBack()} />
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  page: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.lg, padding: spacing.xxl },
  text: { color: colors.text, fontSize: 16, textAlign: 'center' },
}));
