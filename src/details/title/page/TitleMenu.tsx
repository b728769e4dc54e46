import { isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { isoTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import type { LibraryItem } from '#/library/items/libraryItem';
import { useLibraryStore } from '#/library/LibraryProvider';
import { useFinishedTitles } from '#/library/titles/useFinishedTitles';
import { shareLinkService } from '#/party/share/shareLinkService';
import { openLink } from '#/platform/links';
import { clearRewatchIntent, setRewatchIntent } from '#/playback/progress/rewatchIntent';
import { KinzoActionSheet, type SheetAction } from '#/ui/dialogs/KinzoActionSheet';
import type { Icon } from '#/ui/icons/drawnIcon';
import { CheckCircle, ExternalLink, RotateCcw, Share2, Sources, Star } from '#/ui/icons/icons';
import { type StreamsRouteParams, useRootNavigation } from '#/ui/navigation/routes';
import { markSeries } from '../../episodes/markEpisodes';
import { libraryEntryOf } from '../titleInfo';
import { chooseSourceLaunch, playFromStartParams, type ResumeTarget, type ShownTitle } from '../titleLaunch';
import { useTrackerLinks } from '../useTrackerLinks';

interface TitleMenuProps {
  title: ShownTitle;
  target: ResumeTarget | null;
  saved: LibraryItem | undefined;
  visible: boolean;
  onClose: () => void;
}

/** Ignores a failure to open a link, since nothing else depends on it. */
const ignore = () => {};

const share = (name: string) => shareLinkService.shareText(t('Check out {name} on Kinzo!', { name }), name);

const offer = (isOffered: unknown, label: string, icon: Icon, onPress: () => void): SheetAction[] =>
  isOffered ? [{ label, icon, onPress }] : [];

const linkTo = (address: string | undefined, label: string): SheetAction[] =>
  address ? [{ label, icon: ExternalLink, onPress: () => void openLink(address).catch(ignore) }] : [];

export function TitleMenu({ title, target, saved, visible, onClose }: TitleMenuProps) {
  const { id, type, meta, trackingId } = title;
  const navigation = useRootNavigation();
  const library = useLibraryStore();
  const finished = useFinishedTitles();
  const links = useTrackerLinks(id, trackingId);
  const isFilm = type === 'movie';
  const isWatched = saved?.watched === true || (isFilm && trackingId !== null && finished.has(trackingId));
  const canBeMarked = isMovieOrSeriesType(type) || trackingId !== null;

  const chosen = chooseSourceLaunch(title, target);
  const launch = (params: StreamsRouteParams) => navigation.navigate('Streams', params);
  const toggleFavorite = () => {
    const entry = libraryEntryOf(title, isoTime(Date.now()));
    if (entry) library.getState().toggleFavorite(entry.imdbId, entry);
  };
  const toggleWatched = () => {
    if (!isFilm) return markSeries(library, title, !isWatched);
    const entry = libraryEntryOf(title, isoTime(Date.now()));
    if (entry) library.getState().setWatched(entry.imdbId, !isWatched, 'movie', entry);
  };
  const startOver = () => {
    clearRewatchIntent();
    launch(playFromStartParams(title, target?.episode));
  };
  const watchAgain = () => {
    if (!trackingId) return;
    setRewatchIntent(trackingId, null, null);
    launch(playFromStartParams(title));
  };

  const actions = [
    ...offer(canBeMarked, saved?.isFavorite ? t('Remove from favorites') : t('Add to favorites'), Star, toggleFavorite),
    ...offer(chosen, t('Choose source'), Sources, () => chosen && launch(chosen)),
    ...offer(target, t('Start from beginning'), RotateCcw, startOver),
    ...offer(isFilm && isWatched && !target, t('Watch again'), RotateCcw, watchAgain),
    ...offer(canBeMarked, isWatched ? t('Mark as unwatched') : t('Mark as watched'), CheckCircle, toggleWatched),
    { label: t('Share'), icon: Share2, onPress: () => share(meta.name) },
    ...linkTo(links.simkl, t('View on Simkl')),
    ...linkTo(links.pindle, t('View on Pindle')),
  ];
  return <KinzoActionSheet visible={visible} title={meta.name} actions={actions} onClose={onClose} />;
}
