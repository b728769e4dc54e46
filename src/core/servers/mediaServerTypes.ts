export type MediaServerFlavor = 'jellyfin' | 'emby';

/** A linked server of a profile. Synced with the profile's settings, so it never contains credentials. */
export interface MediaServerEntry {
  id: string;
  type: MediaServerFlavor;
  name: string;
  /** The address on the home network. */
  address: string;
  awayAddress?: string;
  serverId: string;
  userName: string;
  userId?: string;
  /** Only set if the user has hidden the server. */
  enabled?: false;
  /** Libraries that the user has hidden. */
  hiddenViews?: string[];
}

export const MAX_MEDIA_SERVERS = 8;

/** A playback of an item on a server. Compared by identity. */
export interface ServerPlayRef {
  entryId: string;
  itemId: string;
  /** A file or version of the item. */
  mediaSourceId: string;
  playSessionId: string | null;
  serverName: string;
  method: 'direct' | 'transcode';
  /** Text subtitles that the server offers as separate files. */
  subtitles: {
    url: string;
    language: string | null;
    title: string | null;
    isForced: boolean;
    isHearingImpaired: boolean;
  }[];
  audioStreams: { index: number; label: string; language: string | null }[];
  /** Image subtitles. Only a transcode can show them. */
  imageSubtitleStreams: { index: number; label: string; language: string | null }[];
  /** For direct play: the audio stream to request if a transcode becomes necessary. Undefined for the default one. */
  preferredAudioIndex?: number;
  /** The streams of a transcode: one audio stream, and an image subtitle only if it was requested. */
  audioStreamIndex?: number;
  subtitleStreamIndex?: number;
  /** For a transcode: set if the original may contain closed captions, as television recordings and DVDs do. */
  mayHaveCaptions?: boolean;
}
