import { expect, test } from 'vitest';
import { dorbyIconsByGroup, iconKey, lookupDorby } from '#/cards/avatars/dorbyAvatars';
import { GUEST_PROFILE } from '../profileStore';
import {
  avatarFields,
  describeNameProblem,
  draftOfNewProfile,
  draftOfProfile,
  editedFields,
  keyOfIcon,
} from './profileDraft';

const named = (...names: string[]) => names.map((name) => ({ ...GUEST_PROFILE, id: name, name }));
const numbered = (base: string, last: number) =>
  Array.from({ length: last }, (_, index) => (index === 0 ? base : `${base} ${index + 1}`));

test.each([
  [false, [], 'New Profile'],
  [false, ['NEW PROFILE ', 'new profile 2'], 'New Profile 3'],
  [true, ['Kids', 'Kids 3'], 'Kids 2'],
  [true, numbered('Kids', 8), 'Kids'],
])('a new profile (kids: %s) beside %j is called %s', (isKid, others, name) => {
  expect(draftOfNewProfile(isKid, named(...others))).toMatchObject({ name, isKid, profile: undefined });
});

test('a name is free when no other profile has it, in whatever letters', () => {
  const profiles = named('Anna', 'Ben');
  const draft = draftOfProfile(profiles[0]!);
  const problem = (name: string) => describeNameProblem({ ...draft, name }, profiles);
  expect(problem(' ANNA ')).toBeUndefined();
  expect(problem(' ben ')).toBe('A profile with that name already exists');
  expect(problem('  ')).toBe('Profile name is required');
});

test('an avatar is kept with the colour that goes with it', () => {
  const icon = dorbyIconsByGroup('dorby')[0]!;
  const color = icon.colors[2]!;
  expect(avatarFields(iconKey(icon, color))).toMatchObject({ avatarColor: color.swatch, avatarIcon: '👤' });
  const old = avatarFields('');
  expect(old.avatarColor).toBe('#00E5FF');
  expect(lookupDorby(old.avatarImage)).toBeNull();
});

test('another icon keeps the colour, or takes the one that the profile had with it', () => {
  const [happy, joy] = dorbyIconsByGroup('dorby');
  const [cyan, violet, mint] = happy!.colors;
  expect(keyOfIcon(joy!, iconKey(happy!, mint))).toBe(iconKey(joy!, mint));
  expect(keyOfIcon(happy!, 'an older avatar', iconKey(happy!, violet))).toBe(iconKey(happy!, violet));
  expect(keyOfIcon(happy!, 'an older avatar', iconKey(joy!, violet))).toBe(iconKey(happy!, cyan));
});

test('only what was edited is sent, so that what another device has changed meanwhile stands', () => {
  const profile = { ...GUEST_PROFILE, name: 'Ben', avatarImage: '', avatarColor: '#123456', avatarIcon: '🎬' };
  const opened = { name: 'Ben', ...avatarFields(draftOfProfile(profile).avatarImage), isKid: false };
  const avatar = avatarFields(iconKey(dorbyIconsByGroup('dorby')[1]!));
  expect(editedFields(profile, opened)).toEqual({});
  expect(editedFields(profile, { ...opened, ...avatar })).toEqual(avatar);
  expect(editedFields(profile, { ...opened, name: 'Benjamin', isKid: true })).toEqual({
    name: 'Benjamin',
    isKid: true,
  });
});
