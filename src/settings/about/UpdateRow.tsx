import { useEffect, useRef, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { KinzoUpdateDialog } from '#/feedback/updates/KinzoUpdateDialog';
import { type UpdateInfo, updateService } from '#/feedback/updates/updateService';
import { t } from '#/i18n/messages';
import { AlertCircle, CheckCircle, CloudDownload, Info, RefreshCw } from '#/ui/icons/icons';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { Row } from '#/ui/settingRows/Row';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import type { UpdateCheck } from './useUpdateCheck';

const PROMPT_OWNER = 'settings';
const RED = '#ef4444';
const GREEN = '#22c55e';

export function UpdateRow({ update }: { update: UpdateCheck }) {
  const { primary } = useThemeColors();
  // The update that the open dialog shows. Later checks don't change it.
  const [prompted, setPrompted] = useState<UpdateInfo | null>(null);
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      updateService.closeUpdatePrompt(PROMPT_OWNER);
    };
  }, []);

  function prompt(info: UpdateInfo): void {
    if (isShown.current && info.isUpdateAvailable && updateService.tryOpenUpdatePrompt(PROMPT_OWNER)) setPrompted(info);
  }

  function dismiss(): void {
    updateService.closeUpdatePrompt(PROMPT_OWNER);
    setPrompted(null);
  }

  const info = update.result?.kind === 'ok' ? update.result.info : null;
  return (
    <>
      {info?.isUpdateAvailable ? (
        <View style={[styles.available, { borderColor: primary }]}>
          <Row
            icon={CloudDownload}
            label={t('Update available')}
            sublabel={t('v{currentVersion} → v{latestVersion}', {
              currentVersion: info.currentVersion,
              latestVersion: info.latestVersion,
            })}
            sublabelColor={primary}
            right={<LabelPill text={t('NEW')} />}
            onPress={() => prompt(info)}
            last
          />
        </View>
      ) : (
        <VersionRow update={update} onInfo={prompt} />
      )}
      {prompted && <KinzoUpdateDialog visible info={prompted} onDismiss={dismiss} />}
    </>
  );
}

function VersionRow({ update, onInfo }: { update: UpdateCheck; onInfo: (info: UpdateInfo) => void }) {
  const { textSecondary } = useThemeColors();
  const { result, isChecking, check } = update;
  const getCurrentVersion = updateService.getCurrentVersion();
  if (isChecking || !result) {
    return (
      <Row
        icon={Info}
        label={t('Version')}
        sublabel={t('v{getCurrentVersion} · Checking…', { getCurrentVersion })}
        right={<ActivityIndicator aria-hidden color={textSecondary} />}
        last
      />
    );
  }
  const color = result.kind === 'ok' ? GREEN : RED;
  return (
    <Row
      icon={result.kind === 'ok' ? CheckCircle : AlertCircle}
      iconColor={color}
      label={t('Version')}
      sublabel={
        result.kind === 'ok'
          ? t('v{currentVersion} · Up to date ✓', { currentVersion: result.info.currentVersion })
          : t('v{getCurrentVersion} · Check failed, tap to retry', { getCurrentVersion })
      }
      sublabelColor={color}
      right={
        <View style={styles.mark}>
          <RefreshCw size={15} color={color} />
        </View>
      }
      onPress={() => void check().then((outcome) => outcome.kind === 'ok' && onInfo(outcome.info))}
      last
    />
  );
}

const styles = StyleSheet.create({ available: { borderStartWidth: 2 }, mark: { pointerEvents: 'none' } });
