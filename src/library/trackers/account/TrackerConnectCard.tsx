import { ActivityIndicator, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { openLink } from '#/platform/links';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ExternalLink, Link2 } from '#/ui/icons/icons';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { TrackerDescriptor, TrackerStatus } from '../trackerRegistry';
import type { TrackerPinStart } from '../trackerServices';
import type { TrackerPageState } from './trackerPageStore';
import { DEFAULT_CODE_LIFETIME_SECONDS } from './trackerPolling';

interface ConnectCardProps {
  info: TrackerDescriptor;
  status: TrackerStatus | null;
  page: TrackerPageState;
  connect: () => void;
}

/** Links an account: shows a button, then a code to enter or a hint to approve Kinzo in the browser. */
export function TrackerConnectCard({ info, status, page, connect }: ConnectCardProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const { name, copy } = info;
  const { pin, isStarting, isWaitingForApproval, sawNoApproval } = page;
  const isAgain = status?.needsReauth || status?.reconnectSuggested;
  const connectLabel = isAgain ? t('Reconnect {name}', { name }) : t('Connect {name}', { name });
  return (
    <SettingsGroup>
      <View style={styles.card}>
        {pin ? (
          <PinEntry info={info} pin={pin} page={page} connect={connect} />
        ) : isWaitingForApproval ? (
          <>
            <Text style={styles.title}>{t('Approve Kinzo on {name}', { name })}</Text>
            <ActivityIndicator color={primary} />
            <Text style={styles.hint}>
              {t('Finish in the browser page that just opened. This screen updates by itself.')}
            </Text>
          </>
        ) : (
          <>
            <NimboButton
              icon={Link2}
              label={isStarting ? t('Starting…') : connectLabel}
              disabled={isStarting}
              onPress={connect}
              style={styles.button}
            />
            <Text style={styles.hint}>
              {sawNoApproval
                ? t('Kinzo did not see an approval yet. If you approved it, tap Connect {name} again.', { name })
                : copy.connectHint()}
            </Text>
          </>
        )}
      </View>
    </SettingsGroup>
  );
}

interface PinEntryProps extends Omit<ConnectCardProps, 'status'> {
  pin: TrackerPinStart;
}

function PinEntry({ info, pin, page, connect }: PinEntryProps) {
  const styles = useThemedStyles(themedStyles);
  const { name, copy } = info;
  const { hasCodeExpired, isStarting } = page;
  const expiresIn = String(pin.expiresIn ?? DEFAULT_CODE_LIFETIME_SECONDS);
  return (
    <>
      <Text style={styles.title}>{t('Enter this code on {name}', { name })}</Text>
      <Text selectable style={[styles.code, hasCodeExpired && styles.expired]}>
        {pin.userCode}
      </Text>
      <NimboButton
        kind={hasCodeExpired ? 'secondary' : 'primary'}
        icon={ExternalLink}
        label={copy.pinOpenLabel?.() ?? t('Open {name}', { name })}
        // If the browser doesn't open, the user can still type the URL.
        onPress={() => openLink(pin.verificationUrl).catch(() => {})}
        style={styles.button}
      />
      <Text style={styles.hint}>
        {hasCodeExpired
          ? t('That code expired. Start again for a fresh one.')
          : t('Kinzo is waiting for you to approve the code ({expiresIn}s window).', { expiresIn })}
      </Text>
      {hasCodeExpired && (
        <NimboButton
          label={isStarting ? t('Starting…') : t('Get a new code')}
          disabled={isStarting}
          onPress={connect}
          style={styles.button}
        />
      )}
    </>
  );
}

const themedStyles = themed((colors) => ({
  card: { alignItems: 'center', gap: 14, padding: 20 },
  title: { color: colors.text, fontSize: 15, fontWeight: '700', textAlign: 'center' },
  code: {
    color: colors.text,
    fontSize: 30,
    fontWeight: '800',
    letterSpacing: 6,
    // `letterSpacing` is also added after the last letter, which would put the code off centre.
    marginEnd: -6,
    fontVariant: ['tabular-nums'],
  },
  expired: { color: colors.textMuted, textDecorationLine: 'line-through' },
  button: { alignSelf: 'stretch' },
  hint: { color: colors.textSecondary, fontSize: 13, lineHeight: 18, textAlign: 'center' },
}));
