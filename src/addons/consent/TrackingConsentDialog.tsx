import { useState } from 'react';
import { Pressable, ScrollView, Text, useWindowDimensions, View } from 'react-native';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { Check } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { CONSENT_BOX_LABEL, CONSENT_BOX_NOTE, CONSENT_NEEDS_ACCOUNT } from '../protocol/addonProtocolHelpers';

export interface TrackingConsentDialogProps {
  /** The dialog is visible while this is set. */
  addonName: string | undefined;
  canConsent: boolean;
  busy: boolean;
  onCancel: () => void;
  onInstall: () => void;
}

/** Asks for consent before installing an add-on that receives what the user watches. */
export function TrackingConsentDialog({
  addonName,
  canConsent,
  busy,
  onCancel,
  onInstall,
}: TrackingConsentDialogProps) {
  const styles = useThemedStyles(themedStyles);
  const { height } = useWindowDimensions();
  const [ticked, setTicked] = useState({ addonName, is: false });
  // Unticks the box for the next add-on, which needs its own consent.
  if (ticked.addonName !== addonName) setTicked({ addonName, is: false });
  const isTicked = canConsent && ticked.is;
  const title = t('Install {name}', { name: addonName ?? '' });

  return (
    <NimboOverlay
      visible={addonName !== undefined}
      onRequestClose={onCancel}
      variant="dialog"
      aria-label={title}
      containerStyle={styles.container}
      surfaceStyle={[styles.card, { maxHeight: Math.max(0, height - 64) }]}
    >
      <ScrollView bounces={false} style={styles.scroll}>
        <Text role="heading" numberOfLines={2} style={styles.title}>
          {title}
        </Text>
        <Pressable
          role="checkbox"
          aria-label={t(CONSENT_BOX_LABEL)}
          aria-checked={isTicked}
          disabled={!canConsent}
          onPress={() => setTicked({ addonName, is: !ticked.is })}
          style={[styles.row, !canConsent && styles.dimmed]}
        >
          <View style={[styles.box, isTicked && styles.tickedBox]}>
            {isTicked && <Check size={15} strokeWidth={3} color="#fff" />}
          </View>
          <Text style={styles.label}>{t(CONSENT_BOX_LABEL)}</Text>
        </Pressable>
        <Text style={styles.note}>{t(canConsent ? CONSENT_BOX_NOTE : CONSENT_NEEDS_ACCOUNT)}</Text>
        <View style={styles.buttons}>
          <NimboButton kind="secondary" label={t('Cancel')} onPress={onCancel} style={styles.button} />
          <NimboButton
            label={t('Install')}
            busy={busy}
            disabled={!isTicked}
            onPress={onInstall}
            style={styles.button}
          />
        </View>
      </ScrollView>
    </NimboOverlay>
  );
}

const themedStyles = themed((colors) => ({
  container: { paddingHorizontal: 28 },
  card: { width: '100%', maxWidth: 360, borderRadius: radius.xl, borderWidth: 1, padding: 20 },
  scroll: { flexGrow: 0 },
  title: { color: '#fff', fontSize: 17, fontWeight: '700' },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 48, marginTop: 10 },
  dimmed: { opacity: 0.45 },
  box: {
    width: 24,
    height: 24,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderColor: colors.textSecondary,
    borderRadius: 7,
  },
  tickedBox: { borderColor: colors.primary, backgroundColor: colors.primary },
  label: { flex: 1, color: colors.text, fontSize: 15, lineHeight: 20 },
  note: { marginStart: 36, color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  buttons: { flexDirection: 'row', gap: 10, marginTop: 20 },
  button: { flex: 1 },
}));
