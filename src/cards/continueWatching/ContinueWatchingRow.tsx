import { memo } from 'react';
import { View } from 'react-native';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { CardStrip } from '#/cards/rows/CardStrip';
import { RowHeading } from '#/cards/rows/RowHeading';
import { useCardLayout } from '#/cards/useCardLayout';
import { useStableCallback } from '#/cards/useStableCallback';
import { t } from '#/i18n/messages';
import type { EpisodeAvailabilitySummary } from '#/library/episodes/episodeAvailability';
import { useTextHeight } from '#/ui/layout/useTextHeight';
import { BackdropContinueCard } from './BackdropContinueCard';
import { ContinueCardFrame } from './ContinueCard';
import { type ContinueEntry, type ContinueLayout, continueCardData, continueCardSize } from './continueCardData';
import { type ContinueCardInput, isSameCard } from './isSameCard';
import { POSTER_CARD_TEXT_HEIGHT, PosterContinueCard } from './PosterContinueCard';
import { SidePosterContinueCard } from './SidePosterContinueCard';

interface ContinueWatchingRowProps {
  /** In display order, without duplicates. */
  items: readonly ContinueEntry[];
  onPress: (entry: ContinueEntry) => void;
  onLongPress?: (entry: ContinueEntry) => void;
  layout?: ContinueLayout;
  /** New and upcoming episodes of each series, by IMDb id. */
  releaseSignals?: Readonly<Record<string, EpisodeAvailabilitySummary>>;
  /** IMDb ids of downloaded titles. */
  downloadedIds?: ReadonlySet<string>;
  edgePadding?: number;
  title?: string;
}

const Card = memo(function Card({ layout, onPress, onLongPress, ...card }: ContinueCardInput) {
  const data = continueCardData(card.entry);
  const Picture = LAYOUTS[layout].card;
  return (
    <ContinueCardFrame
      entry={card.entry}
      data={data}
      width={card.size.width}
      onPress={onPress}
      onLongPress={onLongPress}
    >
      <Picture {...card} data={data} />
    </ContinueCardFrame>
  );
}, isSameCard);

const LAYOUTS = {
  default: { card: PosterContinueCard, textHeight: POSTER_CARD_TEXT_HEIGHT },
  'horizontal-poster': { card: SidePosterContinueCard, textHeight: 0 },
  'horizontal-backdrop': { card: BackdropContinueCard, textHeight: 0 },
};

const GAP = scaleForTablet(10);

/** Titles in progress, and next episodes that are ready to watch. */
export default function ContinueWatchingRow({
  items,
  onPress,
  onLongPress,
  layout: requestedLayout = 'default',
  releaseSignals,
  downloadedIds,
  edgePadding = 20,
  title = t('Continue Watching'),
}: ContinueWatchingRowProps) {
  const layout = Object.hasOwn(LAYOUTS, requestedLayout) ? requestedLayout : 'default';
  const size = continueCardSize(layout, useCardLayout());
  const textHeight = useTextHeight(LAYOUTS[layout].textHeight);
  const press = useStableCallback(onPress);
  const longPress = useStableCallback((entry: ContinueEntry) => onLongPress?.(entry));
  const edge = scaleForTablet(edgePadding);
  return (
    <View>
      <RowHeading title={title} edgePadding={edge} />
      <CardStrip
        title={title}
        items={items}
        // Scrolls to the title that was just watched, which comes first.
        leadKey={items[0]?.imdbId}
        keyOf={({ imdbId, type }, index) => imdbId || `${type}:${index}`}
        cardWidth={size.width}
        height={size.height + textHeight}
        pictureHeight={size.height}
        gap={GAP}
        edgePadding={edge}
        renderCard={(entry) => (
          <Card
            entry={entry}
            layout={layout}
            size={size}
            summary={releaseSignals?.[entry.imdbId]}
            isDownloaded={downloadedIds?.has(entry.imdbId) ?? false}
            onPress={press}
            onLongPress={onLongPress && longPress}
          />
        )}
      />
    </View>
  );
}
