import { createListeners } from '#/platform/subscription';

/** Told the id of an entry whose server has heard of a play's end or of marks: what it has in progress is another list now. */
export const progressNotices = createListeners<[entryId: string]>('MediaServers');
