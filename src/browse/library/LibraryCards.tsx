import { Pressable, StyleSheet, Text, View } from 'react-native';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { BADGE, CORNER_BADGE } from '#/cards/badges/BadgePlate';
import { FinishedBadge } from '#/cards/badges/FinishedBadge';
import { RatingBadge } from '#/cards/badges/RatingBadge';
import { EpisodeChip } from '#/cards/continueWatching/EpisodeChip';
import { useSettings } from '#/core/settings/SettingsProvider';
import { posterBadgeRating } from '#/core/settings/values/posterRating';
import { t } from '#/i18n/messages';
import type { EpisodeAvailabilitySummary } from '#/library/episodes/episodeAvailability';
import { libraryCardTitle, libraryCardYearLine } from '#/library/episodes/seriesEpisodeCache';
import type { LibraryItem } from '#/library/items/libraryItem';
import { useFinishedTitles } from '#/library/titles/useFinishedTitles';
import type { TrackerItem } from '#/library/trackers/trackerItems';
import { openLink } from '#/platform/links';
import { WIDE_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { Star } from '#/ui/icons/icons';
import type { CardSize } from '#/ui/layout/cardShape';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useRootNavigation } from '#/ui/navigation/routes';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import type { KinzoLibrary } from './useKinzoLibraryRows';

export const LIBRARY_EDGE = scaleForTablet(16);
export const LIBRARY_GAP = scaleForTablet(8);
/** Height of the name and the year below the poster. */
export const LIBRARY_TEXT_HEIGHT = scaleForTablet(7) + scaleForTablet(17) + scaleForTablet(16);

export function useLibraryCardSize(): CardSize {
  const { contentMaxWidth, columns } = useResponsiveLayout();
  const width = Math.floor((contentMaxWidth - 2 * LIBRARY_EDGE - (columns - 1) * LIBRARY_GAP) / columns);
  return { width, height: Math.round(width * 1.5) };
}

interface LibraryItemCardProps extends CardSize {
  item: {
    imdbId: string | null;
    poster?: string | null;
    rating?: number;
    isFavorite?: boolean;
  };
  displayTitle: string;
  metaLine: string;
  /** Read by screen readers after the title and `metaLine`. */
  hint?: string;
  finished?: boolean;
  showRating?: boolean;
  releaseSummary?: EpisodeAvailabilitySummary;
  onPress: () => void;
  onLongPress?: () => void;
}

/** A title's card on the Library tab, whichever source the title is from. */
export function LibraryItemCard(props: LibraryItemCardProps) {
  const { item, width, height, displayTitle, metaLine, finished = false, showRating = false } = props;
  const { cardBackground } = useThemeColors();
  const poster = getPosterSources({ imdbId: item.imdbId, poster: item.poster });
  const blurSource = { uri: poster.uri, width, height };
  const rating = posterBadgeRating(item.rating, showRating);
  return (
    <Pressable
      {...WIDE_HOVER_EFFECT}
      role="button"
      accessibilityHint={props.hint ?? (finished ? t('Watched') : undefined)}
      onPress={props.onPress}
      onLongPress={props.onLongPress}
      style={({ pressed }) => [styles.card, { width }, pressed && styles.pressed]}
    >
      <View aria-hidden style={[styles.box, { width, height, backgroundColor: cardBackground }]}>
        <NimboImage
          {...poster}
          recyclingKey={item.imdbId ?? ''}
          fallbackLabel={displayTitle}
          transition={180}
          style={StyleSheet.absoluteFill}
        />
        {!!rating && <RatingBadge rating={rating} blurSource={blurSource} />}
        {finished && <FinishedBadge />}
        {item.isFavorite && (
          <View style={[styles.favorite, finished && styles.second]}>
            <Star size={BADGE.icon} color={BADGE.rating} />
          </View>
        )}
        {props.releaseSummary && (
          <EpisodeChip summary={props.releaseSummary} blurSource={blurSource} style={styles.chip} />
        )}
      </View>
      <Text numberOfLines={1} style={styles.name}>
        {displayTitle}
      </Text>
      <Text numberOfLines={1} style={styles.line}>
        {metaLine}
      </Text>
    </Pressable>
  );
}

interface CardProps<Item> extends CardSize {
  item: Item;
  signals: KinzoLibrary['episodeSignals'];
}

/**
 * The texts of a card. Name and year may come from a cache that is filled together with `signals`, so call this again
 * whenever `signals` change.
 */
function detailsOf({ imdbId, type, title, year }: LibraryItem | TrackerItem, signals: KinzoLibrary['episodeSignals']) {
  const id = imdbId ?? '';
  return {
    displayTitle: libraryCardTitle(id, title),
    metaLine: libraryCardYearLine(type, id, year),
    releaseSummary: type === 'series' ? signals[id] : undefined,
  };
}

export function KinzoItemCard({
  item,
  signals,
  onMenu,
  ...size
}: CardProps<LibraryItem> & { onMenu: (item: LibraryItem) => void }) {
  const navigation = useRootNavigation();
  const finished = useFinishedTitles().has(item.imdbId);
  const showRating = useSettings(({ settings }) => settings.showRatingsOnPosters);
  return (
    <LibraryItemCard
      {...size}
      {...detailsOf(item, signals)}
      item={item}
      finished={finished}
      showRating={showRating}
      onPress={() => navigation.navigate('Metadata', { id: item.imdbId, type: item.type })}
      onLongPress={() => onMenu(item)}
    />
  );
}

/** Fails silently if the URL isn't a web address or the browser blocks the window. */
export function openTrackerPage(address: string | null): void {
  if (address) openLink(address).catch(() => {});
}

export function TrackerItemCard({
  item,
  signals,
  trackerName,
  ...size
}: CardProps<TrackerItem> & { trackerName: string }) {
  const navigation = useRootNavigation();
  const finishedIds = useFinishedTitles();
  const { imdbId, type, title, poster, linkback } = item;
  return (
    <LibraryItemCard
      {...size}
      {...detailsOf(item, signals)}
      item={{ imdbId, poster }}
      hint={
        [!title && t('{trackerName} item', { trackerName }), linkback && t('view on {trackerName}', { trackerName })]
          .filter(Boolean)
          .join(', ') || undefined
      }
      finished={item.watched || (!!imdbId && finishedIds.has(imdbId))}
      onPress={() => (imdbId ? navigation.navigate('Metadata', { id: imdbId, type }) : openTrackerPage(linkback))}
      onLongPress={() => openTrackerPage(linkback)}
    />
  );
}

const styles = StyleSheet.create({
  card: { borderRadius: radius.md },
  pressed: { opacity: 0.75 },
  box: { overflow: 'hidden', borderRadius: radius.md },
  favorite: { ...CORNER_BADGE, top: BADGE.inset, start: BADGE.inset, backgroundColor: BADGE.bg },
  second: { start: BADGE.inset + BADGE.height + BADGE.gap },
  chip: { position: 'absolute', bottom: BADGE.inset, end: BADGE.inset, maxWidth: '88%' },
  name: { marginTop: 7, color: colors.text, fontSize: 13, lineHeight: 17, fontWeight: '600' },
  line: { color: colors.textSecondary, fontSize: 12, lineHeight: 16 },
});
