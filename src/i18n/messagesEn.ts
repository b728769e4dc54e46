import english from 'virtual:catalogs/en';

/** Message id to ICU MessageFormat text. */
export type MessageCatalog = Readonly<Record<string, string>>;

/** Every text that the app shows, and what every other language falls back to. */
export const messagesEn: MessageCatalog = english;
