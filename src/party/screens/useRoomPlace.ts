import { useIsFocused } from '@react-navigation/native';
import { useEffect, useEffectEvent } from 'react';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';
import { useOpenLobby } from './useOpenLobby';

/** A guest who chats in the room is with the others, and is led to the film when it starts. */
export function useRoomPlace(): void {
  const party = useWatchPartyStore();
  const isFocused = useIsFocused();
  const isGuest = useWatchParty(({ isInParty, isHost }) => isInParty && !isHost);
  const openLobby = useEffectEvent(useOpenLobby());
  useEffect(() => {
    if (!isGuest || !isFocused) return;
    const { gate, setPlace } = party.getState();
    // Whoever has closed the film's sources while the others load is not led back there.
    if (gate.kind !== 'arming') setPlace('lobby');
    return party.subscribe((now, before) => {
      if (now.place === 'lobby' && now.gate.kind === 'arming' && before.gate.kind !== 'arming') openLobby();
    });
  }, [party, isGuest, isFocused]);
}
