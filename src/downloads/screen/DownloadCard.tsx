import { Pressable, Text, View } from 'react-native';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { t } from '#/i18n/messages';
import { Trash2 } from '#/ui/icons/icons';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { type DownloadGroup, seasonHeading } from '../downloadPresentation';
import { DownloadRow } from './DownloadRow';
import { useDownloadActions } from './useDownloadActions';

/** A title with its poster, and what is saved of it, season by season. */
export function DownloadCard({ group }: { group: DownloadGroup }) {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary } = useThemeColors();
  const { deleteSeason, deleteTitle } = useDownloadActions();
  const { imdbId, title, type, poster, posterPath, items, seasons } = group;
  const online = getPosterSources({ poster, imdbId });
  const picture = posterPath ? { uri: posterPath, fallbackUri: online.uri } : online;

  return (
    <View style={styles.card}>
      <View style={styles.top}>
        <NimboImage {...picture} fallbackLabel={title} contentFit="cover" style={styles.poster} />
        <Text role="heading" aria-level={2} numberOfLines={2} style={styles.title}>
          {title}
        </Text>
        {type === 'series' && items.length > 1 && (
          <Pressable
            role="button"
            aria-label={t('~hyb2vd', { title })}
            hitSlop={8}
            onPress={() => deleteTitle(group)}
            style={({ pressed }) => [styles.chip, pressed && styles.pressed]}
          >
            <Trash2 size={13} color={textSecondary} />
            <Text style={styles.action}>{t('~4rmv8g')}</Text>
          </Pressable>
        )}
      </View>
      {seasons.map((block) => {
        const heading = seasonHeading(block.season);
        return (
          <View key={block.items[0]?.key}>
            {heading && (
              <View style={styles.season}>
                <Text role="heading" aria-level={3} style={styles.seasonName}>
                  {heading}
                </Text>
                {seasons.length > 1 && block.items.length > 1 && (
                  <Pressable
                    role="button"
                    aria-label={t('~l171yd', { heading, title })}
                    hitSlop={8}
                    onPress={() => deleteSeason(title, heading, block.items)}
                    style={({ pressed }) => pressed && styles.pressed}
                  >
                    <Text style={styles.action}>{t('~1mcls38')}</Text>
                  </Pressable>
                )}
              </View>
            )}
            {block.items.map(({ key }) => (
              <DownloadRow key={key} downloadKey={key} />
            ))}
          </View>
        );
      })}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  card: {
    gap: spacing.xs,
    marginBottom: spacing.md,
    padding: 14,
    paddingBottom: spacing.sm,
    borderRadius: radius.xl,
    backgroundColor: colors.cardBackground,
  },
  top: { flexDirection: 'row', alignItems: 'center', gap: 14 },
  poster: { width: 60, height: 90, overflow: 'hidden', borderRadius: radius.md },
  title: { flex: 1, color: colors.text, fontSize: 17, fontWeight: '800' },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    height: 32,
    paddingHorizontal: spacing.md,
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  action: { color: colors.textSecondary, fontSize: 12.5, fontWeight: '700' },
  pressed: { opacity: 0.6 },
  season: {
    flexDirection: 'row',
    alignItems: 'center',
    paddingTop: spacing.md,
    paddingBottom: 2,
    paddingEnd: spacing.sm,
  },
  seasonName: {
    flex: 1,
    color: colors.textSecondary,
    fontSize: 12,
    fontWeight: '800',
    letterSpacing: 0.6,
    textTransform: 'uppercase',
  },
}));
