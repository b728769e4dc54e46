import { useState } from 'react';
import { type StyleProp, Text, View, type ViewStyle } from 'react-native';
import { isImdbId } from '#/browse/home/hero/heroArt';
import { TMDB_IMAGE_BASE_URL } from '#/cards/artwork/imageHosts';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { useLoaded } from '#/core/useLoaded';
import { clamp } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { NimboIn } from '#/ui/motion/NimboIn';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { CANDY_CANE_STYLE } from '#/ui/winter/candyCane';
import { useChristmasTouches } from '#/ui/winter/FestiveScope';
import { DetailsSectionTitle } from '../DetailsSectionTitle';
import { type AboutTile, aboutTextRows, aboutTiles, type BudgetBars, budgetBars, type MetaInfo } from './aboutInfo';
import type { DetailsExtra } from './detailsExtra';
import { ratedSeasons } from './episodeRatings';
import { loadEpisodeRatings } from './loadEpisodeRatings';
import { RatingsGrid, type RatingsGridProps } from './RatingsGrid';

const FADE_IN = { distance: 0, duration: 220 };
const BAR_LABEL_MIN_WIDTH = 80;

interface AboutBlockProps extends Omit<RatingsGridProps, 'seasons'> {
  type: string;
  imdbId: string | null;
  extra: DetailsExtra | null;
  /** From the add-on, like `awards` and `meta`. */
  runtimeText: string | null;
  awards: string | null;
  meta: MetaInfo | null;
  style: StyleProp<ViewStyle>;
}

/** The info at the end of a title's page. Without any, renders nothing, not even the heading. */
export function AboutBlock({ type, imdbId, extra, runtimeText, awards, meta, style, ...grid }: AboutBlockProps) {
  const styles = useThemedStyles(themedStyles);
  const ratings = useLoaded(type === 'series' && isImdbId(imdbId) ? imdbId : null, loadEpisodeRatings);
  const rated = ratedSeasons(ratings ?? null, grid.todayYmd);
  const tiles = aboutTiles(type, extra, grid.todayYmd, runtimeText);
  const bars = type === 'movie' ? budgetBars(extra?.budget, extra?.revenue) : null;
  const rows = aboutTextRows(type, extra, awards, meta);
  if (tiles.length === 0 && !bars && !rated && rows.length === 0) return null;

  return (
    <NimboIn {...FADE_IN} style={style}>
      <DetailsSectionTitle title={t('About')} />
      <View style={styles.parts}>
        {tiles.length > 0 && (
          <View style={styles.tiles}>
            {tiles.map((tile) => (
              <Tile key={tile.key} tile={tile} />
            ))}
          </View>
        )}
        {bars && <Bars bars={bars} />}
        {rated && (
          <NimboIn {...FADE_IN} style={styles.part}>
            <Text role="heading" aria-level={3} style={styles.subheading}>
              {t('Episode ratings')}
            </Text>
            <RatingsGrid {...grid} seasons={rated.seasons} />
          </NimboIn>
        )}
        {rows.length > 0 && (
          <View style={styles.part}>
            {rows.map(([label, value]) => (
              <View key={label} style={styles.row}>
                <Text style={[styles.label, styles.rowLabel]}>{label}</Text>
                <Text selectable style={styles.rowValue}>
                  {value}
                </Text>
              </View>
            ))}
          </View>
        )}
      </View>
    </NimboIn>
  );
}

function Tile({ tile: { label, value, detail, logo } }: { tile: AboutTile }) {
  const styles = useThemedStyles(themedStyles);
  const [hasFailed, setFailed] = useState(false);
  return (
    <View style={styles.tile}>
      <Text numberOfLines={1} style={styles.tileLabel}>
        {label}
      </Text>
      {logo && !hasFailed ? (
        <NimboImage
          uri={`${TMDB_IMAGE_BASE_URL}/t/p/w154${logo}`}
          aria-label={value}
          contentFit="contain"
          placeholder={false}
          onError={() => setFailed(true)}
          style={styles.logo}
        />
      ) : (
        <Text numberOfLines={2} style={styles.tileValue}>
          {value}
        </Text>
      )}
      {detail && (
        <Text numberOfLines={1} style={styles.tileDetail}>
          {detail}
        </Text>
      )}
    </View>
  );
}

/** Labels, bars and amounts are three columns, so that both bars start after the longer label in any language. */
function Bars({ bars }: { bars: BudgetBars }) {
  const styles = useThemedStyles(themedStyles);
  const isFestive = useChristmasTouches();
  const track = (fraction: number, fill: StyleProp<ViewStyle>) => (
    <View style={styles.trackLine}>
      <View style={styles.track}>
        <View style={[styles.fill, fill, { width: `${clamp(fraction * 100, 2, 100)}%` }]} />
      </View>
    </View>
  );
  const budget = t('Budget');
  const revenue = t('Box office');
  return (
    <View style={styles.part}>
      <Text role="heading" aria-level={3} style={styles.subheading}>
        {t('Budget and box office')}
      </Text>
      <View role="img" aria-label={`${budget} ${bars.budget}, ${revenue} ${bars.revenue}`} style={styles.row}>
        <View style={styles.barLabels}>
          <Text style={[styles.label, styles.barLine]}>{budget}</Text>
          <Text style={[styles.label, styles.barLine]}>{revenue}</Text>
        </View>
        <View style={styles.tracks}>
          {track(bars.budgetFraction, styles.budgetFill)}
          {track(bars.revenueFraction, [styles.revenueFill, isFestive && CANDY_CANE_STYLE])}
        </View>
        <View>
          <Text style={[styles.amount, styles.barLine]}>{bars.budget}</Text>
          <Text style={[styles.amount, styles.barLine]}>{bars.revenue}</Text>
        </View>
      </View>
      <Text style={styles.label}>{bars.line}</Text>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  parts: { gap: 22 },
  part: { gap: 10 },
  subheading: { color: colors.text, fontSize: 15, fontWeight: '700' },
  tiles: { flexDirection: 'row', flexWrap: 'wrap', gap: 6 },
  tile: {
    maxWidth: '100%',
    gap: 3,
    paddingVertical: 10,
    paddingHorizontal: 14,
    borderRadius: radius.lg,
    backgroundColor: colors.buttonSlate,
  },
  tileLabel: {
    color: colors.textSecondary,
    fontSize: 10,
    fontWeight: '700',
    letterSpacing: 0.7,
    textTransform: 'uppercase',
  },
  tileValue: { color: colors.text, fontSize: 15, lineHeight: 22, fontWeight: '700' },
  tileDetail: { color: colors.textSecondary, fontSize: 11 },
  // Inverted, since these logos are dark, made for a light page.
  logo: { width: 96, height: 22, opacity: 0.9, filter: 'grayscale(1) invert(1)' },
  row: { flexDirection: 'row' },
  label: { color: colors.textSecondary, fontSize: 13, lineHeight: 20 },
  rowLabel: { width: scaleForTablet(104) },
  rowValue: { flex: 1, color: colors.text, fontSize: 14, lineHeight: 20 },
  barLabels: { minWidth: BAR_LABEL_MIN_WIDTH, paddingEnd: 8 },
  barLine: { lineHeight: 26 },
  tracks: { flex: 1 },
  trackLine: { flex: 1, justifyContent: 'center' },
  track: { height: 8, overflow: 'hidden', borderRadius: radius.full, backgroundColor: colors.buttonSlate },
  fill: { height: '100%', borderRadius: radius.full },
  budgetFill: { backgroundColor: colors.textMuted },
  revenueFill: { backgroundColor: colors.info },
  amount: { minWidth: scaleForTablet(64), color: colors.text, fontSize: 13, fontWeight: '700', textAlign: 'right' },
}));
