import { createListeners } from '#/platform/subscription';

const lost = createListeners('Profile', 'lost-profile listener');
const deleted = createListeners<[profileId: string]>('Profile', 'deleted-profile listener');

/** Called when the active profile was deleted on another device. The app then shows the profile picker. */
export const onActiveProfileLost = lost.add;
export const notifyActiveProfileLost = lost.emit;

/** Called when any device has deleted a profile, so that its local data is deleted too. */
export const onProfileDeleted = deleted.add;
export const notifyProfileDeleted = deleted.emit;
