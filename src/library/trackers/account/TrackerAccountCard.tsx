import { Pressable, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { openLink } from '#/platform/links';
import { ExternalLink } from '#/ui/icons/icons';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { TrackerLogo } from '../TrackerLogo';
import { TRACKER_LOGO_CLEAR_SPACE, trackerLogoAspect } from '../trackerLogoLayout';
import { type TrackerDescriptor, type TrackerStatus, trackerConnectionValue } from '../trackerRegistry';

/** Square logos get a tile as background, wide ones don't. */
function TrackerLogoTile({ info: { logo } }: { info: TrackerDescriptor }) {
  const styles = useThemedStyles(themedStyles);
  const isWide = trackerLogoAspect(logo) > 1.2;
  return (
    <View style={[styles.logoSlot, isWide ? styles.wideLogo : styles.logoTile]}>
      <TrackerLogo logo={logo} />
    </View>
  );
}

function stateOf(status: TrackerStatus | null, error: string | null): string {
  if (!status?.connected) return trackerConnectionValue(status, error);
  const state = status.needsReauth ? t('Reconnect needed') : status.enabled ? t('Active') : t('Paused');
  return [state, status.accountType].filter(Boolean).join(' · ');
}

function warningsOf({ copy }: TrackerDescriptor, status: TrackerStatus): string[] {
  if (status.needsReauth) return [copy.reauth()];
  const { reconnectSuggested, lastError } = status;
  return [
    ...(reconnectSuggested ? [t('Reconnect to keep syncing.')] : []),
    ...(lastError ? [t('Last sync failed: {lastError}', { lastError })] : []),
  ];
}

interface TrackerAccountCardProps {
  info: TrackerDescriptor;
  status: TrackerStatus | null;
  error: string | null;
  /** Relative time as text; empty if the account was never synced. */
  syncedAgo: string;
}

/** Shows the linked account and whether it syncs. */
export function TrackerAccountCard({ info, status, error, syncedAgo }: TrackerAccountCardProps) {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary } = useThemeColors();
  const { name } = info;
  const linked = status?.connected ? status : null;
  const isActive = linked?.enabled && !linked.needsReauth;
  return (
    <SettingsGroup>
      <View style={styles.card}>
        <View style={styles.top}>
          <TrackerLogoTile info={info} />
          <View style={styles.names}>
            <Text numberOfLines={1} style={styles.name}>
              {linked?.username || name}
            </Text>
            <View style={styles.state}>
              <View style={[styles.dot, isActive && styles.activeDot, linked?.needsReauth && styles.warningDot]} />
              <Text role="status" numberOfLines={1} style={styles.stateText}>
                {stateOf(status, error)}
              </Text>
            </View>
          </View>
          <Pressable
            role="link"
            aria-label={t('Open {name}', { name })}
            hitSlop={14}
            // Nothing depends on the page, so a failure to open it is ignored.
            onPress={() => openLink(info.accountUrl(status)).catch(() => {})}
          >
            <ExternalLink size={18} color={textSecondary} />
          </Pressable>
        </View>
        {linked && !!syncedAgo && (
          <Text style={styles.note}>{t('Last synced {formatRelativeTime}', { formatRelativeTime: syncedAgo })}</Text>
        )}
        {linked &&
          warningsOf(info, linked).map((warning) => (
            <Text key={warning} style={styles.warning}>
              {warning}
            </Text>
          ))}
      </View>
    </SettingsGroup>
  );
}

const AMBER = '#fbbf24';

const themedStyles = themed((colors) => ({
  card: { gap: 10, padding: 16 },
  top: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  logoSlot: { height: 42, justifyContent: 'center', alignItems: 'center' },
  logoTile: { width: 42, borderRadius: radius.lg, backgroundColor: 'rgba(255, 255, 255, 0.06)' },
  wideLogo: { marginEnd: TRACKER_LOGO_CLEAR_SPACE - 12 },
  names: { flex: 1, minWidth: 0, gap: 3 },
  name: { color: colors.text, fontSize: 16, fontWeight: '700' },
  state: { flexDirection: 'row', alignItems: 'center', gap: 7 },
  dot: { width: 7, height: 7, borderRadius: radius.full, backgroundColor: colors.textMuted },
  activeDot: { backgroundColor: '#4ade80' },
  warningDot: { backgroundColor: AMBER },
  stateText: { flexShrink: 1, color: colors.textSecondary, fontSize: 13 },
  note: { color: colors.textSecondary, fontSize: 12 },
  warning: { color: AMBER, fontSize: 13, lineHeight: 18 },
}));
