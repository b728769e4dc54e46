import { useEffect, useState } from 'react';
import { metahubPosterUrl } from '#/cards/artwork/imageAddresses';
import ContinueWatchingRow from '#/cards/continueWatching/ContinueWatchingRow';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { dedupeContinueWatching } from '#/library/continue/continueWatchingList';
import type { MediaServerClient } from '../../client/mediaServerClient';
import { continueItemOf, type ServerContinueEntry } from '../../home/serverContinue';
import { type ServerItem, serverArtChain } from '../../rules/serverItems';
import { jpegDataUrl } from '../../thumbnails/jpegDataUrl';
import { unmatchedId } from './shownItems';

const THUMBNAIL_WIDTH = 480;

async function thumbnailOf(client: MediaServerClient, item: ServerItem): Promise<string | undefined> {
  for (const art of serverArtChain(item)) {
    const bytes = await client.fetchBytes(client.artUrl(art, THUMBNAIL_WIDTH)).catch(() => null);
    if (bytes) return bytes.length > 0 ? jpegDataUrl(bytes) : undefined;
  }
  return undefined;
}

/** The server's own images for items without an IMDb id, loaded one at a time. */
function useThumbnails(client: MediaServerClient, entries: readonly ServerContinueEntry[]) {
  const [thumbnails, setThumbnails] = useState<Record<string, string | undefined>>({});
  useEffect(() => {
    let isCurrent = true;
    async function fetchAll() {
      for (const { item } of entries.filter(({ imdbId }) => !imdbId)) {
        const thumbnail = await thumbnailOf(client, item);
        if (!isCurrent) return;
        setThumbnails((last) => ({ ...last, [item.Id]: thumbnail }));
      }
    }
    void fetchAll();
    return () => {
      isCurrent = false;
    };
  }, [client, entries]);
  return thumbnails;
}

interface ServerProgressRowProps {
  client: MediaServerClient;
  entries: readonly ServerContinueEntry[];
  onOpen: (item: ServerItem) => void;
}

const idOf = ({ imdbId, item }: ServerContinueEntry) => imdbId ?? unmatchedId(item);

export function ServerProgressRow({ client, entries, onOpen }: ServerProgressRowProps) {
  const layout = useSettings(({ settings }) => settings.continueWatchingLayout);
  const thumbnails = useThumbnails(client, entries);
  const cards = entries.map((entry) => {
    if (entry.imdbId) return continueItemOf(entry, entry.imdbId, metahubPosterUrl(entry.imdbId));
    const thumbnail = thumbnails[entry.item.Id];
    return { ...continueItemOf(entry, idOf(entry), thumbnail), backdrop: thumbnail };
  });
  return (
    <ContinueWatchingRow
      title={t('In progress')}
      items={dedupeContinueWatching(cards)}
      layout={layout}
      edgePadding={16}
      onPress={(card) => {
        const pressed = entries.find(
          (entry) => idOf(entry) === card.imdbId && entry.season === card.season && entry.episode === card.episode,
        );
        if (pressed) onOpen(pressed.item);
      }}
    />
  );
}
