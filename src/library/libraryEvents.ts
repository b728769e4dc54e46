import { createListeners } from '#/platform/subscription';
import type { HandoffNotice } from './sync/syncEngine';

export interface MarkedTitle {
  imdbId: string;
  type: 'movie' | 'series';
  season?: number;
  episode?: number;
}

const marked = createListeners<[title: MarkedTitle, watched: boolean]>('Library', 'mark listener');
const forgotten = createListeners<[profileId: string, imdbId: string, season?: number, episode?: number]>(
  'Library',
  'removal listener',
);
const handoff = createListeners<[HandoffNotice]>('Library', 'hand-off listener');
const guestAdopted = createListeners<[profileId: string]>('Library', 'guest listener');

/** Told when someone marks a film or an episode as watched or not, for whoever keeps such marks too. */
export const onTitleMarked = marked.add;
/** Told what leaves a profile's history; without season and episode all of the title. */
export const onTitleForgotten = forgotten.add;
/** Told when one of the account's devices asks to be signed in to a media server. */
export const onHandoffNotice = handoff.add;
/** Told which profile of a new account takes over what the guest had. */
export const onGuestAdopted = guestAdopted.add;

export const emitTitleMarked = marked.emit;
export const emitTitleForgotten = forgotten.emit;
export const emitHandoffNotice = handoff.emit;
export const emitGuestAdopted = guestAdopted.emit;
