import { LegendList } from '@legendapp/list/react-native';
import { useState } from 'react';
import { Pressable, Text, useWindowDimensions, View } from 'react-native';
import type { AddonVideo } from '#/addons/addonTypes';
import { getStillSources, STILL_LOAD_TIMEOUT_MS } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { BADGE, CORNER_BADGE } from '#/cards/badges/BadgePlate';
import { useSettings } from '#/core/settings/SettingsProvider';
import { episodeDateLabel, seasonLabel } from '#/details/episodes/episodeLabels';
import { t } from '#/i18n/messages';
import { isStartedPercent, WATCHED_PROGRESS_PERCENT } from '#/library/history/historyProgressRules';
import { useLibrary } from '#/library/LibraryProvider';
import { useWatchedIndexSet } from '#/library/titles/useFinishedTitles';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { Check } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PlayerSidePanel } from '../panels/PlayerSidePanel';
import type { RouteIdentity } from '../playerRoute';
import type { EpisodeList } from './episodeList';
import { type PickerRow, pickerRows } from './pickerRows';

const STILL = { width: 96, height: 54 };
const ROW_HEIGHT = 78;

interface EpisodePickerProps {
  visible: boolean;
  episodes: EpisodeList;
  playing: RouteIdentity;
  /** The title's backdrop, for episodes without a still. */
  frostUri: string | undefined;
  onSelectEpisode: (video: AddonVideo) => void;
  onClose: () => void;
}

export function EpisodePickerModal({
  visible,
  episodes,
  playing,
  frostUri,
  onSelectEpisode,
  onClose,
}: EpisodePickerProps) {
  const styles = useThemedStyles(themedStyles);
  const { videos, current, context } = episodes;
  // Not selected while the panel is closed, since playback changes the history every few seconds.
  const history = useLibrary((library) => (visible ? library.history : null));
  const watchedIndex = useWatchedIndexSet();
  const blurUnwatched = useSettings((state) => state.settings.blurUnwatchedEpisodes);
  const [chosenSeason, setChosenSeason] = useState<number>();

  const seasons = [...new Set(videos.flatMap((video) => video.season ?? []))].sort((a, b) => a - b);
  const playingSeason = current?.season ?? playing.season ?? 1;
  const season = chosenSeason ?? (seasons.includes(playingSeason) ? playingSeason : seasons[0]);
  const isCurrent = (video: AddonVideo) =>
    current ? video.id === current.id : video.season === playingSeason && video.episode === (playing.episode ?? 1);
  const shown = videos.filter((video) => video.season === season);
  const rows = history ? pickerRows(shown, { context, history, watchedIndex, isCurrent }) : [];

  return (
    <PlayerSidePanel visible={visible} onClose={onClose} title={t('Episodes')}>
      {seasons.length > 1 && (
        <SegmentedPills
          dense
          scrollWhenCrowded
          options={seasons.map((number) => ({ value: String(number), label: seasonLabel(number) }))}
          value={String(season)}
          onChange={(value) => setChosenSeason(Number(value))}
          style={styles.seasons}
        />
      )}
      <LegendList
        key={season}
        data={rows}
        keyExtractor={({ video }) => video.id}
        estimatedItemSize={ROW_HEIGHT}
        // Starts one row earlier, to show that there are earlier episodes.
        initialScrollIndex={Math.max(0, rows.findIndex((row) => row.current) - 1)}
        showsVerticalScrollIndicator={false}
        style={styles.list}
        renderItem={({ item }) => (
          <EpisodeRow
            row={item}
            blurred={blurUnwatched && item.spoiler}
            frostUri={frostUri}
            onPress={() => (item.current ? onClose() : onSelectEpisode(item.video))}
          />
        )}
      />
    </PlayerSidePanel>
  );
}

interface EpisodeRowProps {
  row: PickerRow;
  blurred: boolean;
  frostUri: string | undefined;
  onPress: () => void;
}

function EpisodeRow({
  row: { video, progress, watched, current, unaired },
  blurred,
  frostUri,
  onPress,
}: EpisodeRowProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const { scale } = useWindowDimensions();
  const numbers = { season: String(video.season ?? ''), episode: String(video.episode ?? ''), when: String(current) };
  return (
    <Pressable
      role="button"
      disabled={unaired}
      onPress={onPress}
      style={[styles.row, current && styles.currentRow, unaired && styles.unaired]}
    >
      <View style={styles.still}>
        <NimboImage
          {...getStillSources(video.thumbnail, frostUri, STILL.width, scale)}
          loadTimeoutMs={STILL_LOAD_TIMEOUT_MS}
          blurRadius={blurred ? 14 : 0}
          placeholder={false}
          style={[STILL, blurred && styles.dimmed]}
        />
        {watched && (
          <View role="img" aria-label={t('Watched')} style={styles.watched}>
            <Check size={12} color={colors.textDark} strokeWidth={3.2} />
          </View>
        )}
      </View>
      <View style={styles.texts}>
        <Text numberOfLines={1} style={[styles.numbers, current && styles.currentNumbers]}>
          {t('S{season} · E{episode}{when, select, true { · Now Playing} other {}}', numbers)}
        </Text>
        <Text numberOfLines={1} style={styles.title}>
          {video.title}
        </Text>
        {unaired && <Text style={styles.numbers}>{episodeDateLabel(video.released, Date.now())}</Text>}
        {isStartedPercent(progress) && progress < WATCHED_PROGRESS_PERCENT && (
          <View style={styles.track}>
            <View style={[styles.progress, { width: `${progress}%` }]} />
          </View>
        )}
      </View>
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  seasons: { marginBottom: 10 },
  list: { flex: 1 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    marginBottom: 6,
    padding: 8,
    borderRadius: radius.lg,
    borderWidth: 1,
    borderColor: 'transparent',
    backgroundColor: 'rgba(255, 255, 255, 0.04)',
    outlineOffset: -2,
  },
  currentRow: { borderColor: colors.primary, backgroundColor: colors.primaryMuted },
  unaired: { opacity: 0.5 },
  still: { ...STILL, borderRadius: radius.md, backgroundColor: colors.darkBackground, overflow: 'hidden' },
  dimmed: { opacity: 0.2 },
  watched: { ...CORNER_BADGE, end: BADGE.inset, bottom: BADGE.inset, backgroundColor: colors.primary },
  texts: { flex: 1, gap: 2 },
  numbers: { color: colors.textSecondary, fontSize: 12, fontWeight: '700' },
  currentNumbers: { color: colors.primary },
  title: { color: colors.text, fontSize: 14, fontWeight: '700' },
  track: { height: 3, marginTop: 4, borderRadius: radius.full, backgroundColor: 'rgba(255, 255, 255, 0.14)' },
  progress: { height: 3, borderRadius: radius.full, backgroundColor: colors.primary },
}));
