import { setBounded } from '#/core/caching';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { MediaServerClient } from '../client/mediaServerClient';
import { bifFrameAt, parseBif } from './bif';
import { jpegDataUrl } from './jpegDataUrl';
import { tileAt } from './trickplay';

/** A whole image, or one tile of a sheet with `cols` by `sheetRows` tiles. */
export type SeekThumbnail =
  | { kind: 'frame'; uri: string }
  | { kind: 'tile'; uri: string; cols: number; sheetRows: number; col: number; row: number };

/** Returns null while the image is loading. */
export type ThumbAt = (positionMs: number) => SeekThumbnail | null;

type Played = Pick<ServerPlayRef, 'itemId' | 'mediaSourceId'>;

const MAX_SHEETS = 6;
const BIF_TIMEOUT_MS = 10_000;

async function fromSheets(client: MediaServerClient, played: Played, onSheet: () => void): Promise<ThumbAt | null> {
  const { itemId, mediaSourceId } = played;
  const info = await client.trickplay(itemId, mediaSourceId);
  if (!info) return null;
  const sheets = new Map<number, string>();
  const loading = new Set<number>();

  async function load(sheet: number, url: string): Promise<void> {
    loading.add(sheet);
    // After a failure, the next position in this sheet requests it again.
    const bytes = await client.fetchBytes(url).catch(() => null);
    loading.delete(sheet);
    if (!bytes) return;
    setBounded(sheets, sheet, jpegDataUrl(bytes), MAX_SHEETS);
    onSheet();
  }

  return (positionMs) => {
    const { sheet, col, row } = tileAt(info, positionMs);
    const uri = sheets.get(sheet);
    if (uri) return { kind: 'tile', uri, cols: info.tileWidth, sheetRows: info.tileHeight, col, row };
    if (!loading.has(sheet)) void load(sheet, client.trickplaySheetUrl(itemId, info.width, sheet, mediaSourceId));
    return null;
  };
}

async function fromBif(client: MediaServerClient, { itemId }: Played): Promise<ThumbAt | null> {
  const bytes = await client.fetchBytes(client.bifUrl(itemId), BIF_TIMEOUT_MS);
  const frames = parseBif(bytes);
  if (!frames) return null;
  const pictures = new Map<number, string>();
  return (positionMs) => {
    const frame = bifFrameAt(frames, positionMs);
    if (!frame) return null;
    const uri = pictures.get(frame.start) ?? jpegDataUrl(bytes.subarray(frame.start, frame.end));
    pictures.set(frame.start, uri);
    return { kind: 'frame', uri };
  };
}

/** Returns null if the server has no thumbnails for the file. Calls `onSheet` whenever a missing sheet has loaded. */
export const loadSeekThumbnails = (client: MediaServerClient, played: Played, onSheet: () => void) =>
  client.flavor === 'jellyfin' ? fromSheets(client, played, onSheet) : fromBif(client, played);
