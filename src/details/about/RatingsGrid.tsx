import { useState } from 'react';
import { Pressable, ScrollView, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { SeasonStrip } from '../SeasonStrip';
import {
  BAND_FILL,
  BAND_INK,
  cellBand,
  type EpisodeRating,
  gridSeasons,
  type RatedSeason,
  ratingsLayout,
  ratingsSeasonPick,
  ratingTooltip,
  showAllSeasonsLabel,
} from './episodeRatings';

const RATINGS_TABLE_MAX_SEASONS = 10;
const RATINGS_TABLE_MAX_COLUMNS = 20;
const RATINGS_SEASON_PAGE_SIZE = 60;

export interface RatingsGridProps {
  seasons: RatedSeason[];
  todayYmd: string;
  /** The season whose episodes the page lists. */
  episodeSeason: number | null;
  onPickEpisode: (season: number, episode: number, airDate: string | null, name: string | null) => void;
}

/** Shows each episode as a cell in the colour of its rating: as a table, or season by season for a long series. */
export function RatingsGrid({ seasons, todayYmd, episodeSeason, onPickEpisode }: RatingsGridProps) {
  const styles = useThemedStyles(themedStyles);
  const [showsAllSeasons, setShowsAllSeasons] = useState(false);
  const [showsAllEpisodes, setShowsAllEpisodes] = useState(false);
  const [pickedSeason, setPickedSeason] = useState<number>();
  const [hint, setHint] = useState<string>();
  const counts = seasons.map(({ episodes }) => episodes.length);
  const isTable = ratingsLayout(counts, RATINGS_TABLE_MAX_COLUMNS) === 'table';

  const cell = (season: number, rated: EpisodeRating) => {
    const band = cellBand(rated, todayYmd);
    const label = ratingTooltip(season, rated, todayYmd);
    const ink = band === 'none' ? styles.unrated : styles.rated;
    return (
      <Pressable
        key={rated.episode}
        role="button"
        accessibilityHint={label}
        delayLongPress={300}
        onLongPress={() => setHint(label)}
        onPress={() => {
          setPickedSeason(season);
          onPickEpisode(season, rated.episode, rated.airDate, rated.name);
        }}
        style={[styles.cell, !isTable && styles.tallCell, band !== 'none' && { backgroundColor: BAND_FILL[band] }]}
      >
        {!isTable && <Text style={[styles.cellNumber, ink]}>{rated.episode}</Text>}
        <Text style={[styles.cellText, ink]}>{band === 'none' ? '-' : rated.rating?.toFixed(1)}</Text>
      </Pressable>
    );
  };
  const chip = (label: string, onPress: () => void) => (
    <NimboPressable role="button" onPress={onPress} style={styles.chip}>
      <Text style={styles.chipText}>{label}</Text>
    </NimboPressable>
  );
  const hintLine = hint && (
    <Text role="status" style={styles.hint}>
      {hint}
    </Text>
  );

  if (isTable) {
    const rows = gridSeasons(seasons, RATINGS_TABLE_MAX_SEASONS, showsAllSeasons);
    const columns = Array.from({ length: Math.max(...counts.slice(0, rows.length)) }, (_, index) => index + 1);
    const showAll = showAllSeasonsLabel(seasons, RATINGS_TABLE_MAX_SEASONS, showsAllSeasons);
    return (
      <>
        <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={styles.table}>
          <View aria-hidden style={styles.line}>
            <View style={styles.seasonColumn} />
            {columns.map((column) => (
              <Text key={column} style={[styles.axis, styles.column]}>
                {column}
              </Text>
            ))}
          </View>
          {rows.map(({ season, episodes }) => (
            <View key={season} {...FOCUS_ROW} style={styles.line}>
              <Text style={[styles.axis, styles.seasonColumn]}>{t('S{season}', { season: String(season) })}</Text>
              {episodes.map((rated) => cell(season, rated))}
            </View>
          ))}
        </ScrollView>
        {hintLine}
        {showAll && chip(showAll, () => setShowsAllSeasons(true))}
      </>
    );
  }

  const numbers = seasons.map(({ season }) => season);
  const shown = ratingsSeasonPick(numbers, pickedSeason ?? episodeSeason);
  const episodes = seasons.find(({ season }) => season === shown)?.episodes ?? [];
  const { length } = episodes;
  const isCut = !showsAllEpisodes && length > RATINGS_SEASON_PAGE_SIZE;
  return (
    <>
      <SeasonStrip
        title={t('Episode ratings')}
        tabs={numbers.map((season) => ({ season, label: t('S{season}', { season: String(season) }) }))}
        current={shown}
        onPick={(season) => {
          setPickedSeason(season);
          setShowsAllEpisodes(false);
        }}
      />
      <View {...FOCUS_ROW} style={styles.wrapped}>
        {episodes.slice(0, isCut ? RATINGS_SEASON_PAGE_SIZE : length).map((rated) => cell(shown, rated))}
      </View>
      {isCut &&
        chip(
          t('Show all {lengthCount, plural, one {{length} episode} other {{length} episodes}}', {
            lengthCount: length,
            length: String(length),
          }),
          () => setShowsAllEpisodes(true),
        )}
      {hintLine}
    </>
  );
}

const themedStyles = themed((colors) => ({
  table: { flexDirection: 'column', gap: 3 },
  line: { flexDirection: 'row', alignItems: 'center', gap: 3 },
  axis: { color: colors.textSecondary, fontSize: 11, fontWeight: '600' },
  seasonColumn: { width: 32 },
  column: { width: 30, textAlign: 'center' },
  wrapped: { flexDirection: 'row', flexWrap: 'wrap', gap: 4 },
  cell: {
    width: 30,
    height: 26,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.sm,
    backgroundColor: colors.buttonSlate,
  },
  tallCell: { width: 38, height: 36 },
  cellText: { fontSize: 11, fontWeight: '800' },
  cellNumber: { fontSize: 9, fontWeight: '600', opacity: 0.8 },
  rated: { color: BAND_INK },
  unrated: { color: colors.textMuted },
  hint: { color: colors.textSecondary, fontSize: 13 },
  chip: {
    alignSelf: 'flex-start',
    justifyContent: 'center',
    height: 36,
    paddingHorizontal: 16,
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  chipText: { color: colors.textSecondary, fontSize: 13, fontWeight: '600' },
}));
