import { storage } from '#/core/storage';
import {
  decodeFriendsSnapshot,
  type FriendsSnapshot,
  type FriendsSnapshotPatch,
  friendsCacheKey,
  mergeFriendsSnapshot,
} from './friendsCacheCodec';

export function readFriendsSnapshot(userId: string | null | undefined): FriendsSnapshot | null {
  const key = friendsCacheKey(userId);
  return key ? decodeFriendsSnapshot(storage.getItem(key)) : null;
}

export function writeFriendsSnapshot(userId: string | null | undefined, patch: FriendsSnapshotPatch): void {
  const key = friendsCacheKey(userId);
  try {
    if (key) storage.setItem(key, mergeFriendsSnapshot(storage.getItem(key), patch));
  } catch {
    // Errors are ignored, since this is only a cache of the backend's data.
  }
}
