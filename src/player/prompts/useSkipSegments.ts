import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { useLoaded } from '#/core/useLoaded';
import { clientForEntry } from '#/mediaservers/registry/mediaServerRegistry';
import { skipIntroService } from '#/playback/segments/skipIntroService';
import type { SkipSegments } from '#/playback/segments/skipSegments';
import { videoSegments } from '#/playback/segments/videoSegments';
import { useEngineState } from '#/playback/usePlayerEngine';
import type { Playback } from '../playback';
import type { PlayerIdentity } from '../usePlayerIdentity';

const NO_SEGMENTS: SkipSegments = [];

/** The playing video's intro, recap and credits, from its chapters, its media server and the skip-time services. */
export function useSkipSegments(
  playback: Playback,
  type: string | undefined,
  { trackingId, season, episode }: PlayerIdentity,
  server: ServerPlayRef | undefined,
): SkipSegments {
  const duration = useEngineState(playback, (state) => (state.isLive ? 0 : state.duration));
  const chapters = useEngineState(playback, (state) => state.fileChapters);
  const isFilm = type === 'movie';

  const services = useLoaded(trackingId, async (id) => {
    if (isFilm) return skipIntroService.getMovieSegments(id);
    const isEpisode = type === 'series' && season !== undefined && episode !== undefined;
    return isEpisode ? skipIntroService.getSkipSegments(id, season, episode) : NO_SEGMENTS;
  });
  const serverRecords = useLoaded(
    server && `${server.entryId}|${server.itemId}`,
    async () => server && (await clientForEntry(server.entryId))?.mediaSegments(server.itemId),
  );

  return videoSegments({ chapters, serverRecords, services: services ?? NO_SEGMENTS, duration, isFilm });
}
