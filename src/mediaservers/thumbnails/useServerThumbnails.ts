import { useEffect, useState } from 'react';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { clientForEntry } from '../registry/mediaServerRegistry';
import { loadSeekThumbnails, type ThumbAt } from './seekThumbnails';

/**
 * The seek bar's thumbnails for a server's file, or undefined if there are none. Returns a new function when more
 * images have loaded, so that the seek bar renders again.
 */
export function useServerThumbnails(ref: ServerPlayRef | undefined): ThumbAt | undefined {
  const [shown, setShown] = useState<{ thumbAt: ThumbAt }>();
  const entryId = ref?.entryId;
  const itemId = ref?.itemId;
  const mediaSourceId = ref?.mediaSourceId;

  useEffect(() => {
    if (!entryId || !itemId || !mediaSourceId) return;
    let isCurrent = true;
    let loaded: ThumbAt | null = null;
    const show = () => {
      const thumbAt = loaded;
      if (isCurrent && thumbAt) setShown({ thumbAt: (positionMs) => thumbAt(positionMs) });
    };
    clientForEntry(entryId)
      .then((client) => client && loadSeekThumbnails(client, { itemId, mediaSourceId }, show))
      .then((thumbAt) => {
        loaded = thumbAt;
        show();
      })
      // Errors are ignored, since the seek bar works without thumbnails.
      .catch(() => {});
    return () => {
      isCurrent = false;
      setShown(undefined);
    };
  }, [entryId, itemId, mediaSourceId]);

  return shown?.thumbAt;
}
