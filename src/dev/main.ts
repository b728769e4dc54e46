// Imported first, as in the app, because they affect all later texts and style sheets.
import '#/ui/layout/GlobalTextDefaults';
import '#/ui/layout/tabletUiScale';

import { type ComponentType, createElement } from 'react';
import { onBackPress } from '#/platform/input/back';
import { mountRoot } from '#/platform/root';
import { openStore } from '#/platform/storage/store';
import { closeTopOverlay } from '#/ui/overlay/overlayStack';

interface PageProps {
  /** Query parameters of the URL, such as `&theme=ember`. */
  query: URLSearchParams;
}

type LoadPage = () => Promise<{ default: ComponentType<PageProps> }>;

/**
 * Pages for manual tests and for journeys, at /dev.html?page=NAME; built with KINZO_DEV_PAGES=1 only. Files in this
 * folder or below are found by their names: DevicePage.tsx is the page "device".
 */
const pages: Record<string, LoadPage> = { gallery: () => import('./gallery/Gallery') };
for (const [file, load] of Object.entries(import.meta.glob('./**/*Page.tsx'))) {
  const [, first = '', rest = ''] = /([A-Z])(\w*)Page\.tsx$/.exec(file) ?? [];
  pages[first.toLowerCase() + rest] = load as LoadPage;
}

onBackPress(closeTopOverlay);
await openStore();
const query = new URLSearchParams(location.search);
const load = pages[query.get('page') ?? ''];
if (load) {
  const Page = (await load()).default;
  mountRoot(() => createElement(Page, { query }));
} else document.body.textContent = `Pages: ${Object.keys(pages).join(', ')}`;
