import {
  type NavigationProp,
  type NavigatorScreenParams,
  type RouteProp,
  type StackActionHelpers,
  type StackNavigationState,
  useNavigation,
  useRoute,
} from '@react-navigation/native';
import { useMemo } from 'react';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { FailedSources } from './failedSources';
import type { SourcesLaunch } from './sourcesLaunch';
import type { StreamFileHints } from './streamFileHints';

export interface MetadataRouteParams {
  /** An IMDb id, or an add-on's own id. */
  id: string;
  /** "movie", "series" or another type that an add-on declares. */
  type: string;
  season?: number;
  /** A film's name on a media server, for the page of a film that no add-on knows. */
  nameOnServer?: string;
}

/**
 * How the history and the trackers identify an episode, since its own id may be known to one add-on only. With a
 * `trackingImdbId`, `season` and `episode` are IMDb's, even beside an anime catalogue's own id.
 */
interface EpisodeTracking {
  season?: number;
  episode?: number;
  trackingImdbId?: string;
  /** The film or episode has no IMDb id, so it isn't saved to the history. */
  untracked?: boolean;
  /** The episode in an anime catalogue, as "namespace:id:episode". */
  anime?: string;
}

interface TitleArt {
  poster?: string;
  backdrop?: string;
  logo?: string;
}

interface TrackChoices {
  /** "off", "addon:ID", "addon:LANGUAGE" (from another episode) or "embedded:LANGUAGE". */
  initialSubtitleId?: string;
  /** Seconds. */
  initialSubtitleOffset?: number;
  /** "audio:LANGUAGE" or a track's id. */
  initialAudioTrackId?: string;
}

/** The release that was played last, used to find it again. */
interface SavedSource {
  torrentInfoHash?: string;
  torrentFileIdx?: number;
  /** The stream's name and title, joined by a line break. */
  torrentTitle?: string;
}

export interface StreamsRouteParams extends EpisodeTracking, TitleArt, TrackChoices, SavedSource {
  id: string;
  type: string;
  title?: string;
  /** The episode's video id; absent for a film. */
  episodeId?: string;
  episodeTitle?: string;
  /** Seconds. */
  resumeTime?: number;
  launch?: SourcesLaunch;
  /**
   * The linked media server that the title was last played from. Automatic playback waits until the servers were
   * searched.
   */
  preferServer?: string;
  partyMatchKey?: string;
  partyMatchToken?: string;
}

/** Position of the playing source in the list of sources. */
export interface SourcePick {
  index: number;
  total: number;
  /** False if the app picked it. */
  byViewer: boolean;
}

/** Fixed while the player is mounted. A source that needs other parameters replaces the route. */
export interface PlayerRouteParams extends EpisodeTracking, TitleArt, TrackChoices, SavedSource {
  /** A web address, or the "file://" path of a download. */
  uri: string;
  title?: string;
  id?: string;
  type?: string;
  imdbId?: string;
  episodeId?: string;
  episodeTitle?: string;
  headers?: Record<string, string>;
  /** The stream's expected response headers, as given by its add-on. */
  responseHeaders?: Record<string, string>;
  videoType?: 'hls' | 'dash' | 'progressive';
  /** Seconds. */
  resumeTime?: number;
  streamSizeBytes?: number;
  streamHints?: StreamFileHints;
  addonId?: string;
  preferredEngine?: 'exo' | 'mpv';
  /** The sources screen opened the player by itself, so both close together. */
  fromAutoResume?: boolean;
  /** `uri` is the stored link of an earlier playback, so it may have expired. */
  fromLinkCache?: boolean;
  /** After a failure, the app searches for the same release again. */
  recoverWithSourceHints?: boolean;
  failedSources?: FailedSources;
  sourcePick?: SourcePick;
  mediaServer?: ServerPlayRef;
}

interface SignUpNames {
  email: string;
  username: string;
  profileName: string;
}

interface LibraryRowRouteParams {
  /** "kinzo" or a tracker's id. */
  source: string;
  rowId: string;
  title: string;
}

interface BrowseCatalogRouteParams {
  title: string;
  rowKey?: string;
  genre?: string;
}

type NoParams = undefined;

/** A type, not an interface, because the navigator needs an index signature. */
export type TabRoutes = {
  Home: NoParams;
  Search: NoParams;
  Library: NoParams;
  Calendar: NoParams;
  /** The page to open instead of the list. */
  Settings: { page: 'connections' } | undefined;
};

export type RootRoutes = {
  /** Initial values of the form. */
  Auth: ({ mode?: 'signup' } & Partial<SignUpNames>) | undefined;
  /** Shown after sign-up. The names refill the form if the user returns to correct the email address. */
  EmailVerification: SignUpNames | undefined;
  /** Without `mode`, the app starts here and asks who is watching. */
  ProfileSelect: { mode?: 'switch' | 'manage' } | undefined;
  MainTabs: NavigatorScreenParams<TabRoutes> | undefined;
  Metadata: MetadataRouteParams;
  Person: { id: string | number };
  BrowseCatalog: BrowseCatalogRouteParams;
  LibraryRow: LibraryRowRouteParams;
  Streams: StreamsRouteParams;
  Player: PlayerRouteParams;
  /** `focusAdd` focuses the field for a new add-on. */
  Addons: { focusAdd?: boolean } | undefined;
  /** `linkSeq` increases with every link, so that opening the same link twice takes effect twice. */
  WatchParty: { linkCode?: string; linkConfirmed?: boolean; linkSeq?: number } | undefined;
  WatchPartyLobby: NoParams;
  Friends: { addCode?: string; addConfirmed?: boolean; linkSeq?: number } | undefined;
  Recap: NoParams;
  SubtitleSettings: NoParams;
  Licenses: NoParams;
  Downloads: NoParams;
  DeleteAccount: NoParams;
};

export type TabRoute = keyof TabRoutes;
export type RootRoute = keyof RootRoutes;

type StackEvents = {
  /** A screen has finished opening or closing. */
  transitionEnd: { data: { closing: boolean } };
};

export type RootNavigation = NavigationProp<
  RootRoutes,
  RootRoute,
  string | undefined,
  StackNavigationState<RootRoutes>,
  object,
  StackEvents
> &
  StackActionHelpers<RootRoutes>;

export function rootNavigationOf(navigation: RootNavigation): RootNavigation {
  const root = navigation.getParent<RootNavigation | undefined>();
  return root ? { ...root, isFocused: navigation.isFocused } : navigation;
}

/** The root stack, also from inside a tab. Its `isFocused` tells whether the calling screen is in front. */
export function useRootNavigation(): RootNavigation {
  const navigation = useNavigation<RootNavigation>();
  // Memoised, since a new object at each render would render lists and rows again.
  return useMemo(() => rootNavigationOf(navigation), [navigation]);
}

/** This screen's route parameters, as in `useRouteParams<'Metadata'>()`. */
export function useRouteParams<Name extends RootRoute>(): RootRoutes[Name] {
  return useRoute<RouteProp<RootRoutes, Name>>().params as RootRoutes[Name];
}
