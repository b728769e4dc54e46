import { Pressable, Text, View } from 'react-native';
import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { t } from '#/i18n/messages';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { Trash2 } from '#/ui/icons/icons';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { type DownloadGroup, type SeasonBlock, seasonHeading } from '../downloadPresentation';
import { DownloadRow } from './DownloadRow';
import { useDownloadActions } from './useDownloadActions';

/** A title with its poster and its downloads, by season. */
export function DownloadCard({ group }: { group: DownloadGroup }) {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary } = useThemeColors();
  const { isTablet } = useResponsiveLayout();
  const { deleteTitle } = useDownloadActions();
  const { imdbId, title, type, poster, posterPath, items, seasons } = group;
  const online = getPosterSources({ poster, imdbId });
  const picture = posterPath ? { uri: posterPath, fallbackUri: online.uri } : online;
  // On a phone, episodes are listed below the poster, since their names need the full width of the card.
  const isBesidePoster = isTablet || type !== 'series';
  const blocks = seasons.map((block) => <Season key={block.items[0]?.key} group={group} block={block} />);

  return (
    <View style={styles.card}>
      <View style={styles.top}>
        <NimboImage
          {...picture}
          fallbackLabel={title}
          contentFit="cover"
          style={[styles.poster, isTablet && styles.tabletPoster]}
        />
        <View style={styles.beside}>
          <View style={styles.titleLine}>
            <Text role="heading" aria-level={2} numberOfLines={2} style={styles.title}>
              {title}
            </Text>
            {type === 'series' && items.length > 1 && (
              <Pressable
                role="button"
                aria-label={accessibleLabel(t('Delete all'), t('Delete all downloads of {title}', { title }))}
                hitSlop={8}
                onPress={() => deleteTitle(group)}
                style={({ pressed }) => [styles.chip, pressed && styles.pressed]}
              >
                <Trash2 size={13} color={textSecondary} />
                <Text style={styles.action}>{t('Delete all')}</Text>
              </Pressable>
            )}
          </View>
          {isBesidePoster && blocks}
        </View>
      </View>
      {!isBesidePoster && blocks}
    </View>
  );
}

function Season({ group: { title, seasons }, block: { season, items } }: { group: DownloadGroup; block: SeasonBlock }) {
  const styles = useThemedStyles(themedStyles);
  const { deleteSeason } = useDownloadActions();
  const heading = seasonHeading(season);
  return (
    <View>
      {heading && (
        <View style={styles.season}>
          <Text role="heading" aria-level={3} style={styles.seasonName}>
            {heading}
          </Text>
          {seasons.length > 1 && items.length > 1 && (
            <Pressable
              role="button"
              aria-label={accessibleLabel(t('Delete season'), t('Delete {heading} of {title}', { heading, title }))}
              hitSlop={8}
              onPress={() => deleteSeason(title, heading, items)}
              style={({ pressed }) => pressed && styles.pressed}
            >
              <Text style={styles.action}>{t('Delete season')}</Text>
            </Pressable>
          )}
        </View>
      )}
      {items.map(({ key }) => (
        <DownloadRow key={key} downloadKey={key} />
      ))}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  card: {
    marginBottom: spacing.md,
    padding: spacing.md,
    borderRadius: radius.xl,
    backgroundColor: colors.cardBackground,
  },
  top: { flexDirection: 'row', gap: spacing.md },
  poster: { width: 60, height: 90, overflow: 'hidden', borderRadius: radius.md },
  tabletPoster: { width: 84, height: 126, marginEnd: spacing.xs },
  beside: { flex: 1, justifyContent: 'center' },
  titleLine: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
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
