// Messages between the page and the companion about torrents, with the field names of the phone's native module.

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
  /** The id of the film or episode, if the file's index is unknown. */
  video_id?: string;
}

export interface TorrentStatus {
  phase: 'searching' | 'buffering' | 'ready' | 'failed';
  /** No peers were found, or the disk is full. With a full disk, `phase` is "failed". */
  verdict?: 'no_sharers' | 'no_space';
  /** Set once `phase` is "ready". */
  url?: string;
  peers_live: number;
  down_bps: number;
  peers_seen: number;
  trackers_answered: number;
  trackers_total: number;
  ms_to_ready?: number;
}
