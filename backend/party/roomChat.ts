import { randomUUID } from 'node:crypto';
import type { PartyMember, WireChatMessage } from '../../src/party/partyProtocol';
import type { Emit, TimerClock, UserDirectory } from './partyTypes';

const KEPT_MESSAGES = 100;

type Speaker = Pick<PartyMember, 'userId' | 'username'>;

interface ChatServices {
  clock: TimerClock;
  users: UserDirectory;
  to(hears: (userId: string) => boolean): Emit;
}

/** A room's messages and reactions. If one user has blocked another, neither sees the other's. */
export function createRoomChat({ clock, users, to }: ChatServices) {
  let messages: WireChatMessage[] = [];
  const listenersOf = (speaker: string) => to((id) => !users.isBlocked(id, speaker));

  function say({ userId, username }: Speaker, said: Pick<WireChatMessage, 'text' | 'kind' | 'event'>): void {
    const message = { id: randomUUID(), userId, username, ts: clock.now(), ...said };
    messages = [...messages, message].slice(-KEPT_MESSAGES);
    listenersOf(userId)('room:chat', message);
  }

  return {
    say: (speaker: Speaker, text: string) => say(speaker, { text, kind: 'chat' }),
    announce: (member: Speaker, event: 'joined' | 'left') =>
      say(member, { text: `${member.username} ${event}`, kind: 'system', event }),
    react: ({ userId, username }: Speaker, emote: string) =>
      listenersOf(userId)('room:reaction', { userId, username, emote, ts: clock.now() }),
    historyFor: (userId: string) => messages.filter((message) => !users.isBlocked(userId, message.userId)),
  };
}
