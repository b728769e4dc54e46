import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { Text, View } from 'react-native';
import { useAddonsStore } from '#/addons/AddonProvider';
import { addonService } from '#/addons/addonService';
import { NO_STREAM_SOURCE_EVENT, noStreamSourceContext } from '#/addons/streams/streamAvailability';
import { reportError } from '#/core/reports/telemetry';
import { useAuthStore } from '#/core/session/AuthProvider';
import { parseTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { serverOfflineBody, serverSignedOutBody, statusLabel } from '#/mediaservers/rules/serverTexts';
import type { LinkedServer } from '#/mediaservers/useMediaServers';
import { NimboButton } from '#/ui/controls/NimboButton';
import type { Icon } from '#/ui/icons/drawnIcon';
import { AlertCircle, CloudOff, LogIn, Package } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { useRootNavigation } from '#/ui/navigation/routes';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { endPlayAttempt } from '../playAttempts';

interface EmptyBlockProps {
  icon: Icon;
  title?: string;
  message: string;
  compact?: boolean;
  children?: ReactNode;
}

function EmptyBlock({ icon: BlockIcon, title, message, compact, children }: EmptyBlockProps) {
  const styles = useThemedStyles(themedStyles);
  const { textMuted } = useThemeColors();
  return (
    <NimboIn distance={0} duration={220} style={[styles.block, compact && styles.compact]}>
      <BlockIcon size={compact ? 32 : 48} strokeWidth={1.6} color={textMuted} />
      <View role="status" style={styles.texts}>
        {title ? <Text style={[styles.title, compact && styles.compactTitle]}>{title}</Text> : null}
        <Text style={styles.message}>{message}</Text>
      </View>
      {children}
    </NimboIn>
  );
}

/** Shown instead of the list after a search without results. */
export function NoResultsBlock({
  onRetry,
  ...texts
}: Omit<EmptyBlockProps, 'icon'> & { onRetry: (() => void) | undefined }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <EmptyBlock icon={AlertCircle} {...texts}>
      {onRetry && <NimboButton label={t('Retry')} onPress={onRetry} style={styles.retry} />}
    </EmptyBlock>
  );
}

/** Whether the server couldn't be searched, because it is signed out or didn't respond as it should. */
export const isUnsearchable = ({ state }: LinkedServer): boolean => state !== null && state !== 'ONLINE';

/** Shown after a search without results, if a media server couldn't be searched. */
export function UnsearchableServerState({
  server: { entry, state },
  onRetry,
}: {
  server: LinkedServer;
  onRetry: () => void;
}) {
  const styles = useThemedStyles(themedStyles);
  const navigation = useRootNavigation();
  const openConnections = () =>
    navigation.navigate('MainTabs', { screen: 'Settings', params: { page: 'connections' } });
  if (state === 'AUTH_REQUIRED' || state === 'NO_TOKEN') {
    return (
      <EmptyBlock icon={LogIn} title={statusLabel(state)} message={serverSignedOutBody(entry.name)}>
        <NimboButton
          label={t('Open Connections')}
          accessibilityLabel={t('Open Connections in Settings')}
          onPress={openConnections}
          style={styles.retry}
        />
      </EmptyBlock>
    );
  }
  const texts =
    state === 'OFFLINE'
      ? { title: statusLabel(state), message: serverOfflineBody(entry.name) }
      : { title: entry.name, message: statusLabel(state) };
  return (
    <EmptyBlock icon={CloudOff} {...texts}>
      <NimboButton label={t('Try again')} onPress={onRetry} style={styles.retry} />
    </EmptyBlock>
  );
}

let wasReported = false;

function reportNoStreamSource(context: string): void {
  endPlayAttempt('no_stream_addon');
  if (!wasReported) reportError({ ...NO_STREAM_SOURCE_EVENT, context });
  wasReported = true;
}

/** Shown if no add-on of the profile provides streams. */
export function NoStreamSourceState({ compact }: { compact?: boolean }) {
  const addons = useAddonsStore();
  const auth = useAuthStore();
  const report = useEffectEvent(() => {
    const { activeAddons, listSource: list } = addons.getState();
    const { user, isGuest: guest, isLoading } = auth.getState();
    const listAgeS = (Date.now() - (parseTime(addonService.getListUpdatedAt()) ?? Number.NaN)) / 1000;
    const info = { signedIn: user !== null, list, guest, authReady: !isLoading, listAgeS };
    reportNoStreamSource(noStreamSourceContext(activeAddons, info));
  });
  useEffect(() => report(), []);
  return (
    <EmptyBlock
      icon={Package}
      title={t('Nothing to play')}
      message={t('Nothing playable was found for this title.')}
      compact={compact}
    />
  );
}

const themedStyles = themed((colors) => ({
  block: { alignItems: 'center', gap: 14, paddingHorizontal: 32, paddingVertical: 72 },
  compact: { gap: 10, paddingHorizontal: 16, paddingVertical: 28 },
  texts: { maxWidth: 340, gap: 6 },
  title: { color: colors.text, fontSize: 19, fontWeight: '800', textAlign: 'center' },
  compactTitle: { fontSize: 15 },
  message: { color: colors.textSecondary, fontSize: 14, lineHeight: 20, textAlign: 'center' },
  retry: { minWidth: 132, marginTop: 6 },
}));
