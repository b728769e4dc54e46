/*
 * Shows the wordmark and the mark alone, the icon and wordmark of each app icon id, and the launch
 * screen. The ids come from the app icon module, so a new one turns up here without a change.
 */
import { Image, StyleSheet, Text, View } from 'react-native';
import { ALL_APP_ICON_IDS, appIconName } from '#/ui/brand/appIcons';
import { BrandLoadingScreen } from '#/ui/brand/BrandLoadingScreen';
import { brandImage } from '#/ui/brand/brandImages';
import { Wordmark } from '#/ui/brand/Wordmark';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Examples, Section } from '../Section';

export default function Brand() {
  // Just the captions take the theme's text colour; the pictures in the grid are chosen by id.
  const { text } = useThemeColors();
  return (
    <>
      <Section title="Name and mark">
        <Examples>
          <Wordmark height={52} />
          <Wordmark variant="mark" height={52} />
        </Examples>
      </Section>
      <Section title="Every look">
        <Examples>
          {ALL_APP_ICON_IDS.map((id) => (
            <View key={id} style={styles.look}>
              <Image source={brandImage('icon', id)} style={styles.icon} />
              <Image source={brandImage('wordmark', id)} style={styles.name} />
              <Text style={[styles.text, { color: text }]}>{appIconName(id)}</Text>
            </View>
          ))}
        </Examples>
      </Section>
      <Section title="Launch screen">
        <View style={styles.launch}>
          <BrandLoadingScreen />
        </View>
      </Section>
    </>
  );
}

/**
 * The launch screen gets a fixed height because the page scrolls and gives it none to fill; what
 * reaches past the rounded frame is cut off.
 */
const styles = StyleSheet.create({
  look: { alignItems: 'center', gap: 8 },
  icon: { width: 72, height: 72, borderRadius: 16 },
  name: { width: 112, height: 40 },
  text: { fontFamily: 'Figtree', fontSize: 12 },
  launch: { height: 320, borderRadius: 14, overflow: 'hidden' },
});
