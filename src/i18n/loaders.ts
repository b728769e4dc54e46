import { MESSAGE_FILES } from './locales';
import type { MessageCatalog } from './messagesEn';

export type LocaleLoader = () => MessageCatalog | undefined;

// Reads the flag here and not from `I18N_DEV`, so that the bundler can drop these files from builds without it.
const files: Record<string, () => Promise<{ default: MessageCatalog }>> =
  import.meta.env.VITE_I18N_DEV === '1'
    ? {
        ...import.meta.glob<{ default: MessageCatalog }>('./catalogs/*.json'),
        './catalogs/en-XA.json': () => import('virtual:catalogs/en-XA'),
        './catalogs/ar-XB.json': () => import('virtual:catalogs/ar-XB'),
      }
    : {};

const fetched = new Map<string, MessageCatalog>();

/** Loads a catalogue's file in advance, since the loaders below are synchronous. Never rejects. */
export async function fetchCatalog(code: string): Promise<void> {
  const file = await files[`./catalogs/${code}.json`]?.().catch(() => {
    console.warn(`[i18n] ${code} could not be fetched`);
  });
  if (file) fetched.set(code, file.default);
}

/** Loaders for the finished translations, which every user can choose. There are none yet. */
export const SHIPPED_LOADERS: Readonly<Record<string, LocaleLoader>> = {};

export const DEV_LOADERS: Readonly<Record<string, LocaleLoader>> = Object.fromEntries(
  MESSAGE_FILES.map((code) => [code, () => fetched.get(code)]),
);
