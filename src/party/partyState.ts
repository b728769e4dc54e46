import { createStore, type StoreApi } from 'zustand';
import { DEFAULT_PARTY_SETTINGS } from './partyDefaults';
import type { FriendActivity, PartyMedia, PartyMember, PartySettings, WireSource } from './partyProtocol';

/** Of the source that the host has chosen. */
export interface PartyStreamFacts {
  infoHash?: string | null | undefined;
  fileIdx?: number | null | undefined;
  tags?: string | null | undefined;
  durationSec?: number | null | undefined;
}

export interface WatchPartyState {
  isInParty: boolean;
  isHost: boolean;
  hostConnected: boolean;
  roomCode: string | null;
  participants: PartyMember[];
  settings: PartySettings;
  /** When everyone starts playing, on the backend's clock. */
  startAt: number | null;

  /** Leaves the party that the user is in, and answers the code of the new room once it is joined. */
  createRoom(media: PartyMedia, options?: { source?: WireSource; settings?: PartySettings }): Promise<string>;
  leaveRoom(): void;
  guestCanControl(): boolean;
  emitPlay(position: number): void;
  emitPause(position: number): void;
  emitSeek(position: number): void;
  emitReaction(emote: string): void;
  emitSourceUpdate(facts: PartyStreamFacts): void;
  /** Tells friends what the user is watching. */
  broadcastActivity(activity: FriendActivity): void;
  clearActivity(): void;
}

const nobodyToTell = () => {};

export function createWatchPartyStore(): StoreApi<WatchPartyState> {
  return createStore<WatchPartyState>((_set, get) => ({
    isInParty: false,
    isHost: false,
    hostConnected: true,
    roomCode: null,
    participants: [],
    settings: { ...DEFAULT_PARTY_SETTINGS },
    startAt: null,

    createRoom: () => Promise.reject(new Error('Watch parties are not available.')),
    leaveRoom: nobodyToTell,
    guestCanControl: () => get().settings.pauseMode === 'everyone',
    emitPlay: nobodyToTell,
    emitPause: nobodyToTell,
    emitSeek: nobodyToTell,
    emitReaction: nobodyToTell,
    emitSourceUpdate: nobodyToTell,
    broadcastActivity: nobodyToTell,
    clearActivity: nobodyToTell,
  }));
}
