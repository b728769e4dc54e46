import { useRootNavigation } from '#/ui/navigation/routes';

/** Returns to a lobby that is already open, since two of them would both start the film. */
export function useOpenLobby(): () => void {
  const navigation = useRootNavigation();
  return () => navigation.navigate('WatchPartyLobby', undefined, { pop: true });
}
