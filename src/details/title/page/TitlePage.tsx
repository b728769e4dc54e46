import { useDeferredValue, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import type { AddonMeta } from '#/addons/addonTypes';
import { isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { useAllowedItems } from '#/browse/useAllowedTitles';
import MediaRow from '#/cards/rows/MediaRow';
import { localDayKey } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { OWN_LAYER } from '#/platform/views/viewStyles';
import { NimboIn } from '#/ui/motion/NimboIn';
import { type MetadataRouteParams, useRootNavigation } from '#/ui/navigation/routes';
import { AboutBlock } from '../../about/AboutBlock';
import type { DetailsExtra } from '../../about/detailsExtra';
import { ratedEpisodeTarget } from '../../about/episodeRatings';
import { useDetailsLayout } from '../../detailsLayout';
import { EpisodesSection, type PickedEpisode } from '../../episodes/EpisodesSection';
import { CastSection } from '../../person/CastSection';
import { TrailerSection } from '../../trailers/TrailerSection';
import type { TitleState } from '../titleStore';
import type { HeroImages } from '../useHeroImages';
import { useShownTitle } from '../useShownTitle';
import { HeaderBackground, TitleHero } from './TitleHero';
import { TitleSummary } from './TitleSummary';

interface TitlePageProps {
  route: MetadataRouteParams;
  meta: AddonMeta;
  topExtra: DetailsExtra | null;
  state: TitleState;
  images: HeroImages;
  transitionDone: boolean;
}

export function TitlePage({ route, meta, topExtra, state, images, transitionDone }: TitlePageProps) {
  const { id, type } = route;
  const navigation = useRootNavigation();
  const { edge } = useDetailsLayout();
  const { title, setSeason } = useShownTitle(route, meta, state);
  const similar = useAllowedItems(state.similar.map((item) => ({ ...item, type: item.type ?? type })));
  const [scroller, setScroller] = useState<unknown>(null);
  const [picked, setPicked] = useState<PickedEpisode | null>(null);
  const [todayYmd] = useState(() => localDayKey(new Date()));
  // Renders the top first, even if the title loads after the transition.
  const showsSections = useDeferredValue(transitionDone, false);
  const inColumn = [styles.section, { paddingHorizontal: edge }];

  const showEpisode = (season: number, episode: number, airDate: string | null, name: string | null) => {
    const target = ratedEpisodeTarget(season, episode, airDate, meta.videos, name);
    setSeason(target.season);
    setPicked(target);
  };

  return (
    <View style={styles.fill}>
      <ScrollView
        ref={setScroller}
        showsVerticalScrollIndicator={false}
        style={styles.list}
        contentContainerStyle={styles.content}
      >
        <TitleHero name={meta.name} images={images} scroller={scroller} />
        <TitleSummary title={title} state={state} topExtra={topExtra} todayYmd={todayYmd} />
        {showsSections && (
          <>
            {type !== 'movie' && title.episodes.seasons.size > 0 && (
              <NimboIn index={4} style={inColumn}>
                <EpisodesSection
                  title={title}
                  heroUri={images.picture?.uri}
                  picked={picked}
                  scroller={scroller}
                  onPickSeason={setSeason}
                />
              </NimboIn>
            )}
            <CastSection cast={state.cast} names={meta.cast} style={styles.section} />
            {topExtra && <TrailerSection trailers={topExtra.trailers} scroller={scroller} style={styles.section} />}
            {similar.length > 0 && (
              <View style={styles.section}>
                <MediaRow
                  title={t('More Like This')}
                  items={similar}
                  edgePadding={edge}
                  onItemPress={(item) => navigation.push('Metadata', { id: item.id, type: item.type ?? type })}
                />
              </View>
            )}
            {isMovieOrSeriesType(type) && (
              <AboutBlock
                type={type}
                imdbId={id}
                extra={state.extra}
                todayYmd={todayYmd}
                runtimeText={meta.runtime ?? null}
                awards={meta.awards ?? null}
                meta={{ ...meta, year: meta.year || meta.releaseInfo }}
                episodeSeason={title.season}
                onPickEpisode={showEpisode}
                style={inColumn}
              />
            )}
          </>
        )}
      </ScrollView>
      <HeaderBackground scroller={scroller} />
    </View>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  list: OWN_LAYER,
  content: { paddingBottom: 100 },
  section: { marginTop: 28 },
});
