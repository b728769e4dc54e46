import { Pressable, Text, View } from 'react-native';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { formatLocale } from '#/i18n/localeState';
import { t } from '#/i18n/messages';
import { titleInitials } from '#/library/titles/titleText';
import { Check } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { AgendaRow } from './calendarAgenda';

export const CALENDAR_COLUMN = { width: '100%', maxWidth: 900, alignSelf: 'center' } as const;

/** A series' new episodes of a day. A press opens the series at their season. */
export function CalendarEpisodeRow({ item }: { item: AgendaRow }) {
  const styles = useThemedStyles(themedStyles);
  const { textDark } = useThemeColors();
  const navigation = useRootNavigation();
  const { seriesId: id, name, season, label, timeMs, watched } = item;
  const poster = getPosterSources({ id, poster: item.poster });
  const line = [item.episodeText, item.title].filter(Boolean).join(' · ');
  const time =
    timeMs === null
      ? null
      : new Date(timeMs).toLocaleTimeString(formatLocale(), { hour: 'numeric', minute: '2-digit' });
  return (
    <Pressable
      role="button"
      accessibilityHint={watched ? t('Watched') : undefined}
      onPress={() => navigation.navigate('Metadata', { id, type: 'series', season })}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      {poster.uri && (
        <NimboImage {...poster} recyclingKey={id} fallbackLabel={titleInitials(name)} style={styles.poster} />
      )}
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.name}>
          {name}
        </Text>
        <Text numberOfLines={1} style={styles.line}>
          {line}
        </Text>
        {(label || time) && (
          <View style={styles.facts}>
            {label && <Text style={styles.label}>{label}</Text>}
            {time && <Text style={styles.time}>{time}</Text>}
          </View>
        )}
      </View>
      {watched && (
        <View style={styles.watched}>
          <Check size={13} color={textDark} strokeWidth={3.4} />
        </View>
      )}
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    marginHorizontal: 16,
    marginBottom: 8,
    padding: 8,
    paddingEnd: 14,
    borderRadius: radius.lg,
    backgroundColor: colors.cardBackground,
  },
  pressed: { opacity: 0.7 },
  poster: { width: 48, height: 72, borderRadius: radius.md, overflow: 'hidden' },
  texts: { flex: 1, gap: 2 },
  name: { color: colors.text, fontSize: 15, fontWeight: '700' },
  line: { color: colors.textSecondary, fontSize: 13 },
  facts: { flexDirection: 'row', alignItems: 'center', gap: 8, marginTop: 3 },
  label: {
    paddingHorizontal: 8,
    paddingVertical: 2,
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
    color: colors.primary,
    fontSize: 11,
    fontWeight: '700',
  },
  time: { color: colors.textSecondary, fontSize: 12 },
  watched: {
    width: 22,
    height: 22,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
}));
