// First, as in the app: on tablets it changes how every later style sheet is made.
import '../app/tabletUiScale';

import type { ComponentType } from 'react';
import { mountRoot } from '../platform/root';
import { openStore } from '../platform/store';

/** Pages for trying things by hand and for journeys, at /dev.html?page=NAME; built with KINZO_DEV_PAGES=1 only. */
const pages: Record<string, () => Promise<{ default: ComponentType }>> = {};

await openStore();
const name = new URLSearchParams(location.search).get('page') ?? '';
const load = pages[name];
if (load) mountRoot((await load()).default);
else document.body.textContent = `Pages: ${Object.keys(pages).join(', ')}`;
