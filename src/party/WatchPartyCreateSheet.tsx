import { useState } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { storage } from '#/core/storage';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { ContentScroll } from '#/ui/dialogs/ContentScroll';
import { IconCircle } from '#/ui/icons/IconCircle';
import { Users } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { PartySettings } from './partyProtocol';
import { describeRow, loadLastSetup, saveLastSetup, setupRowsFor } from './watchPartySetup';

interface WatchPartyCreateSheetProps {
  visible: boolean;
  isSeries: boolean;
  mediaTitle: string;
  creating: boolean;
  onCancel: () => void;
  onCreate: (settings: PartySettings) => void;
}

/** Lets the host choose the settings of a new room. Starts with those of the last party. */
export function WatchPartyCreateSheet(props: WatchPartyCreateSheetProps) {
  const { visible, isSeries, mediaTitle, creating, onCancel, onCreate } = props;
  const styles = useThemedStyles(themedStyles);
  const { width, height } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  const [choice, setChoice] = useState(() => loadLastSetup(storage));
  const [wasVisible, setWasVisible] = useState(visible);
  if (visible !== wasVisible) {
    setWasVisible(visible);
    if (visible) setChoice(loadLastSetup(storage));
  }

  const size = {
    width: Math.min(width - 2 * spacing.lg, 420),
    maxHeight: Math.max(240, height - insets.top - insets.bottom - 2 * spacing.lg),
  };
  const start = () => {
    saveLastSetup(storage, choice);
    onCreate(choice);
  };

  return (
    <NimboOverlay
      visible={visible}
      variant="dialog"
      onRequestClose={onCancel}
      dismissOnScrimPress={!creating}
      // Catches presses beside the sheet, which would otherwise reach the title's page.
      backdrop={creating && <View style={StyleSheet.absoluteFill} />}
      aria-label={t('Host a Watch Party')}
      surfaceStyle={[styles.card, size]}
    >
      <ContentScroll style={styles.content}>
        <View style={styles.header}>
          <IconCircle icon={Users} size={44} iconSize={20} />
          <View style={styles.titles}>
            <Text role="heading" style={styles.title}>
              {t('Host a Watch Party')}
            </Text>
            <Text numberOfLines={1} style={styles.note}>
              {mediaTitle}
            </Text>
          </View>
        </View>
        {setupRowsFor(isSeries).map((row) => (
          <View key={row.key} style={styles.row}>
            <Text style={styles.label}>{row.label}</Text>
            <SegmentedPills
              dense
              aria-label={row.label}
              options={row.options}
              value={row.valueOf(choice)}
              commitOnPress={() => true}
              onChange={(value) => setChoice((last) => row.apply(last, value))}
            />
            <Text style={styles.note}>{describeRow(row, choice)}</Text>
          </View>
        ))}
        <View style={styles.buttons}>
          <NimboButton
            kind="secondary"
            label={t('Cancel')}
            disabled={creating}
            onPress={onCancel}
            style={styles.cancel}
          />
          <NimboButton label={t('Start party')} busy={creating} onPress={start} style={styles.start} />
        </View>
      </ContentScroll>
    </NimboOverlay>
  );
}

const themedStyles = themed((colors) => ({
  card: { borderRadius: radius.xl, borderWidth: 1, padding: 20 },
  content: { gap: spacing.lg },
  header: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
  titles: { flex: 1, gap: 2 },
  title: { color: colors.text, fontSize: 17, fontWeight: '700' },
  row: { gap: 6 },
  label: { color: colors.text, fontSize: 14, fontWeight: '700' },
  note: { color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  buttons: { flexDirection: 'row', gap: spacing.sm },
  cancel: { flex: 1 },
  start: { flex: 1.4 },
}));
