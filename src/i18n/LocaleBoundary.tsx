import { type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { useSettings } from '#/core/settings/SettingsProvider';
import { WritingDirection } from '#/platform/views/text/WritingDirection';
import { getLocale, subscribeLocale } from './localeState';
import { localeDir } from './locales';
import { applyUiLanguage } from './setLocale';

/** Applies the active profile's language. A change remounts everything below, so that no text stays in the old one. */
export function LocaleBoundary({ children }: { children: ReactNode }) {
  const locale = useSyncExternalStore(subscribeLocale, getLocale);
  const choice = useSettings((state) => state.settings.uiLanguage);

  useEffect(() => {
    if (choice !== undefined) applyUiLanguage(choice);
  }, [choice]);

  return (
    <WritingDirection key={locale} direction={localeDir(locale)}>
      {children}
    </WritingDirection>
  );
}
