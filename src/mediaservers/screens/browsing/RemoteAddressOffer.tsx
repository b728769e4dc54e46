import { useState } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { readAlternates } from '#/core/servers/learnedAddresses';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { storage } from '#/core/storage';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField } from '#/ui/form/FormField';
import { FormNotice } from '#/ui/form/FormNotice';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { mediaServerRegistry } from '../../registry/mediaServerRegistry';
import { normalizeAddress } from '../../rules/serverAddresses';
import { MS_TEXT } from '../../rules/serverTexts';
import { useMediaServers } from '../../useMediaServers';

async function checkAwayAddress(text: string, entry: MediaServerEntry): Promise<{ url: string } | { problem: string }> {
  const address = normalizeAddress(text, entry.type);
  if (!address.ok) return { problem: MS_TEXT.invalidAddress };
  const found = await mediaServerRegistry.detectServer(address.url);
  if ('error' in found) return { problem: found.error === 'STARTING' ? MS_TEXT.starting : MS_TEXT.nothingAnswers };
  return found.serverId && found.serverId !== entry.serverId ? { problem: t('That is a different server.') } : address;
}

/** Shown if a server doesn't respond at its only address. Lets the user add one for outside the home network. */
export function RemoteAddressOffer({ entry }: { entry: MediaServerEntry }) {
  const { updateEntry } = useMediaServers();
  const { primary } = useThemeColors();
  /** The typed address, or null until the user accepts the offer. */
  const [text, setText] = useState<string | null>(null);
  const [problem, setProblem] = useState<string>();
  const [isChecking, setChecking] = useState(false);
  if (entry.awayAddress || readAlternates(storage, entry.id).length > 0) return null;
  if (text === null) {
    return (
      <Pressable role="button" onPress={() => setText('')} style={styles.offer}>
        <Text style={[styles.offerText, { color: primary }]}>{MS_TEXT.awayOffer}</Text>
      </Pressable>
    );
  }
  const save = async () => {
    if (isChecking) return;
    setChecking(true);
    setProblem(undefined);
    const checked = await checkAwayAddress(text, entry);
    setChecking(false);
    if ('problem' in checked) setProblem(checked.problem);
    else updateEntry(entry.id, { awayAddress: checked.url });
  };
  return (
    <View style={styles.editor}>
      <FormField
        autoFocus
        label="https://media.example.com"
        aria-label={t('Address outside your home')}
        inputMode="url"
        autoCapitalize="none"
        autoCorrect={false}
        value={text}
        onChangeText={setText}
        onSubmitEditing={save}
      />
      <FormNotice text={problem} />
      <NimboButton
        kind="secondary"
        label={isChecking ? t('Checking…') : t('Save')}
        accessibilityLabel={t('Save address')}
        onPress={save}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  offer: { minHeight: 44, justifyContent: 'center' },
  offerText: { fontSize: 14, fontWeight: '700', textAlign: 'center' },
  editor: { width: '100%', maxWidth: 380, gap: 10, marginTop: 6 },
});
