import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { transition } from '#/platform/views/transitions';
import { motion } from '#/ui/theme/motion';
import { BADGE, BadgePlate, type BlurSource } from './BadgePlate';
import { ImdbLogo, TmdbLogo } from './ratingMarks';

interface RatingClusterProps {
  imdb?: string | number | null;
  /** 0 to 10. */
  tmdb?: number | null;
  /** Whether the TMDB rating is loading. Its space is reserved, so that the layout doesn't shift. */
  tmdbPending?: boolean;
  blurSource?: BlurSource;
  plateStyle?: StyleProp<ViewStyle>;
}

const isRating = (value: number | null | undefined): value is number => Number.isFinite(value) && Number(value) > 0;

export function RatingCluster({ imdb, tmdb, tmdbPending = false, blurSource, plateStyle }: RatingClusterProps) {
  const imdbRating = Number.parseFloat(String(imdb));
  const hasTmdb = isRating(tmdb);
  if (!isRating(imdbRating) && !hasTmdb && !tmdbPending) return null;
  return (
    <View style={styles.cluster}>
      {isRating(imdbRating) && (
        <BadgePlate blurSource={blurSource} style={plateStyle}>
          <ImdbLogo height={14} />
          <Text style={styles.text}>{imdbRating.toFixed(1)}</Text>
        </BadgePlate>
      )}
      {(hasTmdb || tmdbPending) && (
        <View aria-hidden={!hasTmdb} style={hasTmdb ? styles.known : styles.pending}>
          <BadgePlate blurSource={blurSource} style={plateStyle}>
            <TmdbLogo height={11} />
            <Text style={styles.text}>{hasTmdb ? Math.round(tmdb * 10) : 78}%</Text>
          </BadgePlate>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  cluster: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  // Only `known` has a transition, so the rating fades in but disappears at once.
  known: { opacity: 1, pointerEvents: 'none', ...transition(160, { opacity: motion.ease }) },
  pending: { opacity: 0, pointerEvents: 'none' },
  text: { color: '#fff', fontSize: BADGE.fontSize, fontWeight: BADGE.fontWeight },
});
