import { t } from '#/i18n/messages';
import { episodeDisplayTitle } from '#/library/episodes/episodeHelpers';
import { useLibraryStore } from '#/library/LibraryProvider';
import { setRewatchIntent } from '#/playback/progress/rewatchIntent';
import { KinzoActionSheet, type SheetAction } from '#/ui/dialogs/KinzoActionSheet';
import { Eye, EyeOff, ListChecks, RotateCcw } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { playFromStartParams, type ShownTitle } from '../title/titleLaunch';
import { NO_SEASON } from './episodeLabels';
import type { MarkMenuItem } from './episodeMarks';
import { markEpisodes } from './markEpisodes';
import type { TitleEpisode } from './titleEpisodes';

/** State at the time of the long press, so that the texts don't change while the sheet closes. */
export interface MarkTarget {
  episode: TitleEpisode;
  items: MarkMenuItem[];
  isOpen: boolean;
}

interface EpisodeMarkSheetProps {
  title: ShownTitle;
  target: MarkTarget;
  onClose: () => void;
}

export function EpisodeMarkSheet({ title, target: { episode, items, isOpen }, onClose }: EpisodeMarkSheetProps) {
  const navigation = useRootNavigation();
  const library = useLibraryStore();

  const watchAgain = () => {
    const { key } = episode;
    if (key) setRewatchIntent(key.imdbId, key.season, key.episode);
    navigation.navigate('Streams', playFromStartParams(title, episode));
  };

  const isWatched = items.some(({ action }) => action === 'unwatch-one');
  const actions: SheetAction[] = [
    ...(isWatched ? [{ label: t('Watch again'), icon: RotateCcw, onPress: watchAgain }] : []),
    ...items.map((item) => ({
      label: item.label,
      icon: item.action === 'watch-previous' ? ListChecks : item.watched ? Eye : EyeOff,
      onPress: () => markEpisodes(library, title, item),
    })),
  ];
  const name = episodeDisplayTitle(episode.video);
  const numbers = { season: String(episode.season), episode: String(episode.episode) };
  return (
    <KinzoActionSheet
      visible={isOpen}
      {...(episode.season === NO_SEASON
        ? { title: name }
        : { title: t('S{season} · E{episode}', numbers), subtitle: name })}
      actions={actions}
      onClose={onClose}
    />
  );
}
