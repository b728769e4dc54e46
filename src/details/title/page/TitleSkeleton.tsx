import { StyleSheet, View } from 'react-native';
import { isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { t } from '#/i18n/messages';
import { LoadingHeroBase } from '#/ui/motion/LoadingHeroBase';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { LOGO_HEIGHT, useDetailsLayout } from '../../detailsLayout';
import { actionStyles, pageStyles } from './pageStyles';

/** Has the same sizes as the loaded page, so that nothing moves. */
export function TitleSkeleton({ type }: { type: string }) {
  const { darkBackground } = useThemeColors();
  const { hasFreeLine, edge, heroHeight, logoWidth } = useDetailsLayout();
  const actions = actionStyles(hasFreeLine);
  const pill = isMovieOrSeriesType(type) && <NimboSkeleton borderRadius={radius.full} style={actions.pill} />;
  return (
    <View role="progressbar" aria-label={t('Loading')}>
      <LoadingHeroBase height={heroHeight} background={darkBackground}>
        <View style={pageStyles.name}>
          <NimboSkeleton width={logoWidth} height={LOGO_HEIGHT} />
        </View>
      </LoadingHeroBase>
      <View style={[pageStyles.top, { paddingHorizontal: edge }]}>
        <View style={pageStyles.pills}>
          {[52, 64, 44].map((width) => (
            <NimboSkeleton key={width} width={width} height={24} />
          ))}
        </View>
        <View style={actions.row}>
          <NimboSkeleton borderRadius={radius.full} style={actions.play} />
          {pill}
          {pill}
          <NimboSkeleton borderRadius={radius.full} style={actions.menu} />
        </View>
        <View style={styles.lines}>
          {(['100%', '92%', '70%'] as const).map((width) => (
            <NimboSkeleton key={width} width={width} height={14} />
          ))}
        </View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({ lines: { gap: 8, paddingTop: 4 } });
