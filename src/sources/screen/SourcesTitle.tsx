import { type StyleProp, StyleSheet, Text, type TextStyle, View, type ViewStyle } from 'react-native';
import { HeroLogo } from '#/cards/artwork/HeroLogo';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { useArtFade } from '#/cards/artwork/useArtFade';
import { colors } from '#/ui/theme/colors';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import type { HeaderTexts } from './sourcesHeaderText';

// Shared by the phone's header and the tablet's column.

export interface HeaderContent extends HeaderTexts {
  art: string | undefined;
  logo: string | undefined;
}

export function TitleHeading({
  header: { title, logo },
  width,
  height,
}: {
  header: HeaderContent;
  width: number;
  height: number;
}) {
  const written = (
    <Text numberOfLines={2} style={styles.title}>
      {title}
    </Text>
  );
  return (
    <View role="heading" aria-label={title}>
      {logo ? (
        <HeroLogo key={logo} uri={logo} title={title} width={width} imageStyle={{ height }} fallback={written} />
      ) : (
        written
      )}
    </View>
  );
}

interface MetaLineProps {
  text: string;
  resumeText: string;
  lines: number;
  style?: StyleProp<TextStyle>;
}

export function MetaLine({ text, resumeText, lines, style }: MetaLineProps) {
  const { focus } = useThemeColors();
  if (!text && !resumeText) return null;
  return (
    <Text numberOfLines={lines} style={[styles.meta, style]}>
      {text && resumeText ? `${text} · ` : text}
      <Text style={{ color: focus }}>{resumeText}</Text>
    </Text>
  );
}

/** An image that fades in once it has loaded. Stays empty if loading fails. */
export function FadingArt({ uri, style }: { uri: string; style: StyleProp<ViewStyle> }) {
  const fade = useArtFade();
  return (
    <View style={[style, fade.style]}>
      <NimboImage uri={uri} placeholder={false} transition={0} onLoad={fade.onLoad} style={StyleSheet.absoluteFill} />
    </View>
  );
}

const styles = StyleSheet.create({
  title: { color: '#fff', fontSize: 28, lineHeight: 33, fontWeight: '800', textAlign: 'center' },
  meta: { color: colors.iconStrong, fontSize: 13, lineHeight: 19, fontWeight: '600', textAlign: 'center' },
});
