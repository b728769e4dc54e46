import type { ReactNode } from 'react';
import { Text, View } from 'react-native';
import { isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { BADGE, BadgePlate } from '#/cards/badges/BadgePlate';
import { RatingCluster } from '#/cards/badges/RatingCluster';
import { t } from '#/i18n/messages';
import { NimboIn } from '#/ui/motion/NimboIn';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { DetailsExtra } from '../../about/detailsExtra';
import { statusLine } from '../../about/factFormats';
import { useDetailsLayout } from '../../detailsLayout';
import { ExpandableText } from '../../ExpandableText';
import { trackingUnavailableReason } from '../../trackingId';
import { creditsOf, infoPills } from '../titleInfo';
import type { ShownTitle } from '../titleLaunch';
import type { TitleState } from '../titleStore';
import { pageStyles } from './pageStyles';
import { TitleActions } from './TitleActions';

interface TitleSummaryProps {
  title: ShownTitle;
  state: TitleState;
  topExtra: DetailsExtra | null;
  todayYmd: string;
}

export function TitleSummary({ title, state, topExtra, todayYmd }: TitleSummaryProps) {
  const { type, meta, trackingId, episodes } = title;
  const styles = useThemedStyles(themedStyles);
  const { edge } = useDetailsLayout();
  const seasonCount = [...episodes.seasons.keys()].filter((season) => season > 0).length;
  const credits = creditsOf(type, meta, topExtra);
  const statusText = type === 'series' ? statusLine(topExtra, todayYmd) : null;
  const isUntracked = isMovieOrSeriesType(type) && !trackingId && !state.lookupPending;
  const emphasised = (words: ReactNode) => <Text style={styles.names}>{words}</Text>;

  return (
    <View style={[pageStyles.top, { paddingHorizontal: edge }]}>
      <NimboIn index={0} style={pageStyles.pills}>
        <RatingCluster
          imdb={meta.imdbRating}
          tmdb={state.enrich?.tmdb?.value}
          tmdbPending={state.enrichPending}
          plateStyle={styles.pill}
        />
        {infoPills(type, meta, topExtra, seasonCount).map((fact) => (
          <BadgePlate key={fact} style={styles.pill}>
            <Text numberOfLines={1} style={styles.fact}>
              {fact}
            </Text>
          </BadgePlate>
        ))}
      </NimboIn>
      <NimboIn index={1}>
        <TitleActions title={title} />
      </NimboIn>
      {isUntracked && <Text style={styles.small}>{trackingUnavailableReason()}</Text>}
      {!!meta.description && (
        <NimboIn index={2}>
          <ExpandableText text={meta.description} style={styles.description} />
        </NimboIn>
      )}
      {(credits.length > 0 || statusText) && (
        <NimboIn index={2} style={styles.credits}>
          {credits.length > 0 && (
            <View style={styles.creditsLine}>
              {credits.map(({ label, names }) => (
                <Text key={label} style={styles.small}>
                  {label} {emphasised(names)}
                </Text>
              ))}
            </View>
          )}
          {statusText && (
            <Text style={styles.small}>
              {t.rich('Status <text>{statusText}</text>', { statusText, text: emphasised })}
            </Text>
          )}
        </NimboIn>
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  // The default dark background is made for images, and would be invisible on the page.
  pill: { height: 24, maxWidth: '100%', backgroundColor: colors.buttonSlate },
  fact: { color: colors.text, fontSize: BADGE.fontSize, fontWeight: BADGE.fontWeight },
  description: { color: colors.iconStrong, fontSize: 15, lineHeight: 22 },
  credits: { gap: 4, marginTop: -6 },
  creditsLine: { flexDirection: 'row', flexWrap: 'wrap', columnGap: 16, rowGap: 4 },
  small: { maxWidth: '100%', color: colors.textSecondary, fontSize: 13, lineHeight: 19 },
  names: { color: colors.text, fontWeight: '600' },
}));
