import { useEffect, useEffectEvent, useState } from 'react';
import { ActivityIndicator, Text, useWindowDimensions, View } from 'react-native';
import { useStore } from 'zustand';
import { systemClock } from '#/core/clock';
import { t } from '#/i18n/messages';
import { onAppStateChange } from '#/platform/device/appState';
import { nativeModules } from '#/platform/device/nativeModules';
import { setUpdateRequired } from '#/platform/reload';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ContentScroll } from '#/ui/dialogs/ContentScroll';
import { SheetHandle } from '#/ui/dialogs/SheetHandle';
import { RoundButton } from '#/ui/form/RoundButton';
import { IconCircle } from '#/ui/icons/IconCircle';
import { CloudDownload, ExternalLink, X, Zap } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { megabytesText, UpdateDialogBody } from './UpdateDialogBody';
import { createUpdateDialogStore } from './updateDialogStore';
import { type UpdateInfo, updateService } from './updateService';

interface KinzoUpdateDialogProps {
  visible: boolean;
  info: UpdateInfo;
  onDismiss: () => void;
}

const { ApkInstaller } = nativeModules;

/** Shows a newer version and installs it. If the device can't do that, links to the download page. */
export function KinzoUpdateDialog({ visible, info, onDismiss }: KinzoUpdateDialogProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const { width, height } = useWindowDimensions();
  const [install] = useState(() => createUpdateDialogStore(updateService.downloadAndInstall, systemClock));
  const step = useStore(install.store);
  const { forceUpdate, currentVersion, latestVersion, size } = info;

  const dismiss = () => {
    if (!forceUpdate) onDismiss();
  };
  const onReturn = useEffectEvent(() => install.returned(info));
  const onInstalled = useEffectEvent(dismiss);
  useEffect(() => {
    if (!visible) return;
    const endReturns = onAppStateChange((state) => state === 'active' && onReturn());
    const endResults = ApkInstaller?.addListener?.('KinzoUpdateInstallResult', (result) => {
      if (result?.success) onInstalled();
      else if (result) install.installFailed(result.code);
    });
    return () => {
      endReturns();
      endResults?.();
      install.reset();
    };
  }, [visible, install]);
  useEffect(() => {
    if (!visible) return;
    setUpdateRequired(forceUpdate);
    return () => setUpdateRequired(false);
  }, [visible, forceUpdate]);

  const title = forceUpdate ? t('Update Required') : t('Update Available');
  const installsHere = ApkInstaller?.install && info.downloadUrl && !(step.phase === 'error' && step.byHand);
  const isWide = width > height;
  return (
    <NimboOverlay
      visible={visible}
      variant="dialog"
      aria-label={title}
      onRequestClose={dismiss}
      surfaceStyle={[
        styles.card,
        { width: Math.min(width - 32, isWide ? 560 : 440), maxHeight: Math.round(height * (isWide ? 0.84 : 0.8)) },
      ]}
    >
      <SheetHandle />
      <View style={styles.line}>
        <IconCircle icon={Zap} size={44} iconSize={20} />
        <View style={styles.heading}>
          <Text role="heading" style={styles.title}>
            {title}
          </Text>
          <Text style={styles.versions}>
            {t('v{currentVersion} → v{latestVersion}', { currentVersion, latestVersion })}
            {size ? `  ·  ${megabytesText(size)}` : ''}
          </Text>
        </View>
        {!forceUpdate && step.phase === 'idle' && (
          <RoundButton icon={X} size={32} label={t('Close')} onPress={dismiss} />
        )}
      </View>
      <ContentScroll>
        <UpdateDialogBody step={step} notes={info.releaseNotes} onTryAgain={install.reset} />
      </ContentScroll>
      {(step.phase === 'idle' || step.phase === 'error') && (
        <View style={styles.footer}>
          {installsHere ? (
            <NimboButton
              icon={CloudDownload}
              label={forceUpdate ? t('Update Now (Required)') : t('Download & Install')}
              onPress={() => void install.start(info)}
            />
          ) : updateService.hasDownloadPage ? (
            <NimboButton icon={ExternalLink} label={t('Open Download Page')} onPress={updateService.openDownloadPage} />
          ) : (
            <Text style={styles.hint}>{t('No download URL available for this release. Please try again later.')}</Text>
          )}
          {!forceUpdate && <NimboButton kind="text" muted label={t('Later')} onPress={dismiss} />}
        </View>
      )}
      {step.phase === 'needs-permission' && (
        <View style={[styles.line, styles.waiting]}>
          <ActivityIndicator aria-hidden size="small" color={primary} />
          <Text style={styles.hint}>{t('Waiting for you to return…')}</Text>
        </View>
      )}
    </NimboOverlay>
  );
}

const themedStyles = themed((colors) => ({
  card: { gap: spacing.lg, padding: spacing.xl, paddingTop: 10, borderRadius: radius.xl, borderWidth: 1 },
  line: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
  heading: { flex: 1, gap: 2 },
  title: { color: '#fff', fontSize: 18, fontWeight: '800' },
  versions: { color: colors.primary, fontSize: 13, fontWeight: '600' },
  footer: { gap: spacing.xs },
  waiting: { justifyContent: 'center' },
  hint: { color: colors.textSecondary, fontSize: 13, lineHeight: 18, textAlign: 'center' },
}));
