import { expect, test } from 'vitest';
import { PROFILE_DEFAULTS, type Profile } from './profileService';
import {
  decideProfileAuthStep,
  decideProfileStart,
  decideStartupPicker,
  parseProfileStartMode,
  type StartupPicker,
} from './profileStartDecisions';

const profile = (id: string, isKid = false): Profile => ({
  ...PROFILE_DEFAULTS,
  id,
  name: id,
  isKid,
  createdAt: '',
});
const main = profile('main');
const second = profile('second');
const kid = profile('kid', true);

test.each([
  ['nobody to enter', [], 'main', 'last', null],
  ['the only one, whoever was remembered', [main], 'other', 'ask', 'main'],
  ['nobody remembered', [main, second], null, 'last', null],
  ['the remembered one is gone', [main, second], 'other', 'last', null],
  ['a kid stays where it is', [main, kid], 'kid', 'ask', 'kid'],
  ['on with the last one', [main, second], 'second', 'last', 'second'],
  ['ask every time', [main, second], 'second', 'ask', null],
] as const)('at the start: %s', (_case, profiles, rememberedId, mode, entered) => {
  const decision = entered ? { kind: 'enter', profileId: entered } : { kind: 'pick' };
  expect(decideProfileStart({ profiles, rememberedId, mode })).toEqual(decision);
});

test.each<[string, Partial<StartupPicker>, string]>([
  ['nothing is known yet', { isLoading: true, profiles: [] }, 'loading'],
  ['the list could not be had', { profiles: [], activeProfileId: null }, 'show'],
  ['changing over', { mode: 'switch', isLoading: true }, 'show'],
  ['a guest has just signed in', { profiles: [profile('guest')], activeProfileId: 'guest' }, 'loading'],
  ['a known list while it is read again', { isLoading: true }, 'show'],
  ['somebody has to choose', { activeProfileId: null }, 'show'],
  ['a choice that was made for the user is asked about', {}, 'show'],
  ['there is no choice', { profiles: [main] }, 'enter'],
  ['a kid does not choose', { profiles: [main, kid], activeProfileId: 'kid' }, 'enter'],
])('the picker: %s', (_case, picker, state) => {
  const usual = { mode: 'auth', isLoading: false, profiles: [main, second], activeProfileId: 'main' } as const;
  expect(decideStartupPicker({ ...usual, guestProfileId: 'guest', ...picker })).toBe(state);
});

test('an account that is signed in counts before anything else', () => {
  const step = (authLoading: boolean, signedIn: boolean, isGuest: boolean) =>
    decideProfileAuthStep({ authLoading, signedIn, isGuest });
  expect([
    step(true, true, true),
    step(true, false, true),
    step(true, false, false),
    step(false, false, false),
  ]).toEqual(['load', 'guest', 'wait', 'clear']);
  expect(['ask', 'last', 'ASK', null].map(parseProfileStartMode)).toEqual(['ask', 'last', 'last', 'last']);
});
