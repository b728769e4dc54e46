import { useState } from 'react';
import { ActivityIndicator, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { isRightToLeft } from '#/platform/device/locales';
import { transition } from '#/platform/views/transitions';
import { RoundButton } from '#/ui/form/RoundButton';
import {
  AlertCircle,
  CheckCircle2,
  Clock,
  Download,
  DownloadCloud,
  Pause,
  Play,
  RotateCw,
  Trash2,
  WifiOff,
} from '#/ui/icons/icons';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useDownloads } from '../DownloadProvider';
import { downloadRowState, episodeRowLabel } from '../downloadPresentation';
import type { DownloadRecord } from '../downloadTypes';
import { percentOf, progressText, sizeText, TEXT_SEPARATOR } from './downloadFormat';
import { useDownloadActions } from './useDownloadActions';

const BUTTON_SIZE = 36;
const NEUTRAL_ICONS = { pause: Pause, queue: Clock, wifi: WifiOff };
/** Width of the progress bar while the size is unknown. */
const STARTING_PERCENT = 3;

/** A film or episode. Subscribes to its own record, so that progress re-renders no other row. */
export function DownloadRow({ downloadKey }: { downloadKey: string }) {
  const styles = useThemedStyles(themedStyles);
  const record = useDownloads((state) => state.getDownload(downloadKey));
  if (!record) return null;
  const label = episodeRowLabel(record);
  return (
    <View role="group" aria-label={`${record.title}, ${label}`} style={styles.row}>
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.label}>
          {label}
          {record.quality ? <Text style={styles.quality}>{TEXT_SEPARATOR + record.quality}</Text> : null}
        </Text>
        <RowState record={record} />
      </View>
      <RowButtons record={record} />
    </View>
  );
}

function RowState({ record }: { record: DownloadRecord }) {
  const styles = useThemedStyles(themedStyles);
  const { success, error, primary, textSecondary } = useThemeColors();
  const state = downloadRowState(record);
  const look = () => {
    switch (state.kind) {
      case 'completed':
        return { StateIcon: CheckCircle2, color: success, text: sizeText(record.totalBytes) || t('Saved|download') };
      case 'progress':
        return { StateIcon: DownloadCloud, color: primary, text: progressText(record) };
      case 'neutral':
        return { StateIcon: NEUTRAL_ICONS[state.icon], color: textSecondary, text: state.label };
      case 'failed':
        return { StateIcon: AlertCircle, color: error, text: state.label };
    }
  };
  const { StateIcon, color, text } = look();
  const hasBar = state.kind === 'progress' || (state.kind === 'neutral' && state.icon === 'wifi');
  const percent = percentOf(record);

  return (
    <>
      <View style={styles.state}>
        <View style={styles.stateIcon}>
          <StateIcon size={14} color={color} />
        </View>
        <Text
          numberOfLines={state.kind === 'failed' ? undefined : 1}
          style={[styles.stateText, state.kind === 'failed' && { color }]}
        >
          {text}
        </Text>
      </View>
      {hasBar && (
        <View role="progressbar" aria-label={record.title} aria-valuenow={percent} style={styles.track}>
          <View
            style={[
              styles.fill,
              { transformOrigin: isRightToLeft() ? 'right' : 'left' },
              { backgroundColor: color, transform: [{ scaleX: (percent ?? STARTING_PERCENT) / 100 }] },
            ]}
          />
        </View>
      )}
    </>
  );
}

function RowButtons({ record }: { record: DownloadRecord }) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const actions = useDownloadActions();
  const [isRetrying, setRetrying] = useState(false);
  const { status, title, waitingForSlot } = record;

  const retry = () => {
    if (isRetrying) return;
    setRetrying(true);
    actions.retry(record).finally(() => setRetrying(false));
  };
  const pause = { icon: Pause, label: t('Pause {title}', { title }), onPress: () => actions.pause(record) };
  const main = {
    completed: { icon: Play, label: t('Play {title}', { title }), onPress: () => actions.play(record) },
    downloading: pause,
    queued: waitingForSlot ? undefined : pause,
    paused: { icon: Download, label: t('Resume {title}', { title }), onPress: () => actions.resume(record) },
    failed: { icon: RotateCw, label: t('Retry {title}', { title }), onPress: retry },
  }[status];

  return (
    <View style={styles.buttons}>
      {main && <RoundButton {...main} size={BUTTON_SIZE} hitSlop={8} />}
      {isRetrying && <ActivityIndicator aria-hidden size={BUTTON_SIZE} color={primary} style={styles.retrying} />}
      <RoundButton
        bare
        icon={Trash2}
        label={t('Delete {title}', { title })}
        size={BUTTON_SIZE}
        hitSlop={8}
        onPress={() => actions.deleteOne(record)}
      />
    </View>
  );
}

const themedStyles = themed((colors) => ({
  row: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, paddingVertical: spacing.sm },
  texts: { flex: 1, gap: 4 },
  label: { color: colors.text, fontSize: 14, fontWeight: '600' },
  quality: { color: colors.textSecondary, fontWeight: '500' },
  state: { flexDirection: 'row', gap: 6 },
  stateIcon: { height: 18, justifyContent: 'center' },
  stateText: { flex: 1, color: colors.textSecondary, fontSize: 12.5, lineHeight: 18, fontVariant: ['tabular-nums'] },
  track: {
    height: 3,
    marginTop: 2,
    overflow: 'hidden',
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
  // The transition lasts until the next progress report, so that the bar moves without stopping.
  fill: { flex: 1, ...transition(1000, { transform: motion.linear }) },
  buttons: { flexDirection: 'row', gap: spacing.sm },
  retrying: { position: 'absolute', pointerEvents: 'none' },
}));
