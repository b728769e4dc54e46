import { useState } from 'react';
import { t } from '#/i18n/messages';
import type { LibraryItem } from '#/library/items/libraryItem';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';
import { isLibraryEntry } from '#/library/titles/libraryRows';
import { useFinishedTitles } from '#/library/titles/useFinishedTitles';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { KinzoActionSheet, type SheetAction } from '#/ui/dialogs/KinzoActionSheet';
import { BookmarkMinus, BookmarkPlus, Eye, EyeOff, Star, Trash2 } from '#/ui/icons/icons';

/** What can be done with a title of the profile's own library. `item` is null while it is closed. */
export function LibraryItemMenu({ item, onClose }: { item: LibraryItem | null; onClose: () => void }) {
  const library = useLibraryStore();
  const finished = useFinishedTitles();
  const { showDialog } = useDialog();
  const current = useLibrary((state) => item && (state.library.find(({ imdbId }) => imdbId === item.imdbId) ?? item));
  // It is still seen while it leaves.
  const [shown, setShown] = useState(current);
  if (current && current !== shown) setShown(current);

  const confirmRemoval = ({ imdbId, title }: LibraryItem) => {
    const question = {
      title: t('~44ybre'),
      message: `This removes “${title}” from your library. If it is a favourite or marked watched, it stays in those rows.`,
      icon: Trash2,
    };
    showDialog(confirmation(question, t('~wl4yyy'), () => library.getState().removeFromLibrary(imdbId)));
  };

  const actionsFor = (record: LibraryItem): SheetAction[] => {
    const { imdbId } = record;
    const type = record.type === 'series' ? 'series' : 'movie';
    const isWatched = !!record.watched || (type === 'movie' && finished.has(imdbId));
    return [
      {
        label: record.isFavorite ? t('~f24a4z') : t('~1opscs9'),
        icon: Star,
        onPress: () => library.getState().toggleFavorite(imdbId, record),
      },
      {
        label: isWatched ? t('~x911im') : t('~1rvizy3'),
        icon: isWatched ? EyeOff : Eye,
        onPress: () => library.getState().setWatched(imdbId, !isWatched, type, record),
      },
      isLibraryEntry(record)
        ? { label: t('~1x190sh'), icon: BookmarkMinus, destructive: true, onPress: () => confirmRemoval(record) }
        : {
            label: t('~1mo0z56'),
            icon: BookmarkPlus,
            onPress: () => library.getState().addToLibrary({ ...record, watchlist: true }),
          },
    ];
  };

  return (
    <KinzoActionSheet
      visible={item !== null}
      title={shown?.title || t('~ngwso1')}
      actions={shown ? actionsFor(shown) : []}
      onClose={onClose}
    />
  );
}
