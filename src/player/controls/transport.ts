import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { clamp } from '#/core/values/numbers';
import type { WatchPartyState } from '#/party/partyState';
import { canTogglePlay, isPartyGuest, type PartyRole, playsWithParty, showsOnlyClip } from '../party/partyRole';
import { type Playback, seekableEnd } from '../playback';

const RESUME_FALLBACK_MS = 2000;

export type PartyControl = PartyRole &
  Pick<WatchPartyState, 'guestCanControl' | 'emitPlay' | 'emitPause' | 'emitSeek' | 'getFilmPosition'>;

interface TransportServices {
  playback: Playback;
  party(): PartyControl;
  clock: Clock;
  showJump(seconds: number): void;
}

export type Transport = ReturnType<typeof createTransport>;

/** Play, pause and seek for the viewer. In a party, they are also sent to the room, and guests can't seek. */
export function createTransport({ playback, party, clock, showJump }: TransportServices) {
  const resumeFallback = createTimer(clock);
  const hasOnlyClip = () => showsOnlyClip(playback.store.getState(), party());

  function seekTo(time: number, settled = false): void {
    if (isPartyGuest(party())) return;
    playback.sendCommand({ type: 'seek', time, ...(settled && { settled }) });
    if (playsWithParty(party()) && !hasOnlyClip()) party().emitSeek(time);
  }

  return {
    seekTo: (time: number): void => seekTo(time),
    /** Skips an intro or the credits. Unlike other seeks, this one may be followed by the next episode at once. */
    skipTo: (time: number): void => seekTo(time, true),

    seekBy(seconds: number): void {
      const state = playback.store.getState();
      const end = seekableEnd(state);
      // While `end` is unknown, every jump would end at 0.
      if (isPartyGuest(party()) || state.isLive || end <= 0) return;
      seekTo(clamp(state.time + seconds, 0, end));
      showJump(seconds);
    },

    togglePlay(): void {
      const room = party();
      const { ended, loaded, resuming } = playback.store.getState();
      if (!canTogglePlay(room, ended)) return;
      if (ended) {
        seekTo(0);
        if (!playback.getPaused()) return;
      }
      const paused = playback.getPaused();
      // While another source opens, the player is at 0, where a media key would otherwise take the whole room.
      const isAtFilm = loaded && !resuming && !hasOnlyClip();
      const position = isAtFilm ? playback.getLivePosition() : (room.getFilmPosition() ?? 0);
      if (playsWithParty(room) && paused) {
        // The server responds with the time at which the whole room starts. Without a response, the film starts anyway.
        room.emitPlay(position);
        resumeFallback.start(RESUME_FALLBACK_MS, () => {
          console.log('[WP] host_resume_fallback_play');
          playback.sendCommand({ type: 'play' });
        });
        return;
      }
      resumeFallback.cancel();
      playback.sendCommand({ type: paused ? 'play' : 'pause' });
      if (playsWithParty(room)) room.emitPause(position);
    },

    /** Call when the room's start time has arrived, or when the screen closes. */
    cancelResumeFallback: resumeFallback.cancel,
  };
}
