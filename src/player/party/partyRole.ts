import { isPlaceholderLength } from '#/library/history/historyProgressRules';
import type { WatchPartyState } from '#/party/partyState';
import type { RoomState } from '#/party/state/roomState';
import type { PlayerEngineState } from '#/playback/engineTypes';

export type PartyRole = Pick<RoomState, 'isInParty' | 'screen' | 'isHost'>;
type PartyRights = PartyRole & Pick<WatchPartyState, 'guestCanControl'>;

/** Whether the user is watching the party's film, and not something else. */
export const playsWithParty = ({ isInParty, screen }: PartyRole): boolean => isInParty && screen === 'film';

/** Guests can't seek. */
export const isPartyGuest = (role: PartyRole): boolean => playsWithParty(role) && !role.isHost;

/** Whether the room lets the user play and pause. */
export const canPause = (party: PartyRights): boolean => !isPartyGuest(party) || party.guestCanControl();

/** Whether the Play button works. After the film's end, it seeks to the start, which guests can't. */
export const canTogglePlay = (party: PartyRights, hasEnded: boolean): boolean =>
  canPause(party) && !(hasEnded && isPartyGuest(party));

/**
 * Whether a player shows only a placeholder clip, such as "not ready yet", whose positions aren't those of the film. In the
 * film's first minutes, only a clip that replaces the film while it plays is recognized.
 */
export const showsOnlyClip = (
  { duration, isClip, source }: Pick<PlayerEngineState, 'duration' | 'isClip' | 'source'>,
  { getFilmPosition }: Pick<WatchPartyState, 'getFilmPosition'>,
): boolean =>
  isPlaceholderLength(duration, getFilmPosition() ?? 0) || (isClip && (source.startPositionSeconds ?? 0) > duration);
