import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { useSettings } from '#/core/settings/SettingsProvider';
import { type BadgeRuleset, badgePreviewRows } from '#/core/settings/values/badgeRules';
import { t } from '#/i18n/messages';
import { httpRequest } from '#/platform/http';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField } from '#/ui/form/FormField';
import { FormNotice } from '#/ui/form/FormNotice';
import { colors } from '#/ui/theme/colors';
import { CustomBadge } from './FormatBadges';
import { importRuleset } from './importRuleset';

interface Outcome {
  kind: 'good' | 'error';
  text: string;
}

/** Settings for custom badge rules: import, preview, switch off and remove. */
export function StreamBadgesCard() {
  const ruleset = useSettings(({ settings }) => settings.badgeRuleset);
  const updateSettings = useSettings((state) => state.updateSettings);
  const [input, setInput] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<Outcome | null>(null);

  const onImported = (badgeRuleset: BadgeRuleset) => {
    const { length } = badgeRuleset.rules;
    updateSettings({ badgeRuleset });
    setInput('');
    setOutcome({
      kind: 'good',
      text: t('Imported {lengthCount, plural, one {{length} badge rule} other {{length} badge rules}}.', {
        length: String(length),
        lengthCount: length,
      }),
    });
  };
  const startImport = async () => {
    if (!input.trim()) return setOutcome({ kind: 'error', text: t('Paste a ruleset URL or JSON to import.') });
    setBusy(true);
    setOutcome(null);
    await importRuleset(input.trim(), httpRequest).then(onImported, (error: Error) =>
      setOutcome({ kind: 'error', text: error.message || t('Failed to import ruleset.') }),
    );
    setBusy(false);
  };
  const remove = () => {
    updateSettings({ badgeRuleset: null });
    setOutcome(null);
  };

  return (
    <View style={styles.card}>
      <Text style={styles.note}>
        {t(
          'Import a custom badge ruleset (URL or JSON) to show extra badges on sources. The default badges stay on when no ruleset is active.',
        )}
      </Text>
      {ruleset ? (
        <>
          <RulesetSwitch
            ruleset={ruleset}
            onToggle={(enabled) => updateSettings({ badgeRuleset: { ...ruleset, enabled } })}
          />
          <NimboButton kind="danger" label={t('Remove Ruleset')} onPress={remove} />
          <BadgePreview ruleset={ruleset} />
        </>
      ) : (
        <>
          <FormField
            label={t('Paste a ruleset URL or JSON')}
            multiline
            autoCapitalize="none"
            autoCorrect={false}
            editable={!isBusy}
            value={input}
            onChangeText={setInput}
            style={styles.input}
          />
          <NimboButton
            label={isBusy ? t('Importing...') : t('Import Ruleset')}
            disabled={isBusy}
            onPress={startImport}
          />
        </>
      )}
      {outcome && <FormNotice {...outcome} />}
    </View>
  );
}

function RulesetSwitch({ ruleset, onToggle }: { ruleset: BadgeRuleset; onToggle: (isOn: boolean) => void }) {
  const count = ruleset.rules?.length ?? 0;
  return (
    <View style={styles.line}>
      <View style={styles.texts}>
        <Text style={styles.title}>{t('Custom badges')}</Text>
        <Text style={styles.note}>
          {t(
            '{ruleCountCount, plural, one {{ruleCount} rule} other {{ruleCount} rules}} imported{when, select, true { from a URL} other {}}. Turn off to fall back to the default badges without removing your ruleset.',
            { ruleCount: String(count), ruleCountCount: count, when: String(!!ruleset.source) },
          )}
        </Text>
      </View>
      <KinzoSwitch label={t('Custom badges')} value={ruleset.enabled !== false} onChange={onToggle} />
    </View>
  );
}

function BadgePreview({ ruleset }: { ruleset: BadgeRuleset }) {
  return badgePreviewRows(ruleset).map(({ label, badges }) => (
    <View key={label} style={styles.line}>
      <Text style={[styles.note, styles.sample]}>{t('{label} sample', { label })}</Text>
      <View style={styles.badges}>
        {badges.length === 0 && <Text style={styles.note}>{t('Built-in labels')}</Text>}
        {badges.map((rule, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: imported rules may share an id
          <CustomBadge key={index} rule={rule} />
        ))}
      </View>
    </View>
  ));
}

const styles = StyleSheet.create({
  card: { gap: 14 },
  note: { color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  title: { color: colors.text, fontSize: 15, fontWeight: '600' },
  input: { height: 120, paddingVertical: 12, fontSize: 14 },
  line: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  texts: { flex: 1, gap: 3 },
  sample: { width: 104, fontSize: 12 },
  badges: { flex: 1, flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 5 },
});
