import { Text, View } from 'react-native';
import { formatLocale } from '#/i18n/localeState';
import { type Message, message, t } from '#/i18n/messages';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { TrackerSummary } from '../trackerRegistry';

function TrackerStatChip({ label, value }: { label: string; value: number }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View role="listitem" aria-label={`${label}: ${value}`} style={styles.chip}>
      <Text numberOfLines={1} style={styles.value}>
        {value.toLocaleString(formatLocale())}
      </Text>
      <Text style={styles.label}>{label}</Text>
    </View>
  );
}

const STATS: readonly [keyof TrackerSummary, Message][] = [
  ['savedMovies', message('Saved movies')],
  ['savedShows', message('Saved shows')],
  ['watchedMovies', message('Watched movies')],
  ['watchedShows', message('Watched shows')],
  ['watchedEpisodes', message('Episodes')],
  ['watchedHours', message('Hours')],
];

export function TrackerStats({ summary }: { summary: TrackerSummary }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View role="list" style={styles.stats}>
      {STATS.map(([name, label]) => (
        <TrackerStatChip key={name} label={t(label)} value={summary[name] ?? 0} />
      ))}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  stats: { flexDirection: 'row', flexWrap: 'wrap', gap: 8, marginTop: 16, marginHorizontal: 20 },
  chip: {
    flexGrow: 1,
    flexBasis: '30%',
    minWidth: 90,
    gap: 2,
    paddingVertical: 12,
    paddingHorizontal: 14,
    borderRadius: radius.lg,
    backgroundColor: 'rgba(255, 255, 255, 0.04)',
  },
  value: { color: colors.text, fontSize: 20, fontWeight: '800', fontVariant: ['tabular-nums'] },
  label: { color: colors.textSecondary, fontSize: 12 },
}));
