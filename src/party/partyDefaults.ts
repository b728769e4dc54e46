import type { PartySettings } from './partyProtocol';

export const DEFAULT_PARTY_SETTINGS: Readonly<PartySettings> = {
  pauseMode: 'everyone',
  friendsOnly: true,
  approveJoins: false,
  autoplayNext: true,
};

export const FRIEND_LIMIT = 100;

export const REACTION_EMOTES = ['👍', '😂', '❤️', '😮', '🔥', '😭', '💀'] as const;
