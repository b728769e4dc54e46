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
import { detailsOf } from './continueLaunch';

interface ContinueMenuProps {
  /** Null while it is closed. */
  entry: ContinueWatchingItem | null;
  onClose: () => void;
}

/** What can be done with a title that is in progress, wherever its card stands. */
export function ContinueMenu({ entry, onClose }: ContinueMenuProps) {
  const navigation = useRootNavigation();
  const library = useLibraryStore();
  const trackers = useTrackers();
  const { showDialog } = useDialog();
  // It is still seen while it leaves.
  const [shown, setShown] = useState(entry);
  if (entry && entry !== shown) setShown(entry);

  const remove = ({ imdbId, type, season, episode }: ContinueWatchingItem) => {
    library.getState().removeFromContinueWatching(imdbId);
    if (!type) return;
    for (const { id } of TRACKER_LIST) {
      const { status, removePlaybackByContent } = trackers[id];
      // A tracker that can't be reached keeps its entry; here it is gone either way.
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
        { label: t('Open details'), icon: Info, onPress: () => navigation.navigate('Metadata', detailsOf(shown)) },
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
