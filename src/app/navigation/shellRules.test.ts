import { expect, test } from 'vitest';
import { chainRoutesToDrop, MAX_CHAIN_LENGTH } from '#/ui/navigation/browseChain';
import { decideFirstRoute, type SessionState } from './firstRoute';

const user = { id: 'a', email: 'a@kinzo.test', username: 'a', emailVerified: true };
const { emailVerified: _old, ...oldUser } = user;

test.each<[string, Partial<SessionState>, string | undefined]>([
  ['the stored session is being read', { isSessionLoading: true }, undefined],
  ['nobody is signed in', { user: null, areProfilesReady: false }, 'Auth'],
  ['an unconfirmed address', { user: { ...user, emailVerified: false }, areProfilesReady: false }, 'EmailVerification'],
  ['the profiles are loading', { areProfilesReady: false }, undefined],
  ['an account from before addresses were confirmed', { user: oldUser as typeof user }, 'MainTabs'],
  ['no profile is active', { hasActiveProfile: false }, 'ProfileSelect'],
  ['a guest', { user: null, isGuest: true }, 'MainTabs'],
])('the app opens: %s', (_case, session, route) => {
  const usual = { user, isGuest: false, isSessionLoading: false, hasActiveProfile: true, areProfilesReady: true };
  expect(decideFirstRoute({ ...usual, ...session })).toBe(route);
});

test('only the oldest pages of the latest browse chain are dropped', () => {
  const stack = (...names: string[]) => names.map((name, index) => ({ key: `${index}`, name }));
  const chain = Array.from({ length: MAX_CHAIN_LENGTH }, (_, step) => (step % 2 ? 'Person' : 'Metadata'));
  expect(chainRoutesToDrop(stack('MainTabs', ...chain))).toEqual([]);
  expect(chainRoutesToDrop(stack('MainTabs', 'Metadata', 'Streams', 'Person', 'Metadata', ...chain))).toEqual([
    '3',
    '4',
  ]);
  expect(chainRoutesToDrop(stack('MainTabs', ...chain, ...chain, 'Streams'))).toEqual([]);
});
