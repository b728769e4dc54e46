import { I18N_DEV, MESSAGE_FILES } from './locales';
import type { MessageCatalog } from './messagesEn';

export type LocaleLoader = () => MessageCatalog;

/** Catalogues that every user can choose. */
export const SHIPPED_LOADERS: Readonly<Record<string, LocaleLoader>> = {};

// A language has a folder like English, one file a room. A build without the flag leaves all of them out.
const files: Record<string, MessageCatalog> = I18N_DEV
  ? import.meta.glob(['./*/*.json', '!./en/*'], { eager: true, import: 'default' })
  : {};

function loadFolder(code: string): MessageCatalog {
  const rooms = Object.keys(files).filter((path) => path.startsWith(`./${code}/`));
  if (rooms.length === 0) throw new Error(`No texts in ${code}`);
  return Object.assign({}, ...rooms.map((path) => files[path]));
}

export const DEV_LOADERS: Readonly<Record<string, LocaleLoader>> = Object.fromEntries(
  MESSAGE_FILES.map((code) => [code, () => loadFolder(code)]),
);
