import { createNavigationContainerRef } from '@react-navigation/native';
import type { RootRoute, RootRoutes } from './routes';

/** The navigator for code outside its screens. Before it is ready every request is dropped. */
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

/** Whoever signs out is led here more than once; what they have begun to type by then stays. */
export function resetToAuth(): void {
  const routes = navigationRef.isReady() ? navigationRef.getRootState()?.routes : undefined;
  if (routes?.length !== 1 || routes[0]?.name !== 'Auth') resetTo('Auth');
}
