import { clamp } from '#/core/values/numbers';
import { asRecord, numberOrNull } from '#/core/values/records';

/** Jellyfin's thumbnails of one size, in sheets of `tileWidth` by `tileHeight` tiles. */
export interface TrickplayInfo {
  /** Width of a thumbnail in pixels. */
  width: number;
  tileWidth: number;
  tileHeight: number;
  count: number;
  intervalMs: number;
}

/** The smallest size that has thumbnails. `trickplay` has an item's sizes by media source and width. */
export function trickplayFor(trickplay: unknown, mediaSourceId: string): TrickplayInfo | null {
  const sizes = Object.entries(asRecord(asRecord(trickplay)[mediaSourceId]))
    .filter(([width]) => Number(width) > 0)
    .sort(([a], [b]) => Number(a) - Number(b))
    .map(([width, size]) => {
      const { Width, TileWidth, TileHeight, ThumbnailCount, Interval } = asRecord(size);
      return {
        width: numberOrNull(Width) || Number(width),
        tileWidth: numberOrNull(TileWidth) ?? 0,
        tileHeight: numberOrNull(TileHeight) ?? 0,
        count: numberOrNull(ThumbnailCount) ?? 0,
        intervalMs: numberOrNull(Interval) ?? 0,
      };
    });
  return sizes.find((size) => Object.values(size).every((number) => number > 0)) ?? null;
}

export function tileAt({ tileWidth, tileHeight, count, intervalMs }: TrickplayInfo, positionMs: number) {
  const index = clamp(Math.floor(positionMs / intervalMs), 0, count - 1);
  const perSheet = tileWidth * tileHeight;
  const within = index % perSheet;
  return { sheet: Math.floor(index / perSheet), col: within % tileWidth, row: Math.floor(within / tileWidth) };
}
