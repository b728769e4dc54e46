import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '#/i18n/messages';
import type { LibraryItem } from '#/library/items/libraryItem';
import { shareFile } from '#/platform/input/share';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { KinzoActionSheet } from '#/ui/dialogs/KinzoActionSheet';
import { Download, Film } from '#/ui/icons/icons';
import type { useSnowScroll } from '#/ui/winter/WinterSnow';
import { backendReads } from '../backendReads';
import { KinzoItemCard } from './LibraryCards';
import { LibraryItemMenu } from './LibraryItemMenu';
import { InProgressRow, LibraryRowsSkeleton, PaneHeading, PaneRow, PaneScroll } from './paneParts';
import type { KinzoLibrary } from './useKinzoLibraryRows';

const EXPORTS = [
  { format: 'csv', label: '~1xfqyol', name: 'kinzo-library.csv', mime: 'text/csv' },
  { format: 'json', label: '~1veilgs', name: 'kinzo-library.json', mime: 'application/json' },
  { format: 'mal', label: '~13f63yc', name: 'kinzo-mal.xml', mime: 'application/xml' },
] as const;

function SavedHeading() {
  const [isChoosing, setChoosing] = useState(false);
  const [isRunning, setRunning] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const run = ({ format, name, mime }: (typeof EXPORTS)[number]) => {
    setRunning(true);
    setFailure(null);
    backendReads
      .exportHistory(format)
      .then((content) => shareFile({ name, mime, content }, 'Export Kinzo library'))
      .catch((error: Error) => setFailure(error?.message || t('~1rtk3bd')))
      .finally(() => setRunning(false));
  };
  return (
    <PaneHeading title={t('~1w1pir4')} error={failure}>
      <NimboButton
        kind="secondary"
        icon={Download}
        label={isRunning ? t('~hr3ipw') : t('~1jm0i38')}
        accessibilityLabel={t('~1bq9elb')}
        disabled={isRunning}
        onPress={() => setChoosing(true)}
        style={styles.button}
      />
      <KinzoActionSheet
        visible={isChoosing}
        title={t('~1bq9elb')}
        actions={EXPORTS.map((file) => ({ label: t(file.label), icon: Download, onPress: () => run(file) }))}
        onClose={() => setChoosing(false)}
      />
    </PaneHeading>
  );
}

/** The profile's own library. */
export function KinzoPane({ library, snow }: { library: KinzoLibrary; snow: ReturnType<typeof useSnowScroll> }) {
  const { rows, continueWatching, episodeSignals, isComplete } = library;
  const [menuOf, setMenuOf] = useState<LibraryItem | null>(null);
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
      {!isComplete && rows.length + continueWatching.length === 0 && <LibraryRowsSkeleton label={t('~1xlvc4w')} />}
      {isComplete && rows.length === 0 && (
        <View style={styles.notice}>
          <ScreenNotice
            plain
            icon={Film}
            title={continueWatching.length > 0 ? t('~1hgfbr0') : t('~sx3c81')}
            text={t('~a4ve74')}
          />
        </View>
      )}
      <LibraryItemMenu item={menuOf} onClose={() => setMenuOf(null)} />
    </PaneScroll>
  );
}

const styles = StyleSheet.create({ button: { minHeight: 40 }, notice: { flex: 1, minHeight: 260 } });
