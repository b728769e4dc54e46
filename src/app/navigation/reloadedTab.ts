import type { InitialState, NavigationState } from '@react-navigation/native';
import { keepForReload, keptForReload, wasReloaded } from '#/platform/storage/tabStore';
import type { RootRoute } from '#/ui/navigation/routes';

const KEY = 'kinzo.reloadTab';
let reloadedTab = wasReloaded() ? keptForReload(KEY) : null;

/** Notes the tab in use, also while another screen lies over it. From then on the reload before is of no account. */
export function noteTab(root: NavigationState | undefined): void {
  const tabs = root?.routes.find(({ name }) => name === 'MainTabs')?.state;
  reloadedTab = null;
  keepForReload(KEY, tabs?.routes[tabs.index ?? 0]?.name ?? null);
}

/** A reload comes back to the same tab, but only for a session that opens on the tabs anyway: it skips no question. */
export const stateAfterReload = (firstRoute: RootRoute): InitialState | undefined =>
  firstRoute === 'MainTabs' && reloadedTab
    ? { routes: [{ name: firstRoute, state: { routes: [{ name: reloadedTab }] } }] }
    : undefined;
