import { ActivityIndicator, Keyboard, StyleSheet } from 'react-native';
import type { CatalogItem } from '#/addons/addonTypes';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import MediaCardComponent, { CARD_TEXT_HEIGHT, cardKey } from '#/cards/rows/MediaCardComponent';
import { useStableCallback } from '#/cards/useStableCallback';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { useCardFinished } from '#/library/titles/useCardFinished';
import { gridColumnsFor, type PosterShape, posterHeightFor } from '#/ui/layout/cardShape';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useTextHeight } from '#/ui/layout/useTextHeight';
import { PosterGridSkeleton } from '#/ui/motion/skeletons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { CardGrid, type CardGridProps } from '../CardGrid';
import { openTitle } from '../home/homePresses';

const EDGE = scaleForTablet(16);
const GAP = scaleForTablet(12);

function useGridGeometry(shape: PosterShape) {
  const layout = useResponsiveLayout();
  const columns = gridColumnsFor(shape, layout.columns);
  return { columns, cardWidth: (layout.contentMaxWidth - 2 * EDGE - (columns - 1) * GAP) / columns };
}

export function TitleGridSkeleton({ shape, rows }: { shape: PosterShape; rows: number }) {
  const { columns, cardWidth } = useGridGeometry(shape);
  return (
    <PosterGridSkeleton
      columns={columns}
      rows={rows}
      shape={shape}
      gap={GAP}
      itemWidth={cardWidth}
      style={styles.skeleton}
    />
  );
}

export function GridSpinner() {
  const { primary } = useThemeColors();
  return <ActivityIndicator aria-label={t('Loading')} size="small" color={primary} style={styles.spinner} />;
}

export interface TitleGridProps
  extends Pick<
    CardGridProps<CatalogItem>,
    | 'items'
    | 'top'
    | 'contentKey'
    | 'lowPriority'
    | 'header'
    | 'footer'
    | 'onEndReached'
    | 'canLoadMore'
    | 'scrollProps'
  > {
  shape: PosterShape;
  withRatings?: boolean;
}

/** A grid of catalogue titles. Pressing one opens its page. */
export function TitleGrid({ shape, withRatings = false, ...grid }: TitleGridProps) {
  const navigation = useRootNavigation();
  const { columns, cardWidth } = useGridGeometry(shape);
  const textHeight = useTextHeight(CARD_TEXT_HEIGHT);
  const showRating = useSettings(({ settings }) => withRatings && settings.showRatingsOnPosters);
  const isFinished = useCardFinished(grid.items);
  const open = useStableCallback((item: CatalogItem) => {
    Keyboard.dismiss();
    openTitle(navigation, item);
  });
  return (
    <CardGrid
      {...grid}
      keyOf={cardKey}
      columns={columns}
      cardWidth={cardWidth}
      gap={GAP}
      rowHeight={posterHeightFor(cardWidth, shape) + textHeight + scaleForTablet(8)}
      renderCard={(item) => (
        <MediaCardComponent
          item={item}
          width={cardWidth}
          rowShape={shape}
          finished={isFinished(item)}
          showRating={showRating}
          onPress={open}
        />
      )}
    />
  );
}

const styles = StyleSheet.create({
  skeleton: { alignSelf: 'center', marginTop: 4 },
  spinner: { paddingVertical: 12 },
});
