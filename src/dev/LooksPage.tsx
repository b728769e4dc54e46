/*
 * Shows the brand, the Christmas card and a list of themes to pick from, inside the real theme,
 * session and settings providers. A pick goes through choose, which may change the seasonal
 * setting first and the theme after that. The profile in the query goes to the settings and to
 * WinterHost, and is stored as the active one once the page has mounted. Colours come from the
 * current theme, so a pick is visible in the page itself.
 */
import { useEffect, useState } from 'react';
import { Pressable, ScrollView, Text, View } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { AuthProvider } from '#/core/session/AuthProvider';
import { SettingsProvider, useSettings } from '#/core/settings/SettingsProvider';
import { keyValueStorage } from '#/core/storage';
import { Wordmark } from '#/ui/brand/Wordmark';
import { THEME_CATALOG, THEME_IDS, type ThemeId } from '#/ui/theme/palettes';
import { ThemeProvider } from '#/ui/theme/ThemeProvider';
import { themed, useTheme, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { ChristmasCard } from '#/ui/winter/ChristmasCard';
import { WinterHost } from '#/ui/winter/WinterHost';
import { WinterSnow } from '#/ui/winter/WinterSnow';
import { seasonalAfterThemePick } from '#/ui/winter/winterLogic';
import { useWinter } from '#/ui/winter/winterSeason';

function Looks() {
  const styles = useThemedStyles(lookStyles);
  const { theme, setThemeId } = useTheme();
  const { render, season } = useWinter();
  const { updateSettings } = useSettings();
  const [failure, setFailure] = useState('');

  const choose = async (id: ThemeId) => {
    // Clears the message of an earlier pick, so that what is shown belongs to this one.
    setFailure('');
    // Comes before the check for the same theme: while winter is drawn, a press on the theme that
    // lies beneath it must still be able to change the season.
    const seasonal = seasonalAfterThemePick(render, season);
    if (seasonal) updateSettings({ seasonal });
    // The theme is already set, so there is nothing to store.
    if (id === theme.themeId) return;
    try {
      await setThemeId(id);
    } catch (error) {
      // Shown as text at the foot of the page, and the theme list stays usable for another try.
      setFailure(String(error));
    }
  };

  // While winter is drawn no radio is checked, not even that of the theme underneath, because the
  // page doesn't wear that theme's look then.
  return (
    <View style={styles.page}>
      <WinterSnow fill />
      <ScrollView contentContainerStyle={styles.content}>
        <Wordmark />
        <ChristmasCard />
        {THEME_IDS.map((id) => (
          <Pressable
            key={id}
            role="radio"
            aria-checked={!render && id === theme.themeId}
            onPress={() => choose(id)}
            style={styles.theme}
          >
            <Text style={[styles.text, { color: THEME_CATALOG[id].primary }]}>{THEME_CATALOG[id].name}</Text>
          </Pressable>
        ))}
        <View aria-label="Accent" role="img" style={styles.accent} />
        <Text style={styles.text}>{failure}</Text>
      </ScrollView>
    </View>
  );
}

/** Themes and seasons of a signed-in profile, without the app around them: /dev.html?page=looks&profile=ID */
export default function LooksPage({ query }: { query: URLSearchParams }) {
  // Null without the parameter: the providers below then get no profile, and the stored one is
  // left alone.
  const profileId = query.get('profile');
  // After the first frame, so that a start shows what the device remembers of its last profile.
  useEffect(() => {
    if (profileId) keyValueStorage.setItem('activeProfileId', profileId);
  }, [profileId]);
  return (
    <ThemeProvider>
      <AuthProvider>
        <SettingsProvider profileId={profileId}>
          <SafeAreaProvider>
            <Looks />
            <WinterHost profileId={profileId} />
          </SafeAreaProvider>
        </SettingsProvider>
      </AuthProvider>
    </ThemeProvider>
  );
}

const lookStyles = themed((colors) => ({
  page: { flex: 1, backgroundColor: colors.darkBackground },
  content: { padding: 16, gap: 10 },
  theme: { padding: 12, borderRadius: 14, backgroundColor: colors.darkCard },
  text: { color: colors.text, fontSize: 16 },
  accent: { height: 12, borderRadius: 6, backgroundColor: colors.primary },
}));
