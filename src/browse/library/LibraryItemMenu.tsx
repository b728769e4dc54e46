import { useState } from 'react';
import { useProfilesStore } from '#/account/ProfileProvider';
import { t } from '#/i18n/messages';
import { seriesEpisodeCache } from '#/library/episodes/seriesEpisodeCache';
import type { LibraryItem } from '#/library/items/libraryItem';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';
import { isLibraryEntry } from '#/library/titles/libraryRows';
import { useFinishedTitles } from '#/library/titles/useFinishedTitles';
import { showSystemToast } from '#/platform/toast';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { KinzoActionSheet, type SheetAction } from '#/ui/dialogs/KinzoActionSheet';
import { BookmarkMinus, BookmarkPlus, Eye, EyeOff, Star, Trash2 } from '#/ui/icons/icons';
import { markSeriesFromLibrary } from './markFromLibrary';

/** The action menu of a title in the profile's own library; closed while `item` is null. */
export function LibraryItemMenu({ item, onClose }: { item: LibraryItem | null; onClose: () => void }) {
  const library = useLibraryStore();
  const profiles = useProfilesStore();
  const finished = useFinishedTitles();
  const { showDialog } = useDialog();
  const current = useLibrary((state) => item && (state.library.find(({ imdbId }) => imdbId === item.imdbId) ?? item));
  // Keeps the last item while the menu animates out.
  const [shown, setShown] = useState(current);
  if (current && current !== shown) setShown(current);

  const confirmRemoval = ({ imdbId, title }: LibraryItem) => {
    const question = {
      title: t('Remove from library?'),
      message: t(
        'This removes “{title}” from your library. If it is a favourite or marked watched, it stays in those rows.',
        { title },
      ),
      icon: Trash2,
    };
    showDialog(confirmation(question, t('Remove'), () => library.getState().removeFromLibrary(imdbId)));
  };

  const setWatched = (record: LibraryItem, type: 'movie' | 'series', watched: boolean) => {
    if (type === 'movie') return library.getState().setWatched(record.imdbId, watched, type, record);
    const services = {
      library: library.getState,
      profileId: () => profiles.getState().activeProfile?.id,
      knownEpisodes: (imdbId: string) => seriesEpisodeCache.peek(imdbId)?.videos ?? [],
      loadEpisodes: seriesEpisodeCache.reload,
    };
    markSeriesFromLibrary(services, record, watched).catch(() => showSystemToast(t('Could not update. Try again.')));
  };

  const actionsFor = (record: LibraryItem): SheetAction[] => {
    const { imdbId } = record;
    const type = record.type === 'series' ? 'series' : 'movie';
    const isWatched = !!record.watched || (type === 'movie' && finished.has(imdbId));
    return [
      {
        label: record.isFavorite ? t('Remove from Favorites') : t('Add to Favorites'),
        icon: Star,
        onPress: () => library.getState().toggleFavorite(imdbId, record),
      },
      {
        label: isWatched ? t('Mark as Unwatched') : t('Mark as Watched'),
        icon: isWatched ? EyeOff : Eye,
        onPress: () => setWatched(record, type, !isWatched),
      },
      isLibraryEntry(record)
        ? {
            label: t('Remove from Library'),
            icon: BookmarkMinus,
            destructive: true,
            onPress: () => confirmRemoval(record),
          }
        : {
            label: t('Add to Library'),
            icon: BookmarkPlus,
            onPress: () => library.getState().addToLibrary({ ...record, watchlist: true }),
          },
    ];
  };

  return (
    <KinzoActionSheet
      visible={item !== null}
      title={shown?.title || t('Library')}
      actions={shown ? actionsFor(shown) : []}
      onClose={onClose}
    />
  );
}
