import type { ReactNode } from 'react';
import { ActivityIndicator, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { nativeModules } from '#/platform/device/nativeModules';
import { transition } from '#/platform/views/transitions';
import { NimboButton } from '#/ui/controls/NimboButton';
import { dangerColors } from '#/ui/dialogs/ChoiceButton';
import { AlertTriangle, CheckCircle, Settings } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { UpdateDownloadProgress } from './packageTransfer';
import { getReleaseSections, RELEASE_KIND_COLOR } from './releaseNotes';
import type { UpdateStep } from './updateDialogStore';

export const megabytesText = (bytes: number) => t('{value} MB', { value: (bytes / 1_048_576).toFixed(1) });

/** The body of the update dialog. */
export function UpdateDialogBody({
  step,
  notes,
  onTryAgain,
}: {
  step: UpdateStep;
  notes: string;
  onTryAgain: () => void;
}) {
  const styles = useThemedStyles(themedStyles);
  const { success } = useThemeColors();
  switch (step.phase) {
    case 'idle':
      return <ReleaseNotes notes={notes} />;
    case 'downloading':
      return <Progress progress={step.progress} />;
    case 'needs-permission':
      return <PermissionStep />;
    case 'installing':
      return (
        <View role="status" style={[styles.box, styles.line]}>
          <CheckCircle size={20} color={success} />
          <Text style={[styles.state, { color: success }]}>{t('Download complete. Installer launched')}</Text>
        </View>
      );
    case 'error':
      return (
        <View style={[styles.box, { backgroundColor: dangerColors.fill }]}>
          <Text role="alert" style={[styles.text, { color: dangerColors.color }]}>
            {step.text}
          </Text>
          {!step.byHand && <NimboButton kind="secondary" label={t('Try Again')} onPress={onTryAgain} />}
        </View>
      );
  }
}

function ReleaseNotes({ notes }: { notes: string }) {
  const styles = useThemedStyles(themedStyles);
  const sections = getReleaseSections(notes);
  if (sections.length === 0) return null;
  return (
    <View style={styles.box}>
      <Text style={styles.capitals}>{t("What's new")}</Text>
      {sections.map(({ kind, label, bullets }) => (
        <View key={kind} style={styles.section}>
          <View style={styles.line}>
            <Text style={[styles.capitals, { color: RELEASE_KIND_COLOR[kind] }]}>{label}</Text>
            <View style={[styles.rule, { backgroundColor: RELEASE_KIND_COLOR[kind] }]} />
          </View>
          {[...new Set(bullets)].map((bullet) => (
            <View key={bullet} style={styles.bullet}>
              <Text aria-hidden style={styles.text}>
                •
              </Text>
              <Text style={[styles.text, styles.bulletText]}>{bullet}</Text>
            </View>
          ))}
        </View>
      ))}
    </View>
  );
}

function Progress({ progress }: { progress: UpdateDownloadProgress | null }) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const label = progress
    ? t('Downloading… {percent}%', { percent: String(progress.percent) })
    : t('Starting download…');
  return (
    <View style={styles.box}>
      <View style={styles.line}>
        <ActivityIndicator aria-hidden size="small" color={primary} />
        <Text style={styles.state}>{label}</Text>
      </View>
      {progress && (
        <>
          <View role="progressbar" aria-label={label} aria-valuenow={progress.percent} style={styles.track}>
            <View style={[styles.fill, { width: `${progress.percent}%` }, filling]} />
          </View>
          <Text style={styles.text}>
            {megabytesText(progress.bytesWritten)}
            {progress.totalBytesExpectedToWrite > 0 && ` / ${megabytesText(progress.totalBytesExpectedToWrite)}`}
          </Text>
        </>
      )}
    </View>
  );
}

// Ignores a failure, since the user can press again.
const openPermissionSettings = () => void nativeModules.ApkInstaller?.openInstallPermissionSettings?.().catch(() => {});

function PermissionStep() {
  const styles = useThemedStyles(themedStyles);
  const { warning } = useThemeColors();
  const bold = (words: ReactNode) => <Text style={styles.bold}>{words}</Text>;
  return (
    <View style={[styles.box, { backgroundColor: withAlpha(warning, 0.1) }]}>
      <View role="alert" style={styles.line}>
        <AlertTriangle size={18} color={warning} />
        <Text style={styles.state}>{t('Permission needed')}</Text>
      </View>
      <Text style={styles.text}>
        {t.rich(
          'To install updates directly, allow Kinzo to install apps from unknown sources.\n\nTap <text>Open Settings</text>, enable <text2>Install unknown apps</text2> for Kinzo, then come back and the download will start automatically.',
          { text: bold, text2: bold },
        )}
      </Text>
      <NimboButton kind="secondary" icon={Settings} label={t('Open Settings')} onPress={openPermissionSettings} />
    </View>
  );
}

const filling = transition(150, { width: motion.ease });

const themedStyles = themed((colors) => ({
  box: { gap: spacing.md, padding: spacing.lg, borderRadius: radius.lg, backgroundColor: 'rgba(255, 255, 255, 0.05)' },
  section: { gap: 6 },
  line: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  capitals: {
    color: colors.textSecondary,
    fontSize: 11,
    fontWeight: '800',
    letterSpacing: 0.8,
    textTransform: 'uppercase',
  },
  rule: { flex: 1, height: 1, opacity: 0.22 },
  bullet: { flexDirection: 'row', gap: spacing.sm },
  bulletText: { flex: 1, color: colors.text },
  text: { color: colors.textSecondary, fontSize: 14, lineHeight: 20 },
  bold: { color: colors.text, fontWeight: '700' },
  state: { flexShrink: 1, color: colors.text, fontSize: 15, fontWeight: '700' },
  track: { height: 4, borderRadius: radius.full, overflow: 'hidden', backgroundColor: colors.popupButton },
  fill: { height: 4, backgroundColor: colors.primary },
}));
