// What the page and the companion tell each other about torrents. The names are the ones that the app's service uses.

export interface TorrentOptions {
  profiles: string[];
  caches: string[];
  default_profile: string;
  default_cache: string;
}

export interface TorrentRequest {
  /** 40 lower-case hexadecimal digits. */
  info_hash: string;
  file_idx: number | null;
  file_name: string | null;
  trackers: string[];
}

export interface TorrentStatus {
  phase: 'searching' | 'buffering' | 'ready' | 'failed';
  /** Nobody who shares the torrent was found, or the disk is full: then it has failed. */
  verdict?: 'no_sharers' | 'no_space';
  /** Once ready. */
  url?: string;
  peers_live: number;
  down_bps: number;
  peers_seen: number;
  trackers_answered: number;
  trackers_total: number;
  ms_to_ready?: number;
}
