import { createListeners } from '#/platform/subscription';

const lost = createListeners('Profile', 'lost-profile listener');
const deleted = createListeners<[profileId: string]>('Profile', 'deleted-profile listener');

/** Told when the profile in use was deleted on another device. The app's shell asks who is watching now. */
export const onActiveProfileLost = lost.add;
export const notifyActiveProfileLost = lost.emit;

/** Told when a profile of the account was deleted, here or elsewhere: what this device keeps for it goes too. */
export const onProfileDeleted = deleted.add;
export const notifyProfileDeleted = deleted.emit;
