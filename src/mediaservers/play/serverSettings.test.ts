import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { systemClock } from '#/core/clock';
import { createMediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { createStorage } from '#/core/storage';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import { createFilmStore } from '../../../samples/films/filmStore';
import { PICTURES_FOLDER } from '../../../samples/pictures';
import { startSampleServers } from '../../../samples/servers/servers';
import { SAMPLE_PASSWORD, type Switches } from '../../../samples/servers/state';
import { directHttp } from '../../../tests/support/directHttp';
import { DIRECT_PLAY_PROFILE } from '../client/deviceProfile';
import { createMediaServerRegistry } from '../registry/mediaServerRegistry';
import { createServerPlays } from './serverPlay';
import { streamOptionsOfItem } from './serverSources';

// Tests how the app copes with settings that a server's owner may choose. The sample server behaves like the real ones.

const folder = mkdtempSync(join(tmpdir(), 'kinzo-server-settings-'));
const servers = await startSampleServers({ films: createFilmStore({ folder, pictures: PICTURES_FOLDER }) });
const [address = ''] = servers.addresses.jellyfin;
beforeEach(servers.reset);
afterAll(() => {
  servers.stop();
  rmSync(folder, { recursive: true, force: true });
});

async function turn<Result>(control: string, body: object = {}): Promise<Result> {
  const response = await fetch(`${address}/test/${control}`, { method: 'POST', body: JSON.stringify(body) });
  return (await response.json()) as Result;
}

async function link(switches: Partial<Switches> = {}) {
  await turn('set', switches);
  const storage = createStorage(createMemoryStore());
  const secrets = createMediaServerSecrets(createMemorySecureStore(), storage);
  const registry = createMediaServerRegistry({
    secrets,
    storage,
    http: directHttp,
    now: Date.now,
    breadcrumb() {},
    capabilities: async () => ({ profile: DIRECT_PLAY_PROFILE, dolbyVision: false }),
  });
  const auth = await registry.linkClient('jellyfin', address, 'one').authenticateByName('Ada', SAMPLE_PASSWORD);
  const { serverId, token, userId } = auth;
  const entry: MediaServerEntry = { id: 'e', type: 'jellyfin', name: 'Den', address, serverId, userName: 'Ada' };
  await registry.setMediaServerSecret('p', 'e', { token, userId, deviceId: 'one' });
  const client = (await registry.clientFor('p', entry))!;
  return { entry, client, signIn: () => registry.store.getState().signIns['p|e'] };
}

test('approving a code while Quick Connect is off does not end the sign-in', async () => {
  const { client, signIn } = await link({ hasQuickConnect: false });
  await expect(client.quickConnectAuthorize('123456')).rejects.toThrow('FORBIDDEN');
  expect(signIn()).toBe('signedIn');
  await turn('revoke');
  await expect(client.quickConnectAuthorize('123456')).rejects.toThrow('AUTH_REQUIRED');
  expect(signIn()).toBe('rejected');
});

test.each([
  [undefined, undefined, 2],
  ['fr', undefined, 2],
  ['en', undefined, 1],
  ['fr', 'audio:eng', 1],
  ['en', 'audio:jpn', 1],
])(
  'with audio in %s, and %s chosen last, a conversion has audio track %i and no subtitle',
  async (language, saved, audio) => {
    const switches = { usualVoice: 'fre', showsPictureSubtitle: true, canPlayDirectly: false } as const;
    const { entry, client } = await link(switches);
    const { id } = await turn<{ id: string }>('item', { name: 'Neon Harbor' });
    const [offered] = (await streamOptionsOfItem(client, entry, id, language)).options;
    const option = await createServerPlays(async () => client, systemClock).withSavedAudio(offered!, saved);
    expect(option.mediaServer).toMatchObject({ method: 'transcode', audioStreamIndex: audio });
    expect(option.mediaServer).not.toHaveProperty('subtitleStreamIndex');
    const asked = new URL(option.url).searchParams;
    expect([asked.get('AudioStreamIndex'), asked.get('SubtitleStreamIndex')]).toEqual([String(audio), null]);
  },
);

test('an unconverted file has the preferred audio track, in case it has to be converted later', async () => {
  const { entry, client } = await link({ usualVoice: 'fre' });
  const { id } = await turn<{ id: string }>('item', { name: 'Neon Harbor' });
  const [option] = (await streamOptionsOfItem(client, entry, id, 'en')).options;
  expect(option?.mediaServer).toMatchObject({ method: 'direct', preferredAudioIndex: 1 });
  const { withSavedAudio } = createServerPlays(async () => client, systemClock);
  expect((await withSavedAudio(option!, 'audio:fre')).mediaServer).toMatchObject({ preferredAudioIndex: 2 });
});

test('films and series are listed even if the server groups them into collections', async () => {
  const { client } = await link();
  const counts = () =>
    Promise.all(['Movie', 'Series'].map(async (type) => (await client.items({ types: [type] })).total));
  const all = await counts();
  await turn('set', { groupsFilms: true });
  expect(await counts()).toEqual(all);
});
