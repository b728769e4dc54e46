import english from 'virtual:catalogs/en';

/** Message id to ICU MessageFormat text. */
export type MessageCatalog = Readonly<Record<string, string>>;

/** All texts of the app. Other languages fall back to these. */
export const messagesEn: MessageCatalog = english;
