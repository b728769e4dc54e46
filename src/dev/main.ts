// First, as in the app: they change how every later text and style sheet is made.
import '#/ui/layout/GlobalTextDefaults';
import '#/ui/layout/tabletUiScale';

import { type ComponentType, createElement } from 'react';
import { onBackPress } from '#/platform/input/back';
import { mountRoot } from '#/platform/root';
import { openStore } from '#/platform/storage/store';
import { closeTopOverlay } from '#/ui/overlay/overlayStack';

interface PageProps {
  /** The rest of the address, such as `&theme=ember`. */
  query: URLSearchParams;
}

type LoadPage = () => Promise<{ default: ComponentType<PageProps> }>;

/**
 * Pages for trying things by hand and for journeys, at /dev.html?page=NAME; built with KINZO_DEV_PAGES=1 only.
 * Each file DevicePage.tsx in this folder or below is a page of its own, "device", without a word here.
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
