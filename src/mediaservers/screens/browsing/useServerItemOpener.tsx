import { useEffect, useRef, useState } from 'react';
import { metahubPosterUrl } from '#/cards/artwork/imageAddresses';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { KinzoActionSheet, type SheetAction } from '#/ui/dialogs/KinzoActionSheet';
import { ChevronLeft, Play } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import type { MediaServerClient } from '../../client/mediaServerClient';
import type { ServerSeason } from '../../client/serverLibrary';
import { resolveServerImdb } from '../../play/serverImdb';
import { type ServerItem, serverDetailsLine } from '../../rules/serverItems';
import { MS_TEXT } from '../../rules/serverTexts';
import { allowedItems, requestItems } from './shownItems';
import { type OpenAttempt, useServerPlay } from './useServerPlay';

const MAX_EPISODES = 80;
const MAX_MEMBERS = 100;

interface Sheet {
  title: string;
  subtitle?: string;
  actions: SheetAction[];
}

function episodeLabel({ IndexNumber, IndexNumberEnd = 0, Name = '' }: ServerItem): string {
  if (IndexNumber === undefined) return Name || t('Episode');
  return t('E{start}{hasEnd, select, true {-{end}} other {}}{hasName, select, true {  {name}} other {}}', {
    start: IndexNumber,
    end: IndexNumberEnd,
    hasEnd: String(IndexNumberEnd !== 0),
    name: Name,
    hasName: String(Name !== ''),
  });
}

const episodeOf = (item: ServerItem, seriesName: string | undefined) =>
  ({
    type: 'series',
    title: seriesName || t('Video'),
    season: item.ParentIndexNumber,
    episode: item.IndexNumber,
    episodeTitle: item.Name,
  }) as const;

/**
 * Opens a server's item: its page, the player, or a menu in `sheet`, which the caller renders. Opening another item
 * cancels the previous one.
 */
export function useServerItemOpener() {
  const navigation = useRootNavigation();
  const [content, setContent] = useState<Sheet & { visible: boolean }>({ title: '', actions: [], visible: false });
  const latest = useRef<object>(null);
  useEffect(
    () => () => {
      latest.current = null;
    },
    [],
  );
  const show = (sheet: Sheet) => setContent({ ...sheet, visible: true });
  const playItem = useServerPlay((options, play) =>
    show({
      title: t('Choose a version'),
      actions: options.map((option) => ({ label: option.title || t('Version'), onPress: () => play(option) })),
    }),
  );
  const failed = (error: unknown) => {
    reportMediaServerFailure('browse', error, 'step=open_item');
    return false;
  };

  async function seasonsSheet(attempt: OpenAttempt, series: ServerItem): Promise<Sheet> {
    const seasons = await attempt.client.seasons(series.Id);
    const sheet: Sheet = {
      title: series.Name || t('Seasons'),
      actions: seasons.map((season) => ({ label: season.name, onPress: () => showSeason(season).catch(failed) })),
    };
    async function showSeason(season: ServerSeason) {
      const { index, name } = season;
      const episodes = (await attempt.client.episodes(series.Id, index ?? season))
        .slice(0, MAX_EPISODES)
        .map((episode) => ({
          label: episodeLabel(episode),
          onPress: () => playItem(attempt, episode, episodeOf(episode, series.Name)),
        }));
      const back = { label: t('Seasons'), icon: ChevronLeft, onPress: () => show(sheet) };
      if (attempt.isCurrent()) show({ title: `${series.Name || 'Show'}: ${name}`, actions: [back, ...episodes] });
    }
    return sheet;
  }

  async function filmSheet(attempt: OpenAttempt, item: ServerItem): Promise<Sheet> {
    const film = (await attempt.client.item(item.Id).catch(() => null)) ?? item;
    const title = item.Name || t('Video');
    return {
      title,
      subtitle: [serverDetailsLine(film), MS_TEXT.unmatchedNote].filter(Boolean).join('\n\n'),
      actions: [{ label: t('Play'), icon: Play, onPress: () => playItem(attempt, film, { type: 'movie', title }) }],
    };
  }

  async function collectionSheet({ client, entry }: OpenAttempt, collection: ServerItem): Promise<Sheet> {
    const query = { parentId: collection.Id, types: ['Movie', 'Series'], limit: MAX_MEMBERS };
    const members = await allowedItems(client, (await requestItems(client, query)).items);
    return {
      title: collection.Name || t('Collection'),
      actions: members.map((member) => ({
        label: [member.Name, member.ProductionYear].filter(Boolean).join('  '),
        onPress: () => openServerItem(client, entry, member),
      })),
    };
  }

  async function open(attempt: OpenAttempt, item: ServerItem): Promise<void> {
    const { Type, Name, SeriesId } = item;
    // If the series fails to load, the episode plays, but isn't saved to the history.
    const title = Type === 'Episode' && SeriesId ? await attempt.client.seriesItem(SeriesId).catch(() => null) : item;
    const imdbId = (title && title.Type !== 'Episode' && (await resolveServerImdb(title))) || undefined;
    if (!attempt.isCurrent()) return;
    if (imdbId && Type === 'Movie') {
      return navigation.navigate('Metadata', { id: imdbId, type: 'movie', nameOnServer: Name });
    }
    if (imdbId && Type === 'Series') return navigation.navigate('Metadata', { id: imdbId, type: 'series' });
    if (Type === 'Movie' || Type === 'Series' || Type === 'BoxSet') {
      const sheet = await { Movie: filmSheet, Series: seasonsSheet, BoxSet: collectionSheet }[Type](attempt, item);
      return attempt.isCurrent() ? show(sheet) : undefined;
    }
    const film = { type: 'movie', title: Name || t('Video') } as const;
    const played = Type === 'Episode' ? episodeOf(item, item.SeriesName || Name) : film;
    await playItem(attempt, item, { ...played, imdbId, poster: imdbId && metahubPosterUrl(imdbId) });
  }

  /** Returns false if the server failed. */
  function openServerItem(client: MediaServerClient, entry: MediaServerEntry, item: ServerItem): Promise<boolean> {
    const attempt: OpenAttempt = {
      client,
      entry,
      isCurrent: () => latest.current === attempt && navigation.isFocused(),
    };
    latest.current = attempt;
    return open(attempt, item).then(() => true, failed);
  }

  const sheet = <KinzoActionSheet {...content} onClose={() => setContent((last) => ({ ...last, visible: false }))} />;
  return { openServerItem, sheet };
}
