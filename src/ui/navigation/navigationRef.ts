import { createNavigationContainerRef } from '@react-navigation/native';
import type { RootRoute, RootRoutes } from './routes';

/** The navigator for code outside its screens. The functions below do nothing until it is ready. */
export const navigationRef = createNavigationContainerRef<RootRoutes>();

type RouteArguments<Name extends RootRoute> = undefined extends RootRoutes[Name]
  ? [route: Name, params?: RootRoutes[Name]]
  : [route: Name, params: RootRoutes[Name]];

export function navigateFromAnywhere<Name extends RootRoute>(...[route, params]: RouteArguments<Name>): void {
  const navigate: (name: RootRoute, params: unknown) => void = navigationRef.navigate;
  if (navigationRef.isReady()) navigate(route, params);
}

function resetTo(name: RootRoute): void {
  if (navigationRef.isReady()) navigationRef.resetRoot({ index: 0, routes: [{ name }] });
}

export const resetToHome = () => resetTo('MainTabs');
export const resetToProfileSelect = () => resetTo('ProfileSelect');

/** Signing out calls this more than once. Later calls do nothing, which keeps text already typed in the form. */
export function resetToAuth(): void {
  const routes = navigationRef.isReady() ? navigationRef.getRootState()?.routes : undefined;
  if (routes?.length !== 1 || routes[0]?.name !== 'Auth') resetTo('Auth');
}
