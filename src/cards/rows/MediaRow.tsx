import type { ReactNode } from 'react';
import { View } from 'react-native';
import type { CatalogItem } from '#/addons/addonTypes';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { useCardLayout } from '#/cards/useCardLayout';
import { useStableCallback } from '#/cards/useStableCallback';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useCardFinished } from '#/library/titles/useCardFinished';
import { rowCardShape } from '#/ui/layout/cardShape';
import { useTextHeight } from '#/ui/layout/useTextHeight';
import { CardStrip } from './CardStrip';
import MediaCardComponent, { CARD_TEXT_HEIGHT, cardKey } from './MediaCardComponent';
import { MEDIA_ROW_EDGE, MEDIA_ROW_GAP, mediaCardSize } from './mediaCardSize';
import { RowHeading } from './RowHeading';

interface MediaRowProps {
  title: string;
  items: readonly CatalogItem[];
  onItemPress: (item: CatalogItem) => void;
  /** Adds a link to the whole catalogue to the heading. */
  onViewMorePress?: () => void;
  /** Name of the add-on or server that provides the titles. */
  source?: string | null;
  titleLogo?: ReactNode;
  onItemLongPress?: (item: CatalogItem) => void;
  edgePadding?: number;
  onEndReached?: () => void;
}

const EDGE = scaleForTablet(MEDIA_ROW_EDGE);
const GAP = scaleForTablet(MEDIA_ROW_GAP);

export default function MediaRow({
  title,
  items,
  onItemPress,
  onViewMorePress,
  source,
  titleLogo,
  onItemLongPress,
  edgePadding = EDGE,
  onEndReached,
}: MediaRowProps) {
  const isFinished = useCardFinished(items);
  const showRating = useSettings((state) => state.settings.showRatingsOnPosters);
  const shape = rowCardShape(items);
  const size = mediaCardSize(useCardLayout(), shape);
  const textHeight = useTextHeight(CARD_TEXT_HEIGHT);
  const press = useStableCallback(onItemPress);
  const longPress = useStableCallback((item: CatalogItem) => onItemLongPress?.(item));
  if (items.length === 0) return null;
  return (
    <View>
      <RowHeading
        title={title}
        edgePadding={edgePadding}
        source={source}
        logo={titleLogo}
        onViewMorePress={onViewMorePress}
      />
      <CardStrip
        title={title}
        items={items}
        keyOf={cardKey}
        cardWidth={size.width}
        height={size.height + textHeight}
        pictureHeight={size.height}
        gap={GAP}
        edgePadding={edgePadding}
        onEndReached={onEndReached}
        renderCard={(item) => (
          <MediaCardComponent
            item={item}
            onPress={press}
            finished={isFinished(item)}
            showRating={showRating}
            rowShape={shape}
            onLongPress={onItemLongPress && longPress}
          />
        )}
      />
    </View>
  );
}
