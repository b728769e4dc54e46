import { createStore, type StoreApi } from 'zustand';
import type { DownloadRecord, DownloadRequest, DownloadStartResult } from './downloadTypes';

export interface DownloadsState {
  /** The active profile's. The list changes every second while something loads; a record only when it has changed. */
  downloads: DownloadRecord[];
  downloadsAvailable: boolean;
  /** To draw a record, select it: `useDownloads((state) => state.getDownload(key))`. */
  getDownload(key: string): DownloadRecord | undefined;
  /** The record, when it is completed and its file is still there. */
  getExistingDownload(key: string): Promise<DownloadRecord | null>;
  startDownload(request: Omit<DownloadRequest, 'profileId'>): Promise<DownloadStartResult>;
}

export function createDownloadsState(): StoreApi<DownloadsState> {
  return createStore<DownloadsState>((_set, get) => ({
    downloads: [],
    downloadsAvailable: false,
    getDownload: (key) => get().downloads.find((record) => record.key === key),
    getExistingDownload: async () => null,
    startDownload: async () => 'unavailable',
  }));
}
