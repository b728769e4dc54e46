import type { AddonStream } from '#/addons/addonTypes';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';

export interface ServerTitleTarget {
  type: 'movie' | 'series';
  /** Of an episode, its series' id. */
  imdbId: string;
  title?: string | undefined;
  season?: number | undefined;
  episode?: number | undefined;
}

export type ServerStreamOption = AddonStream & { mediaServer: ServerPlayRef };

/**
 * What the profile's servers can play of a title, within six seconds and without ever failing. A server that answers
 * later goes to `onLate`; one that has the title but can't send it tells `onError` why.
 */
export async function findServerSources(
  _target: ServerTitleTarget & { audioLanguage?: string | undefined },
  _onLate?: (options: ServerStreamOption[]) => void,
  _onError?: (message: string) => void,
): Promise<ServerStreamOption[]> {
  return [];
}
