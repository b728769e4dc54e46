import { useIsFocused } from '@react-navigation/native';
import { useEffect } from 'react';
import { openLobby } from '../openLobby';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';

/** Counts a guest in the room's chat as present, and opens the lobby when the film starts. */
export function useRoomScreen(): void {
  const party = useWatchPartyStore();
  const isFocused = useIsFocused();
  const isGuest = useWatchParty(({ isInParty, isHost }) => isInParty && !isHost);
  useEffect(() => {
    if (!isGuest || !isFocused) return;
    const { gate, setScreen } = party.getState();
    // A guest who returns here while the others load doesn't count as present, or the start would wait for this guest.
    if (gate.kind !== 'arming') setScreen('lobby');
    return party.subscribe((now, before) => {
      if (now.screen === 'lobby' && now.gate.kind === 'arming' && before.gate.kind !== 'arming') openLobby();
    });
  }, [party, isGuest, isFocused]);
}
