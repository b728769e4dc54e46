import { ActivityIndicator, StyleSheet, Text, View } from 'react-native';
import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import type { P2pPick } from './p2pPick';

/** Shown while a chosen torrent waits for peers. */
export function P2pConnectingOverlay({ pick, onCancel }: { pick: P2pPick; onCancel: () => void }) {
  const line = useStore(pick.store, (state) => state.connecting);
  const { primary, text } = useThemeColors();
  return (
    <NimboOverlay
      visible={line !== null}
      variant="dialog"
      aria-label={t('Connecting')}
      dismissOnScrimPress={false}
      // Blocks presses beside the card, which would otherwise reach the list.
      backdrop={<View style={styles.backdrop} />}
      onRequestClose={onCancel}
      surfaceStyle={styles.card}
    >
      <View style={styles.progress}>
        <ActivityIndicator color={primary} />
        <Text testID="p2p-connecting-peers" style={[styles.line, { color: text }]}>
          {line ?? t('Connecting')}
        </Text>
      </View>
      <NimboButton kind="secondary" label={t('Cancel')} testID="p2p-connecting-cancel" onPress={onCancel} />
    </NimboOverlay>
  );
}

const styles = StyleSheet.create({
  backdrop: { ...StyleSheet.absoluteFill, pointerEvents: 'auto' },
  card: { width: '80%', maxWidth: 360, gap: 20, padding: 22, borderRadius: radius.xl, borderWidth: 1 },
  progress: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 12, minHeight: 32 },
  line: { flexShrink: 1, fontSize: 15, fontWeight: '600', fontVariant: ['tabular-nums'] },
});
