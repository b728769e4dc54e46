import { createListeners } from '#/platform/subscription';
import type { HandoffNotice } from './sync/syncEngine';

export interface MarkedTitle {
  imdbId: string;
  type: 'movie' | 'series';
  title?: string;
  season?: number;
  episode?: number;
}

const marked = createListeners<[title: MarkedTitle, watched: boolean]>('Library', 'mark listener');
const historyRemoved = createListeners<[profileId: string, imdbId: string, season?: number, episode?: number]>(
  'Library',
  'removal listener',
);
const handoff = createListeners<[HandoffNotice]>('Library', 'hand-off listener');
const guestAdopted = createListeners<[profileId: string]>('Library', 'guest listener');

/** Called when the user marks a film or an episode as watched or unwatched. */
export const onTitleMarked = marked.add;
/** Called when rows are removed from a profile's history; without season and episode, those of the whole title. */
export const onHistoryRemoved = historyRemoved.add;
/** Called when another device asks to be signed in to a media server, and when the status of such a request changes. */
export const onHandoffNotice = handoff.add;
/** Called with the profile of a new account that takes over a guest's data. */
export const onGuestAdopted = guestAdopted.add;

export const emitTitleMarked = marked.emit;
export const emitHistoryRemoved = historyRemoved.emit;
export const emitHandoffNotice = handoff.emit;
export const emitGuestAdopted = guestAdopted.emit;
