// First, as in the app: they change how every later text and style sheet is made.
import '../app/GlobalTextDefaults';
import '../app/tabletUiScale';

import { type ComponentType, createElement } from 'react';
import { mountRoot } from '../platform/root';
import { openStore } from '../platform/store';

interface PageProps {
  /** The rest of the address, such as `&theme=ember`. */
  query: URLSearchParams;
}

/** Pages for trying things by hand and for journeys, at /dev.html?page=NAME; built with KINZO_DEV_PAGES=1 only. */
const pages: Record<string, () => Promise<{ default: ComponentType<PageProps> }>> = {
  gallery: () => import('./gallery/Gallery'),
  effects: () => import('./video/EffectsPage'),
  video: () => import('./video/VideoPage'),
  requests: () => import('./video/RequestsPage'),
  device: () => import('./DevicePage'),
  account: () => import('./AccountPage'),
  looks: () => import('./LooksPage'),
  screens: () => import('./ScreensPage'),
  rows: () => import('./RowsPage'),
  app: () => import('./AppPage'),
};

await openStore();
const query = new URLSearchParams(location.search);
const load = pages[query.get('page') ?? ''];
if (load) {
  const Page = (await load()).default;
  mountRoot(() => createElement(Page, { query }));
} else document.body.textContent = `Pages: ${Object.keys(pages).join(', ')}`;
