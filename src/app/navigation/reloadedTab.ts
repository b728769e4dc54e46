import type { InitialState, NavigationState } from '@react-navigation/native';
import { readAfterReload, saveForReload, wasReloaded } from '#/platform/storage/tabStore';
import type { RootRoute } from '#/ui/navigation/routes';

const KEY = 'kinzo.reloadTab';
let reloadedTab = wasReloaded() ? readAfterReload(KEY) : null;

/** Saves the current tab for a reload, even while another screen covers it. Drops the tab from the last reload. */
export function saveTabForReload(root: NavigationState | undefined): void {
  const tabs = root?.routes.find(({ name }) => name === 'MainTabs')?.state;
  reloadedTab = null;
  saveForReload(KEY, tabs?.routes[tabs.index ?? 0]?.name ?? null);
}

/**
 * Restores the tab from before a reload, but only if the app opens on the tabs anyway. So it can't skip sign-in or the
 * profile picker.
 */
export const stateAfterReload = (firstRoute: RootRoute): InitialState | undefined =>
  firstRoute === 'MainTabs' && reloadedTab
    ? { routes: [{ name: firstRoute, state: { routes: [{ name: reloadedTab }] } }] }
    : undefined;
