/** Message id to ICU MessageFormat text. */
export type MessageCatalog = Readonly<Record<string, string>>;

const rooms = import.meta.glob<MessageCatalog>('./en/*.json', { eager: true, import: 'default' });

/** The catalogue of record: every text of the app, and what every other language falls back to. */
export const messagesEn: MessageCatalog = Object.assign({}, ...Object.values(rooms));
