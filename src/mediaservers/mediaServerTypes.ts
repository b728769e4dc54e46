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
