import { createListeners } from '#/platform/subscription';

const lost = createListeners('Auth', 'session listener');

/** Told when the user's session is gone and they have to sign in again. The app's shell leads them there. */
export const onSessionLost = lost.add;
export const notifySessionLost = lost.emit;
