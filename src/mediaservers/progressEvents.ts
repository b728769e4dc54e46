import { createListeners } from '#/platform/subscription';

/**
 * Emits an entry's id when its server's list of titles in progress has changed, after a play ended or marks were sent.
 */
export const progressEvents = createListeners<[entryId: string]>('MediaServers');
