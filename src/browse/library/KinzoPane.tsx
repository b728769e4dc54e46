import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import { message, t } from '#/i18n/messages';
import type { LibraryItem } from '#/library/items/libraryItem';
import { useLibrary } from '#/library/LibraryProvider';
import { isLibraryEntry } from '#/library/titles/libraryRows';
import { shareFile } from '#/platform/input/share';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { KinzoActionSheet } from '#/ui/dialogs/KinzoActionSheet';
import { Download, Film } from '#/ui/icons/icons';
import type { useSnowScroll } from '#/ui/winter/WinterSnow';
import { backendQueries } from '../backendQueries';
import { LibraryBoundary } from '../LibraryBoundary';
import { KinzoItemCard } from './LibraryCards';
import { LibraryItemMenu } from './LibraryItemMenu';
import { InProgressRow, LibraryRowsSkeleton, PaneHeading, PaneRow, PaneScroll } from './paneParts';
import type { KinzoLibrary } from './useKinzoLibraryRows';

const EXPORTS = [
  { format: 'csv', label: message('CSV (Simkl / IMDb)'), name: 'kinzo-library.csv', mime: 'text/csv' },
  { format: 'json', label: message('JSON (full backup)'), name: 'kinzo-library.json', mime: 'application/json' },
  { format: 'mal', label: message('MAL XML (MyAnimeList)'), name: 'kinzo-mal.xml', mime: 'application/xml' },
] as const;

function SavedHeading() {
  const [isChoosing, setChoosing] = useState(false);
  const [isRunning, setRunning] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const run = ({ format, name, mime }: (typeof EXPORTS)[number]) => {
    setRunning(true);
    setFailure(null);
    backendQueries
      .exportHistory(format)
      .then((content) => shareFile({ name, mime, content }, t('Export Kinzo library')))
      .catch((error) => setFailure(apiErrorMessage(error, t('Export failed'))))
      .finally(() => setRunning(false));
  };
  return (
    <PaneHeading title={t('Saved|titles')} error={failure}>
      <NimboButton
        kind="secondary"
        icon={Download}
        label={isRunning ? t('Exporting…') : t('Export')}
        accessibilityLabel={t('Export library')}
        disabled={isRunning}
        onPress={() => setChoosing(true)}
        style={styles.button}
      />
      <KinzoActionSheet
        visible={isChoosing}
        title={t('Export library')}
        actions={EXPORTS.map((file) => ({ label: t(file.label), icon: Download, onPress: () => run(file) }))}
        onClose={() => setChoosing(false)}
      />
    </PaneHeading>
  );
}

export function KinzoPane({ library, snow }: { library: KinzoLibrary; snow: ReturnType<typeof useSnowScroll> }) {
  const { rows, continueWatching, episodeSignals, isComplete } = library;
  const [menuOf, setMenuOf] = useState<LibraryItem | null>(null);
  const isSavedInProgress = useLibrary((state) =>
    state.library.some((item) => isLibraryEntry(item) && continueWatching.some(({ imdbId }) => imdbId === item.imdbId)),
  );
  return (
    <PaneScroll snow={snow}>
      <SavedHeading />
      <InProgressRow entries={continueWatching} library={library} />
      {rows.map((row) => (
        <PaneRow
          key={row.id}
          row={row}
          source="kinzo"
          keyOf={({ imdbId }) => imdbId}
          renderCard={(item, size) => (
            <KinzoItemCard item={item} {...size} signals={episodeSignals} onMenu={setMenuOf} />
          )}
        />
      ))}
      {!isComplete && rows.length + continueWatching.length === 0 && <LibraryRowsSkeleton label={t('Loading')} />}
      {isComplete && rows.length === 0 && !isSavedInProgress && (
        <View style={styles.notice}>
          <LibraryBoundary>
            <ScreenNotice
              plain
              icon={Film}
              title={continueWatching.length > 0 ? t('No saved titles yet') : t('No items here')}
              text={t('Add movies and shows from the search or metadata screens')}
            />
          </LibraryBoundary>
        </View>
      )}
      <LibraryItemMenu item={menuOf} onClose={() => setMenuOf(null)} />
    </PaneScroll>
  );
}

const styles = StyleSheet.create({ button: { minHeight: 40 }, notice: { flex: 1, minHeight: 260 } });
