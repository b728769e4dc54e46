export type MediaServerFlavor = 'jellyfin' | 'emby';

/** A linked server of a profile. It travels with the profile's settings and so never holds credentials. */
export interface MediaServerEntry {
  id: string;
  type: MediaServerFlavor;
  name: string;
  /** The home base address. */
  address: string;
  awayAddress?: string;
  /** The server's own id. */
  serverId: string;
  userName: string;
  userId?: string;
  /** There only when the user has hidden the server. */
  enabled?: false;
  /** The server's libraries that the user has hidden. */
  hiddenViews?: string[];
}

export const MAX_MEDIA_SERVERS = 8;

/** The server's side of one play. One value stands for one play and is compared by identity. */
export interface ServerPlayRef {
  entryId: string;
  itemId: string;
  /** One file or version of the item. */
  mediaSourceId: string;
  playSessionId: string | null;
  serverName: string;
  method: 'direct' | 'transcode';
  /** Text subtitles that the server gives as files of their own. */
  subtitles: { url: string; language: string | null; title: string | null; isForced: boolean }[];
  audioStreams: { index: number; label: string }[];
  /** Subtitles that are pictures. Only a conversion can show them. */
  imageSubtitleStreams: { index: number; label: string; language: string | null }[];
  /** Of a file sent as it is: the sound to ask for should it have to be converted after all. Absent for the usual one. */
  preferredAudioIndex?: number;
  /** What a conversion holds: one sound, and no picture subtitle unless it was asked for. */
  audioStreamIndex?: number;
  subtitleStreamIndex?: number;
}
