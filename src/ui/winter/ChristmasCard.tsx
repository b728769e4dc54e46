/*
 * Draws the winter entry of the theme list and, while the look is on, a snow switch below it.
 * Neither component keeps a selection of its own: a press writes to the settings, and the check
 * mark, border and switch follow what the winter and settings hooks then report.
 */
import { Image, Pressable, Text, View } from 'react-native';
import { useAuth } from '#/core/session/AuthProvider';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { brandImage } from '../brand/brandImages';
import { CheckCircle } from '../icons/icons';
import { seasonalAfterWinterPick, WINTER_PALETTE } from './winterLogic';
import { useWinter } from './winterSeason';

/** The winter look's card in the theme list, shown in season. Guests can't choose it. */
export function ChristmasCard({ onGuestPick }: { onGuestPick: () => void }) {
  // The hooks all run before the early return below, because React needs the same hooks in the
  // same order on every render.
  const styles = useThemedStyles(cardStyles);
  const { season, active, render } = useWinter();
  const { updateSettings } = useSettings();
  // A missing user counts as a guest, so nobody can choose the look without an account.
  const isGuest = useAuth((state) => state.user === null || state.isGuest);
  if (!active) return null;

  const choose = () => {
    // Guests leave here before any setting is touched, and the caller decides what they see.
    if (isGuest) return onGuestPick();
    const seasonal = seasonalAfterWinterPick(season);
    // Pressing the card while the look is already on changes nothing, so it can't be used to
    // switch the look off. A pick that yields no `seasonal` value is not stored either.
    if (!render && seasonal) updateSettings({ seasonal });
  };

  return (
    <View style={styles.group}>
      <Pressable role="button" aria-pressed={render} onPress={choose} style={[styles.card, render && styles.selected]}>
        <Image source={brandImage('mark', 'winter')} style={styles.mark} aria-hidden />
        <View style={styles.words}>
          <Text style={styles.title}>{t('Christmas')}</Text>
          <Text style={styles.description}>{t('A cozy Christmas look for the holidays.')}</Text>
        </View>
        {render ? <CheckCircle size={22} color={WINTER_PALETTE.primary} /> : <View style={styles.ring} />}
      </Pressable>
      {render && <SnowSwitch />}
    </View>
  );
}

function SnowSwitch() {
  const styles = useThemedStyles(cardStyles);
  // Snow counts as on until it is explicitly switched off: an undefined setting gives true, and
  // only false gives false.
  const snows = useSettings((state) => state.settings.seasonSnow !== false);
  const { updateSettings } = useSettings();
  return (
    <View style={styles.row}>
      <View style={styles.words}>
        <Text style={styles.title}>{t('Snow')}</Text>
        <Text style={styles.description}>{t('Light snowfall behind Home and the browsing screens.')}</Text>
      </View>
      <KinzoSwitch label={t('Snow')} value={snows} onChange={(seasonSnow) => updateSettings({ seasonSnow })} />
    </View>
  );
}

/**
 * Both components share this one factory, so they also share one cached sheet per palette. The
 * card's background and selected border come from the winter palette, so they stay the same under
 * every theme. The ring is 22 wide like the check icon, which keeps the text from shifting on
 * selection.
 */
const cardStyles = themed((colors) => ({
  group: { gap: spacing.sm },
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    padding: spacing.lg,
    borderRadius: radius.lg,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: WINTER_PALETTE.background1,
  },
  selected: { borderColor: WINTER_PALETTE.primary },
  mark: { width: 44, height: 44 },
  words: { flex: 1, gap: 2 },
  title: { color: colors.text, fontSize: 16, fontWeight: '700' },
  description: { color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  ring: { width: 22, height: 22, borderRadius: radius.full, borderWidth: 2, borderColor: colors.border },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    paddingVertical: spacing.md,
    paddingHorizontal: spacing.lg,
    borderRadius: radius.lg,
    backgroundColor: colors.darkCard,
  },
}));
