import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';

/** A whole picture, or one tile of a sheet of `cols` by `sheetRows`. */
export type SeekThumbnail =
  | { kind: 'frame'; uri: string }
  | { kind: 'tile'; uri: string; cols: number; sheetRows: number; col: number; row: number };

export interface ServerThumbnails {
  available: boolean;
  /** Answers at once: null while the picture is being fetched. */
  thumbAt(positionMs: number): SeekThumbnail | null;
}

const NO_THUMBNAILS: ServerThumbnails = { available: false, thumbAt: () => null };

export function useServerThumbnails(_ref: ServerPlayRef | null | undefined): ServerThumbnails {
  return NO_THUMBNAILS;
}
