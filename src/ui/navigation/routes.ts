import {
  type NavigationProp,
  type NavigatorScreenParams,
  type RouteProp,
  type StackActionHelpers,
  type StackNavigationState,
  useNavigation,
  useRoute,
} from '@react-navigation/native';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { FailedSources } from './failedSources';
import type { SourcesLaunch } from './sourcesLaunch';
import type { StreamFileHints } from './streamFileHints';

export interface MetadataRouteParams {
  /** As add-ons and the backend know the title: an IMDb id or an add-on's own. */
  id: string;
  /** "movie", "series" or another type that an add-on declares. */
  type: string;
  /** The season to open on. */
  season?: number;
}

/** How an episode is kept in the history and told to the trackers, where its own id does not say so. */
interface EpisodeTracking {
  season?: number;
  episode?: number;
  trackingImdbId?: string;
  /** The episode has no IMDb id to keep it under. */
  untracked?: boolean;
  /** The catalogue, its id of the title and the episode's number, joined by colons. */
  anime?: string;
}

interface TitleArt {
  poster?: string;
  backdrop?: string;
  logo?: string;
}

interface TrackChoices {
  /** "off", "addon:ID" or "embedded:LANGUAGE". */
  initialSubtitleId?: string;
  /** Seconds. */
  initialSubtitleOffset?: number;
  /** "audio:LANGUAGE" or a track's id. */
  initialAudioTrackId?: string;
}

/** The release that was played last, so that the same one can be found again. */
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
  /** What plays next was played from a media server before, which is waited for. */
  preferServer?: boolean;
  partyMatchKey?: string;
  partyMatchToken?: string;
}

/** Which row of the sources list plays. */
export interface SourcePick {
  index: number;
  total: number;
  /** False when the app picked it. */
  byViewer: boolean;
}

/** Fixed for the life of a player. Another source that needs other parameters replaces the route. */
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
  /** Headers of the answer that a proxying add-on asked for. */
  responseHeaders?: Record<string, string>;
  videoType?: 'hls' | 'dash' | 'progressive';
  /** Seconds. */
  resumeTime?: number;
  streamSizeBytes?: number;
  streamHints?: StreamFileHints;
  /** The add-on that gave the stream. */
  addonId?: string;
  preferredEngine?: 'exo' | 'mpv';
  /** The sources screen opened the player by itself, so both close together. */
  fromAutoResume?: boolean;
  /** The address was remembered, not asked for. */
  fromLinkCache?: boolean;
  /** After a failure the same release is looked for again. */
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
  /** Of the catalogue row to open. */
  rowKey?: string;
  genre?: string;
}

type NoParams = undefined;

/** A type and not an interface, because the navigator wants an index signature. */
export type TabRoutes = {
  Home: NoParams;
  Search: NoParams;
  Library: NoParams;
  Calendar: NoParams;
  /** With the page to open in place of the list. */
  Settings: { page: 'connections' } | undefined;
};

export type RootRoutes = {
  /** With what the form is to begin with. */
  Auth: ({ mode?: 'signup' } & Partial<SignUpNames>) | undefined;
  /** Right after a sign-up, with what the form goes back to if the address was mistyped. */
  EmailVerification: SignUpNames | undefined;
  /** Without a mode it asks who is watching, on the way into the app. */
  ProfileSelect: { mode?: 'switch' | 'manage' } | undefined;
  MainTabs: NavigatorScreenParams<TabRoutes> | undefined;
  Metadata: MetadataRouteParams;
  Person: { id: string | number };
  BrowseCatalog: BrowseCatalogRouteParams;
  LibraryRow: LibraryRowRouteParams;
  Streams: StreamsRouteParams;
  Player: PlayerRouteParams;
  /** `focusAdd` opens it with the cursor in the field for a new add-on. */
  Addons: { focusAdd?: boolean } | undefined;
  /** `linkSeq` grows with every link, so that the same one opened twice is heard twice. */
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
  /** The last frame of a screen's coming or going. */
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

/**
 * The stack of screens, from any screen: a tab reaches the stack that it lies in. `navigate` opens a screen, `push`
 * another one of the same kind, `goBack`, `replace`, `popTo` and `reset` do what they say.
 */
export function useRootNavigation(): RootNavigation {
  const navigation = useNavigation<RootNavigation>();
  return navigation.getParent<RootNavigation | undefined>() ?? navigation;
}

/** The parameters that this screen was opened with: `useRouteParams<'Metadata'>()`. */
export function useRouteParams<Name extends RootRoute>(): RootRoutes[Name] {
  return useRoute<RouteProp<RootRoutes, Name>>().params as RootRoutes[Name];
}
