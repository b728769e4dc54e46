/*
 * Runs both simulated servers in this process and checks them over HTTP, through Jellyfin's SDK
 * where it has a method and with plain fetch elsewhere. All tests share the two servers, and the
 * reset before each test drops sessions, switches and watched marks, so each test signs in anew.
 * The film store works in a temporary folder that is deleted at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Jellyfin } from '@jellyfin/sdk';
import * as sdk from '@jellyfin/sdk/lib/utils/api';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { createFilmStore } from '../films/filmStore';
import { PICTURES_FOLDER } from '../pictures';
import { startSampleServers } from './servers';
import { SAMPLE_PASSWORD } from './state';

const folder = mkdtempSync(join(tmpdir(), 'kinzo-servers-'));
/**
 * Started at the top level and not in a hook, because the test.each tables below read the
 * addresses while the tests are being collected. Leaving out `home` gives free ports, test
 * controls and no saved state.
 */
const servers = await startSampleServers({ films: createFilmStore({ folder, pictures: PICTURES_FOLDER }) });
const [jellyfin, emby] = [servers.addresses.jellyfin[0]!, servers.addresses.emby[0]!];
beforeEach(servers.reset);
// The servers stop first, so that they no longer use the folder when it is deleted.
afterAll(() => {
  servers.stop();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Changes only the switches it is given. The next reset restores them.
 */
const set = (address: string, switches: object) =>
  fetch(`${address}/test/set`, { method: 'POST', body: JSON.stringify(switches) });

/**
 * The device matters because a user has one session per device: signing in again with the same one
 * ends the earlier session.
 */
function apiOf(address: string, device = 'one') {
  const info = { clientInfo: { name: 'Test', version: '1' }, deviceInfo: { name: device, id: device } };
  const api = new Jellyfin(info).createApi(address);
  // Otherwise axios would follow proxy settings from the environment, and requests to this
  // computer could go to the proxy.
  api.axiosInstance.defaults.proxy = false;
  return api;
}

/**
 * Signs in as "ada" although the user is "Ada", which also checks that case is ignored.
 */
async function signIn(address: string) {
  const api = apiOf(address);
  const authenticateUserByName = { Username: 'ada', Pw: SAMPLE_PASSWORD };
  const { data } = await sdk.getAuthenticationApi(api).authenticateUserByName({ authenticateUserByName });
  api.update({ accessToken: data.AccessToken! });
  // An absolute URL as `path` replaces the address, so this also takes the playlist entries
  // resolved further down.
  const get = (path: string) => fetch(new URL(path, address), { headers: { authorization: api.authorizationHeader } });
  return { api, get, userId: data.User!.Id! };
}

test("Jellyfin's own SDK signs in, browses and reports", async () => {
  const { api, userId } = await signIn(jellyfin);
  const library = sdk.getLibraryApi(api);
  const views = (await sdk.getUserViewApi(api).getUserViews({ userId })).data.Items!;
  const parentId = views.find((view) => view.CollectionType === 'tvshows')!.Id;
  const found = await library.getItems({
    parentId,
    recursive: true,
    includeItemTypes: ['Movie', 'Series'],
    sortBy: ['SortName'],
    fields: ['ProviderIds'],
    limit: 1,
  });
  const [series] = found.data.Items!;
  // The limit of 1 applies to the items sent, while the total still counts all matches.
  expect(found.data.TotalRecordCount).toBeGreaterThan(10);
  expect(series!.ProviderIds!.Imdb).toMatch(/^tt/);
  const [first, second] = (await sdk.getShowApi(api).getEpisodes({ seriesId: series!.Id!, season: 1 })).data.Items!;

  const session = sdk.getSessionApi(api);
  // Jellyfin counts 10,000,000 ticks per second, so this is a position of 60 seconds.
  await session.reportPlaybackProgress({ playbackProgressInfo: { ItemId: first!.Id, PositionTicks: 600_000_000 } });
  expect((await library.getResumeItems({ userId })).data.Items).toMatchObject([
    { Id: first!.Id, UserData: { PlaybackPositionTicks: 600_000_000 } },
  ]);
  // Stopping at the full running time marks the episode as played, so the next one moves up.
  await session.reportPlaybackStopped({ playbackStopInfo: { ItemId: first!.Id, PositionTicks: first!.RunTimeTicks } });
  expect((await sdk.getShowApi(api).getNextUp({ userId })).data.Items).toMatchObject([{ Id: second!.Id }]);
  expect((await sdk.getUserDataApi(api).markUnplayedItem({ itemId: first!.Id! })).data.Played).toBe(false);

  // A function, because the same request is sent again after the version changes.
  const segments = () => sdk.getMediaSegmentApi(api).getItemSegments({ itemId: first!.Id! });
  expect((await segments()).data.Items!.map((segment) => segment.Type)).toEqual(['Intro', 'Outro']);
  await set(jellyfin, { version: '10.9.11' });
  await expect(segments()).rejects.toMatchObject({ status: 404 });
});

test('a Quick Connect code signs in only once it is approved', async () => {
  // A device other than the approving one, so that the two sign-ins don't end each other's
  // session.
  const asker = sdk.getAuthenticationApi(apiOf(jellyfin, 'two'));
  const { Secret, Code } = (await asker.initiateQuickConnect()).data;
  const finish = () => asker.authenticateWithQuickConnect({ quickConnectDto: { Secret: Secret! } });
  await expect(finish()).rejects.toMatchObject({ status: 404 });
  // The code signs in whoever approved it, here Ada.
  await sdk.getAuthenticationApi((await signIn(jellyfin)).api).authorizeQuickConnect({ code: Code! });
  expect((await finish()).data.User!.Name).toBe('Ada');
});

test.each([
  ['Jellyfin', jellyfin, 401],
  ['Emby', emby, 200],
])("%s and Emby's names for the token and the provider filter", async (_, address, status) => {
  const { api, get, userId } = await signIn(address);
  const user = `${address}/Users/${userId}`;
  const responses = await Promise.all([
    fetch(user, { headers: { 'x-emby-authorization': api.authorizationHeader } }),
    fetch(user, { headers: { 'x-emby-token': api.accessToken } }),
    fetch(`${user}?api_key=${api.accessToken}`),
  ]);
  expect(responses.map((response) => response.status)).toEqual([status, status, status]);
  const items = address === emby ? `/emby/Users/${userId}/Items` : '/Items';
  // Emby applies this filter and finds one film. Jellyfin must not, so its count differs from 1.
  const filtered = await (await get(`${items}?Recursive=true&AnyProviderIdEquals=imdb.tt9910001`)).json();
  expect(filtered.TotalRecordCount === 1).toBe(address === emby);
});

test.each([
  ['Jellyfin', jellyfin, 'Trickplay/320/1.jpg', 'ffd8ff'],
  ['Emby', emby, 'index.bif', '894249460d0a1a0a000000000c000000'],
])(
  '%s sends film, playlists, segments, subtitles and previews, each only with a token',
  async (_, address, preview, firstBytes) => {
    const { api, get, userId } = await signIn(address);
    const items = address === emby ? `/Users/${userId}/Items` : '/Items';
    const itemId = (await (await get(`${items}?Recursive=true&searchTerm=holiday`)).json()).Items[0].Id;
    const info = await sdk
      .getMediaInfoApi(api)
      .getPostedPlaybackInfo({ itemId, playbackInfoDto: { EnableDirectPlay: false } });
    const source = info.data.MediaSources![0]!;
    // Removes the token from a URL that carries it, so that the request without a header really
    // has none.
    const withoutKey = (path: string) => path.replace(/[?&]api_?key=\w+/i, '');
    // Returns the first playlist line that isn't a tag or comment, resolved against the playlist's
    // own URL. Applied to the master playlist it gives the main one, and applied to that, the
    // first segment.
    const entryOf = async (path: string) => {
      const line = (await (await get(path)).text()).split('\n').find((text) => !text.startsWith('#'));
      return new URL(line!, new URL(path, address)).href;
    };
    const master = withoutKey(source.TranscodingUrl!);
    const main = await entryOf(master);
    const subtitle = withoutKey(source.MediaStreams!.at(-1)!.DeliveryUrl!);
    const previews = `/Videos/${itemId}/${preview}`;
    const film = `/Videos/${itemId}/stream.mp4?static=true`;
    for (const path of [film, master, main, await entryOf(main), subtitle, previews]) {
      // Requests each path with the token and then without it. The path is the message, so a
      // failure shows which one it was.
      expect([(await get(path)).status, (await fetch(new URL(path, address))).status], path).toEqual([200, 401]);
    }
    expect(Buffer.from(await (await get(previews)).arrayBuffer()).toString('hex')).toMatch(RegExp(`^${firstBytes}`));
    // Images are the exception: they need no token.
    expect((await fetch(`${address}/Items/${itemId}/Images/Primary`)).status).toBe(200);
  },
);
