import { memo } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import type { CatalogItem } from '#/addons/addonTypes';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { FinishedBadge } from '#/cards/badges/FinishedBadge';
import { RatingBadge } from '#/cards/badges/RatingBadge';
import { releaseYearText } from '#/cards/cardText';
import { useCardLayout } from '#/cards/useCardLayout';
import { posterBadgeRating } from '#/core/settings/values/posterRating';
import { t } from '#/i18n/messages';
import { WIDE_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { type PosterShape, posterHeightFor } from '#/ui/layout/cardShape';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { mediaCardSize } from './mediaCardSize';
import { useCardArt } from './useCardArt';

interface MediaCardProps {
  item: CatalogItem;
  onPress: (item: CatalogItem) => void;
  finished?: boolean;
  showRating?: boolean;
  rowShape?: PosterShape;
  /** Card width in a grid. Defaults to the width in a row. */
  width?: number;
  onLongPress?: (item: CatalogItem) => void;
}

/** Height of a two-line name and a year. Rows reserve it for every card, so that the layout doesn't shift. */
export const CARD_TEXT_HEIGHT = scaleForTablet(7) + 2 * scaleForTablet(17) + scaleForTablet(1) + scaleForTablet(16);

export const cardKey = ({ type, id }: CatalogItem): string => `${type}-${id}`;

function MediaCardComponent({
  item,
  onPress,
  finished = false,
  showRating = true,
  rowShape = 'poster',
  width,
  onLongPress,
}: MediaCardProps) {
  const themedSheet = useThemedStyles(themedStyles);
  const layout = useCardLayout();
  const size = width ? { width, height: posterHeightFor(width, rowShape) } : mediaCardSize(layout, rowShape);
  const { onLoad, ...picture } = useCardArt(item, rowShape);
  // Also without `showRating`, since screen readers get the rating in any case.
  const rating = posterBadgeRating(Number.parseFloat(String(item.imdbRating)), true);
  const name = item.name?.trim() || t('Unknown title');
  const year = releaseYearText(item.releaseInfo);

  return (
    <Pressable
      {...WIDE_HOVER_EFFECT}
      role="button"
      accessibilityHint={rating ? t('rated {rating}', { rating: rating.toFixed(1) }) : undefined}
      onPress={() => onPress(item)}
      onLongPress={onLongPress && (() => onLongPress(item))}
      style={({ pressed }) => [styles.card, { width: size.width }, pressed && styles.pressed]}
    >
      <View aria-hidden style={[styles.box, themedSheet.box, size]}>
        <NimboImage
          {...picture}
          onLoad={onLoad}
          recyclingKey={cardKey(item)}
          fallbackLabel={name}
          transition={FADE_MS}
          style={StyleSheet.absoluteFill}
        />
        {showRating && rating && <RatingBadge rating={rating} blurSource={{ uri: picture.uri, ...size }} />}
        {finished && <FinishedBadge />}
      </View>
      <Text numberOfLines={2} style={styles.name}>
        {name}
      </Text>
      {!!year && (
        <Text numberOfLines={1} style={styles.year}>
          {year}
        </Text>
      )}
    </Pressable>
  );
}

export default memo(MediaCardComponent);

const FADE_MS = 180;

const styles = StyleSheet.create({
  card: { borderRadius: radius.md },
  pressed: { opacity: 0.75 },
  box: { overflow: 'hidden', borderRadius: radius.md },
  name: { marginTop: 7, color: colors.text, fontSize: 13, lineHeight: 17, fontWeight: '600' },
  year: { marginTop: 1, color: colors.textSecondary, fontSize: 12, lineHeight: 16 },
});

const themedStyles = themed((colors) => ({
  box: { backgroundColor: colors.cardBackground },
}));
