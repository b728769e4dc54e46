import { useState } from 'react';
import { ScrollView, Text, TextInput, View } from 'react-native';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useAddons } from '../../AddonProvider';
import { parseAddonList } from '../../links/addonLinks';
import { summarizeAddonAdd } from '../../links/addonSummaries';
import { installAddonBatch } from '../installAddonBatch';
import type { ExportFormat } from './addonExport';
import { ListDialog } from './ListDialog';

const EXAMPLE_LINKS = 'https://addon.example.com/manifest.json\nhttps://…';

interface ImportAddonsDialogProps {
  visible: boolean;
  onClose: () => void;
}

/**
 * Imports a pasted list. The import continues when the dialog is closed, and its result is shown when it is reopened.
 */
export function ImportAddonsDialog({ visible, onClose }: ImportAddonsDialogProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary, textMuted } = useThemeColors();
  const { installAddonWithOutcome } = useAddons();
  const [format, setFormat] = useState<ExportFormat>('urls');
  const [text, setText] = useState('');
  const [result, setResult] = useState<string>();
  const [isImporting, setImporting] = useState(false);

  const close = () => {
    onClose();
    setText('');
    setResult(undefined);
  };

  const importList = async () => {
    setResult(undefined);
    const list = parseAddonList(text);
    if (list.urls.length + list.invalid.length === 0)
      return setResult(t('No addon links found. Paste one link per line, or a list of addons.'));
    setImporting(true);
    const outcomes = await installAddonBatch(list, installAddonWithOutcome);
    setImporting(false);
    setResult(summarizeAddonAdd(outcomes));
  };

  return (
    <ListDialog
      visible={visible}
      title={t('Import Addons')}
      format={format}
      onFormat={(next) => {
        setFormat(next);
        setResult(undefined);
      }}
      onClose={close}
    >
      <Text style={styles.hint}>
        {t(
          format === 'urls'
            ? 'One manifest URL per line. Works with any app that uses the standard addon format.'
            : 'Paste the addon export JSON from any app that uses the standard addon format. Look for its export option in Settings.',
        )}
      </Text>
      <TextInput
        multiline
        numberOfLines={8}
        aria-label={t(format === 'urls' ? 'URLs' : 'Addon JSON')}
        value={text}
        onChangeText={setText}
        placeholder={format === 'urls' ? EXAMPLE_LINKS : t('[\'{\'"transportUrl": "https://…"\'}\']')}
        placeholderTextColor={textMuted}
        selectionColor={withAlpha(primary, 0.35)}
        autoCapitalize="none"
        autoCorrect={false}
        spellCheck={false}
        style={styles.area}
      />
      <View aria-live="polite" style={result === undefined && styles.noResult}>
        {result !== undefined && (
          <ScrollView style={styles.result}>
            <Text style={styles.resultText}>{result}</Text>
          </ScrollView>
        )}
      </View>
      <NimboButton label={t('Import')} busy={isImporting} disabled={text.trim() === ''} onPress={importList} />
    </ListDialog>
  );
}

const themedStyles = themed((colors) => ({
  hint: { color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  area: {
    minHeight: 120,
    maxHeight: 200,
    padding: spacing.md,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.lg,
    backgroundColor: 'rgba(0, 0, 0, 0.24)',
    color: colors.text,
    fontFamily: 'monospace',
    fontSize: 12,
    lineHeight: 18,
    textAlignVertical: 'top',
  },
  /** Cancels the `gap` of the dialog while there is no result. */
  noResult: { marginTop: -14 },
  result: { maxHeight: 100 },
  resultText: { color: colors.text, fontSize: 13, lineHeight: 19 },
}));
