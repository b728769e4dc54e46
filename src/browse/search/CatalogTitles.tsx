import { StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { Film, WifiOff } from '#/ui/icons/icons';
import { colors } from '#/ui/theme/colors';
import { GridSpinner, TitleGrid, type TitleGridProps } from './TitleGrid';
import type { CatalogBrowse } from './useCatalogBrowse';

/** Explains why a catalogue shows no titles. */
export function EmptyCatalog({ browse: { hasFailed, hasStoppedEarly, loadMore } }: { browse: CatalogBrowse }) {
  if (hasFailed)
    return (
      <ScreenNotice
        plain
        icon={WifiOff}
        title={t('This category could not be loaded')}
        text={t('Its addon did not answer.')}
      >
        <NimboButton label={t('Try again')} onPress={loadMore} />
      </ScreenNotice>
    );
  if (hasStoppedEarly)
    return (
      <ScreenNotice
        plain
        icon={Film}
        title={t('Nothing found yet')}
        text={t('None of the first titles match. There may be more.')}
      >
        <NimboButton label={t('Load more')} onPress={loadMore} />
      </ScreenNotice>
    );
  return (
    <ScreenNotice plain icon={Film} title={t('Nothing here')} text={t('This category didn’t return any titles.')} />
  );
}

/** Below a list that stopped early: the reason, and a button to continue. */
function EarlyEnd({ text, label, onPress }: { text: string; label: string; onPress: () => void }) {
  return (
    <View style={styles.end}>
      <Text style={styles.reason}>{text}</Text>
      <NimboButton kind="text" label={label} onPress={onPress} />
    </View>
  );
}

interface CatalogGridProps extends Pick<TitleGridProps, 'top' | 'scrollProps' | 'withRatings'> {
  browse: CatalogBrowse;
}

/** The chosen catalogue's titles. Loads more towards the end. */
export function CatalogGrid({ browse, ...grid }: CatalogGridProps) {
  const { items, shape, localGenre, loading, hasMore, hasFailed, hasStoppedEarly, loadMore } = browse;
  const end = hasFailed ? (
    <EarlyEnd text={t('The addon did not answer.')} label={t('Try again')} onPress={loadMore} />
  ) : (
    hasStoppedEarly && <EarlyEnd text={t('There may be more.')} label={t('Load more')} onPress={loadMore} />
  );
  return (
    <TitleGrid
      {...grid}
      items={items}
      shape={shape}
      contentKey={localGenre}
      onEndReached={hasStoppedEarly ? undefined : loadMore}
      canLoadMore={!loading && hasMore && !hasFailed && !hasStoppedEarly}
      footer={loading === 'more' ? <GridSpinner /> : end || null}
    />
  );
}

const styles = StyleSheet.create({
  end: { alignItems: 'center', paddingTop: 12 },
  reason: { color: colors.textSecondary, fontSize: 14, textAlign: 'center' },
});
