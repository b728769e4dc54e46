import { StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { HeroLogo } from '#/cards/artwork/HeroLogo';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { useArtFade } from '#/cards/artwork/useArtFade';
import { useReducedMotion } from '#/platform/device/motion';
import { ScrollLinkedView } from '#/platform/views/scrolling';
import { heroFrameStyle } from '#/ui/layout/heroFrameStyle';
import { SKELETON_COLOR } from '#/ui/motion/skeletons';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { LOGO_HEIGHT, useDetailsLayout } from '../../detailsLayout';
import type { HeroImages } from '../useHeroImages';
import { pageStyles } from './pageStyles';

const TOP_BAR = 60;
/** Names with more letters get a smaller font. They are never cut, since the page shows the name nowhere else. */
const LONG_NAME = 45;

interface TitleHeroProps {
  name: string;
  images: HeroImages;
  /** The page's scroll view. */
  scroller: unknown;
}

/** The title's image, which scrolls more slowly than the page, and its name, which fades out. */
export function TitleHero({ name, images: { picture, logo }, scroller }: TitleHeroProps) {
  const { darkBackground } = useThemeColors();
  const { heroHeight, logoWidth } = useDetailsLayout();
  const fade = useArtFade();
  const lag = useReducedMotion() ? 0 : 0.42 * heroHeight;
  const veil = `linear-gradient(to bottom, transparent 0%, rgba(0,0,0,0.3) 48%, ${darkBackground} 96%)`;
  const written = <Text style={[styles.name, name.length > LONG_NAME && styles.longName]}>{name}</Text>;
  return (
    <View style={[styles.hero, { height: heroHeight }]}>
      <View style={styles.frame}>
        <ScrollLinkedView scroller={scroller} start={0} end={heroHeight} shift={lag} style={StyleSheet.absoluteFill}>
          <View style={[StyleSheet.absoluteFill, fade.style]}>
            <NimboImage
              {...picture}
              priority="high"
              placeholder={false}
              onLoad={fade.onLoad}
              style={StyleSheet.absoluteFill}
            />
          </View>
        </ScrollLinkedView>
      </View>
      <View style={[StyleSheet.absoluteFill, { backgroundImage: veil }]} />
      <ScrollLinkedView
        scroller={scroller}
        start={0}
        end={0.55 * heroHeight}
        fade="out"
        role="heading"
        aria-level={1}
        aria-label={name}
        style={pageStyles.name}
      >
        {logo ? (
          <HeroLogo key={logo} uri={logo} title={name} width={logoWidth} imageStyle={styles.logo} fallback={written} />
        ) : (
          written
        )}
      </ScrollLinkedView>
    </View>
  );
}

/** Background of the status bar and the back button, which fades in as the hero scrolls away. */
export function HeaderBackground({ scroller }: { scroller: unknown }) {
  const { darkBackground } = useThemeColors();
  const { heroHeight } = useDetailsLayout();
  const { top } = useSafeAreaInsets();
  const height = top + TOP_BAR;
  const backgroundImage = `linear-gradient(to bottom, ${darkBackground} ${Math.round((top / height) * 100)}%, transparent)`;
  return (
    <ScrollLinkedView
      scroller={scroller}
      start={Math.max(0, heroHeight - 2 * height)}
      end={Math.max(1, heroHeight - height)}
      fade="in"
      style={[styles.headerBackground, { height, backgroundImage }]}
    />
  );
}

const styles = StyleSheet.create({
  hero: { overflow: 'hidden' },
  frame: { ...heroFrameStyle, backgroundColor: SKELETON_COLOR },
  logo: { height: LOGO_HEIGHT },
  name: {
    maxWidth: '100%',
    color: '#ffffff',
    fontSize: 30,
    lineHeight: 36,
    fontWeight: '800',
    textAlign: 'center',
  },
  longName: { fontSize: 22, lineHeight: 27 },
  headerBackground: { position: 'absolute', top: 0, start: 0, end: 0, opacity: 0, pointerEvents: 'none' },
});
