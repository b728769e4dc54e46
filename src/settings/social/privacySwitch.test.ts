import { expect, test } from 'vitest';
import type { ApiClient } from '#/core/requests/apiClient';
import type { KeyValueStorage } from '#/core/storage';
import { createPrivacySwitch, type PrivacySwitchName, type SwitchOwners } from './privacySwitch';

function setUp(
  name: PrivacySwitchName,
  owners: SwitchOwners,
  received: object,
  kept: Record<string, unknown> = {},
  patch = () => new Promise(() => {}),
) {
  const storage = {
    getJSON: (key: string) => kept[key] ?? null,
    setJSON: (key: string, value: unknown) => Object.assign(kept, { [key]: value }),
    removeItem: (key: string) => Reflect.deleteProperty(kept, key),
  } as unknown as KeyValueStorage;
  const api = {
    get: async () => ({ data: { data: received } }),
    patch,
  } as unknown as ApiClient;
  return { kept, state: createPrivacySwitch({ api, storage }, name, owners).getState };
}

test.each<[PrivacySwitchName, SwitchOwners, object, object]>([
  ['activity_visible', ['u1', 'p9'], {}, { last_known_v1_activity_visible_u1_p9: true }],
  ['kids_activity', ['u1', 'p9'], {}, { last_known_v1_kids_activity_u1_p9: false }],
  ['kids_activity', ['u1', undefined], { shareKidsActivity: true }, {}],
  ['findable_by_name', [' u1 '], { findableByName: false }, { last_known_v1_findable_by_name_u1: false }],
])('%s of %j with the response %j is stored as %j', async (name, owners, received, remembered) => {
  const { kept, state } = setUp(name, owners, received);
  expect(state().position).toBeNull();
  await state().read();
  expect(kept).toEqual(remembered);
});

test('a backend without the name switch hides it and removes its stored value', async () => {
  const { kept, state } = setUp('findable_by_name', ['u1'], {}, { last_known_v1_findable_by_name_u1: true });
  expect(state().position).toBe(true);
  await state().read();
  expect([state().isOffered, kept]).toEqual([false, {}]);
});

test('after a change without a response, the value is read from the backend', async () => {
  const received = { activityVisible: false };
  const lose = () => Promise.reject(new Error('Network Error'));
  const { kept, state } = setUp('activity_visible', ['u1', 'p9'], received, {}, lose);
  await state().move(true);
  expect(state().position).toBe(false);
  received.activityVisible = true;
  await state().move(true);
  expect([state().position, ...Object.values(kept)]).toEqual([true, true]);
});

test('an unconfirmed change is shown, but not stored for the next start', () => {
  const { kept, state } = setUp('activity_visible', ['u1', 'p9'], {}, { last_known_v1_activity_visible_u1_p9: true });
  void state().move(false);
  expect([state().position, ...Object.values(kept)]).toEqual([false, true]);
});
