import '#/i18n/bootLocale';
import { useEffect, useState } from 'react';
import { App } from '#/app/App';
import { onBackPress } from '#/platform/input/back';
import { goBackOneScreen, navigateFromAnywhere, navigationRef } from '#/ui/navigation/navigationRef';

/** The whole app with one more screen on top: /dev.html?page=app&route=ProfileSelect&mode=switch */
export default function AppPage({ query }: { query: URLSearchParams }) {
  // First to listen and so last to be asked, as when the app starts by itself.
  useState(() => onBackPress(goBackOneScreen));
  useEffect(() => {
    const { page: _page, route, ...params } = Object.fromEntries(query);
    return navigationRef.addListener('ready', () => navigateFromAnywhere(route as 'ProfileSelect', params));
  }, [query]);
  return <App />;
}
