import { expect, test } from 'vitest';
import { holdNoticeText } from './partyNotices';

const members = ['a', 'b', 'c', 'me'].map((userId) => ({ userId, username: userId.toUpperCase() }));

test.each([
  [[], null],
  [['me'], 'Catching up…'],
  [['me', 'a'], 'Waiting for A to catch up…'],
  [['a', 'me', 'b'], 'Waiting for A and B to catch up…'],
  [['a', 'b', 'c'], 'Waiting for 3 people to catch up…'],
  [['gone'], 'Waiting for someone to catch up…'],
])('while the room holds for %j, a member reads "%s"', (stalled, text) => {
  expect(holdNoticeText(stalled, members, 'me')).toBe(text);
});
