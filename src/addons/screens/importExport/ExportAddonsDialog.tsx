import { useEffect, useState } from 'react';
import { ScrollView, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { writeClipboard } from '#/platform/input/clipboard';
import { shareText } from '#/platform/input/share';
import { NimboButton } from '#/ui/controls/NimboButton';
import { Check, Copy, Share2 } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useAddons } from '../../AddonProvider';
import { type ExportFormat, exportAddons } from './addonExport';
import { ListDialog } from './ListDialog';

const COPIED_SHOWN_MS = 2000;

interface ExportAddonsDialogProps {
  visible: boolean;
  onClose: () => void;
}

/** Shows the list of add-ons as text, to be copied or shared. */
export function ExportAddonsDialog({ visible, onClose }: ExportAddonsDialogProps) {
  const styles = useThemedStyles(themedStyles);
  const { addons } = useAddons();
  const [format, setFormat] = useState<ExportFormat>('urls');
  /** A counter rather than a flag, so that every copy restarts the timer. */
  const [copied, setCopied] = useState(0);
  useEffect(() => {
    if (copied === 0) return;
    const end = setTimeout(() => setCopied(0), COPIED_SHOWN_MS);
    return () => clearTimeout(end);
  }, [copied]);
  const showCopied = () => setCopied((count) => count + 1);

  const text = visible ? exportAddons(addons, format) : '';
  // If the browser refuses, the user can still select and copy the text.
  const copy = () => writeClipboard(text).then(showCopied, () => {});
  const share = () =>
    shareText(text, t(format === 'urls' ? 'Kinzo Addon URLs' : 'Kinzo Addons (Addon JSON)')).then(
      (result) => result === 'copied' && showCopied(),
      () => {},
    );

  return (
    <ListDialog
      visible={visible}
      title={t('Export Addons')}
      format={format}
      onFormat={(next) => {
        setFormat(next);
        setCopied(0);
      }}
      onClose={() => {
        onClose();
        setCopied(0);
      }}
      head={
        <Text style={styles.hint}>
          {t(
            '{lengthCount, plural, one {{length} addon} other {{length} addons}}. Export to import on another device or compatible app.',
            { length: String(addons.length), lengthCount: addons.length },
          )}{' '}
          {t('Some links may contain your personal keys, so only share them with people you trust.')}
        </Text>
      }
    >
      <ScrollView style={styles.box} contentContainerStyle={styles.boxContent}>
        <Text selectable style={styles.text}>
          {text}
        </Text>
      </ScrollView>
      <View style={styles.buttons}>
        <NimboButton
          kind="secondary"
          icon={copied ? Check : Copy}
          label={t(copied ? 'Copied!' : 'Copy')}
          onPress={copy}
          style={[styles.button, copied > 0 && styles.copied]}
        />
        <NimboButton icon={Share2} label={t('Share')} onPress={share} style={styles.button} />
      </View>
    </ListDialog>
  );
}

const themedStyles = themed((colors) => ({
  hint: { color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  box: {
    maxHeight: 180,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.lg,
    backgroundColor: 'rgba(0, 0, 0, 0.24)',
  },
  boxContent: { padding: spacing.md },
  text: { color: colors.textSecondary, fontFamily: 'monospace', fontSize: 11, lineHeight: 17 },
  buttons: { flexDirection: 'row', gap: 10 },
  button: { flex: 1 },
  copied: { backgroundColor: withAlpha(colors.success, 0.22) },
}));
