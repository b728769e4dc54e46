import type { PartyMedia, WatchPartyRoom } from '../../src/party/partyProtocol';
import type { WireSource } from '../../src/sources/partySource';
import type { Message, NewRoom } from './partyMessages';
import type { Emit, TimerClock } from './partyTypes';
import type { RoomPlayback } from './roomPlayback';

interface FilmServices {
  clock: TimerClock;
  playback: RoomPlayback;
  emitToGuests: Emit;
}

/** The title that a room watches, and information about the host's source. */
export function createRoomFilm(wanted: NewRoom, { clock, playback, emitToGuests }: FilmServices) {
  const { hostTags: tags, hostDurationSec: durationSec } = wanted;
  let source: WireSource | undefined = tags || durationSec ? { tags, durationSec } : undefined;
  let media: PartyMedia = {
    imdbId: wanted.mediaImdbId,
    type: wanted.mediaType,
    title: wanted.mediaTitle,
    season: wanted.mediaSeason,
    episode: wanted.mediaEpisode,
    poster: wanted.mediaPoster,
    videoId: wanted.mediaVideoId,
  };

  return {
    media: () => media,
    snapshot: (): Pick<WatchPartyRoom, 'media' | 'source'> => ({ media, source }),

    isCurrent: ({ imdbId, season = null, episode = null }: Pick<PartyMedia, 'imdbId' | 'season' | 'episode'>) =>
      imdbId === media.imdbId && season === (media.season ?? null) && episode === (media.episode ?? null),

    setSource(next: WireSource): void {
      // Checks for the film's end with the old source's duration, since the new source may have none. If the end were
      // missed, the next start would begin past it.
      playback.stopIfOver(source?.durationSec);
      source = next;
      emitToGuests('room:source_update', { source });
    },

    change({ position, source: next, ...title }: Message<'room:media_change'>): void {
      [media, source] = [title, next];
      emitToGuests('room:media_change', { media, position, ts: clock.now(), source });
    },
  };
}
