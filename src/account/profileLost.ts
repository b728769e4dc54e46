import { createListeners } from '#/platform/subscription';

const lost = createListeners('Profile', 'lost-profile listener');

/** Told when the profile in use was deleted on another device. The app's shell asks who is watching now. */
export const onActiveProfileLost = lost.add;
export const notifyActiveProfileLost = lost.emit;
