import type { ReactNode } from 'react';
import { ScrollView, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { RoundButton } from '#/ui/form/RoundButton';
import { X } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { ExportFormat } from './addonExport';

interface ListDialogProps {
  visible: boolean;
  title: string;
  format: ExportFormat;
  onFormat: (format: ExportFormat) => void;
  onClose: () => void;
  /** Shown above the format options. */
  head?: ReactNode;
  children: ReactNode;
}

/** Common layout of the import and export dialogs. */
export function ListDialog({ visible, title, format, onFormat, onClose, head, children }: ListDialogProps) {
  const styles = useThemedStyles(themedStyles);
  const { width, height } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();
  const size = { width: Math.min(width - 32, 420), maxHeight: Math.max(240, height - top - bottom - 48) };
  return (
    <NimboOverlay
      visible={visible}
      onRequestClose={onClose}
      variant="dialog"
      aria-label={title}
      surfaceStyle={[styles.card, size]}
    >
      <View style={styles.header}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        <RoundButton icon={X} label={t('Close')} size={32} hitSlop={8} onPress={onClose} />
      </View>
      <ScrollView
        bounces={false}
        keyboardShouldPersistTaps="handled"
        style={styles.scroll}
        contentContainerStyle={styles.content}
      >
        {head}
        <SegmentedPills
          dense
          aria-label={title}
          options={[
            { value: 'urls', label: t('URLs') },
            { value: 'json', label: t('Addon JSON') },
          ]}
          value={format}
          commitOnPress={() => true}
          onChange={(value) => onFormat(value as ExportFormat)}
        />
        {children}
      </ScrollView>
    </NimboOverlay>
  );
}

const themedStyles = themed(() => ({
  card: { borderRadius: radius.xl, borderWidth: 1 },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    paddingTop: 18,
    paddingBottom: 12,
    paddingHorizontal: 20,
  },
  title: { flex: 1, color: '#fff', fontSize: 17, fontWeight: '700' },
  scroll: { flexGrow: 0, flexShrink: 1 },
  content: { gap: 14, paddingHorizontal: 20, paddingBottom: 20 },
}));
