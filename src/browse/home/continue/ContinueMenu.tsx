import { useState } from 'react';
import { t } from '#/i18n/messages';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import { useLibraryStore } from '#/library/LibraryProvider';
import { useTrackers } from '#/library/trackers/TrackerProviders';
import { TRACKER_LIST } from '#/library/trackers/trackerRegistry';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { KinzoActionSheet } from '#/ui/dialogs/KinzoActionSheet';
import { Info, Trash2 } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { detailsParamsOf } from './continueLaunch';

interface ContinueMenuProps {
  /** Null while the menu is closed. */
  entry: ContinueWatchingItem | null;
  onClose: () => void;
}

/** The action menu of a title in progress. */
export function ContinueMenu({ entry, onClose }: ContinueMenuProps) {
  const navigation = useRootNavigation();
  const library = useLibraryStore();
  const trackers = useTrackers();
  const { showDialog } = useDialog();
  // Keeps the last entry while the menu animates out.
  const [shown, setShown] = useState(entry);
  if (entry && entry !== shown) setShown(entry);

  const remove = ({ imdbId, type, season, episode }: ContinueWatchingItem) => {
    library.getState().removeFromContinueWatching(imdbId);
    if (!type) return;
    for (const { id } of TRACKER_LIST) {
      const { status, removePlaybackByContent } = trackers[id];
      // If the tracker can't be reached, the title stays in its list. Kinzo's own entry is removed anyway.
      if (status?.connected) removePlaybackByContent({ imdbId, season, episode, type }).catch(() => {});
    }
  };
  const confirmRemoval = (removed: ContinueWatchingItem) => {
    const question = {
      title: t('Remove from Continue Watching?'),
      message: t('Your watched episodes are kept.'),
      icon: Trash2,
    };
    showDialog(confirmation(question, t('Remove'), () => remove(removed)));
  };

  const actions = shown
    ? [
        {
          label: t('Open details'),
          icon: Info,
          onPress: () => navigation.navigate('Metadata', detailsParamsOf(shown)),
        },
        {
          label: t('Remove from Continue Watching'),
          icon: Trash2,
          destructive: true,
          onPress: () => confirmRemoval(shown),
        },
      ]
    : [];
  return (
    <KinzoActionSheet
      visible={entry !== null}
      title={shown?.title || t('Continue Watching')}
      actions={actions}
      onClose={onClose}
    />
  );
}
