import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import Svg, { Defs, LinearGradient, Rect, Stop } from 'react-native-svg';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { Palette } from '#/ui/icons/icons';
import { colors } from '#/ui/theme/colors';
import { THEME_CATALOG, type ThemePalette } from '#/ui/theme/palettes';
import { displayThemeId } from '#/ui/theme/themeCache';
import { THEME_IDS, type ThemeId } from '#/ui/theme/themeIds';
import { useTheme } from '#/ui/theme/useThemedStyles';
import { ChristmasCard } from '#/ui/winter/ChristmasCard';
import { seasonalAfterThemePick } from '#/ui/winter/winterLogic';
import { useWinter } from '#/ui/winter/winterSeason';
import { ModalRow } from '../settingControls';
import { PickerCard, PickerFailure, PickerGrid, PickerMark } from './PickerGrid';

export function ThemeSection({ last }: { last: boolean }) {
  const { theme, setThemeId } = useTheme();
  const { render, season } = useWinter();
  const updateSettings = useSettings((state) => state.updateSettings);
  const [savingId, setSavingId] = useState<ThemeId | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const shownId = displayThemeId(theme);

  async function choose(id: ThemeId): Promise<void> {
    setFailure(null);
    const seasonal = seasonalAfterThemePick(render, season);
    if (seasonal) updateSettings({ seasonal });
    if (id === shownId) return;
    setSavingId(id);
    await setThemeId(id).catch((error) =>
      setFailure(apiErrorMessage(error, t('That theme could not be saved. Check your connection and try again.'))),
    );
    setSavingId(null);
  }

  return (
    <ModalRow
      icon={Palette}
      label={t('Theme')}
      valueText={render ? t('Christmas') : THEME_CATALOG[shownId].name}
      last={last}
    >
      <View style={styles.picker}>
        <ChristmasCard onGuestPick={() => setFailure(t('Sign in and select a profile to change themes.'))} />
        <PickerGrid>
          {THEME_IDS.map((id) => {
            const palette = THEME_CATALOG[id];
            const state = { accent: palette.primary, selected: !render && id === shownId, busy: id === savingId };
            return (
              <PickerCard
                key={id}
                {...state}
                columns={2}
                label={`${palette.name}. ${palette.description}.`}
                disabled={savingId !== null}
                onPress={() => void choose(id)}
                style={{ backgroundColor: palette.background1 }}
              >
                <Miniature palette={palette} />
                <View style={styles.line}>
                  <Text numberOfLines={1} style={styles.name}>
                    {palette.name}
                  </Text>
                  <PickerMark {...state} />
                </View>
              </PickerCard>
            );
          })}
        </PickerGrid>
        {failure && <PickerFailure text={failure} />}
      </View>
    </ModalRow>
  );
}

/** A miniature of the app in a theme's colours. */
function Miniature({ palette }: { palette: ThemePalette }) {
  const { id, background0, surface1, surface2, primary, secondary } = palette;
  return (
    <View aria-hidden style={[styles.panel, { backgroundColor: background0 }]}>
      <View style={styles.line}>
        <View style={[styles.dot, { backgroundColor: primary }]} />
        <View style={[styles.navigation, { backgroundColor: surface2 }]} />
      </View>
      <View style={[styles.hero, { backgroundColor: surface2 }]} />
      <View style={styles.line}>
        {[0, 1, 2, 3].map((index) => (
          <View key={index} style={[styles.poster, { backgroundColor: surface1 }]} />
        ))}
      </View>
      <Svg width="100%" height={2}>
        <Defs>
          <LinearGradient id={`miniature-${id}`}>
            <Stop offset={0} stopColor={primary} />
            <Stop offset={1} stopColor={secondary} />
          </LinearGradient>
        </Defs>
        <Rect width="100%" height={2} rx={1} fill={`url(#miniature-${id})`} />
      </Svg>
      <View style={[styles.button, { backgroundColor: primary }]} />
    </View>
  );
}

const styles = StyleSheet.create({
  picker: { gap: 12 },
  line: { flexDirection: 'row', alignItems: 'center', gap: 4 },
  name: { flex: 1, marginStart: 2, color: colors.text, fontSize: 13, fontWeight: '600' },
  panel: { gap: 4, padding: 6, borderRadius: 8 },
  dot: { width: 5, height: 5, borderRadius: 3 },
  navigation: { flex: 1, height: 2, borderRadius: 1 },
  hero: { height: 18, borderRadius: 4 },
  poster: { flex: 1, height: 11, borderRadius: 3 },
  button: { width: '45%', height: 6, borderRadius: 3 },
});
