import type { Flavor } from '../samples/servers/catalog';
import { type LoggedRequest, SAMPLE_PASSWORD, type Switches, type WatchState } from '../samples/servers/state';

export type SampleServer = Awaited<ReturnType<typeof sampleServer>>;

/** One of the worker's two sample media servers. Items are found by name: "Neon Harbor", "Small Hours 1x2". */
export async function sampleServer(world: { samples: string }, flavor: Flavor) {
  const all: Record<Flavor, string[]> = await (await fetch(`${world.samples}/servers.json`)).json();
  const [address = '', learnedAddress] = all[flavor];
  async function post<Result>(path: string, body: object = {}, headers = {}): Promise<Result> {
    const request = { headers: { 'content-type': 'application/json', ...headers }, body: JSON.stringify(body) };
    const response = await fetch(address + path, { method: 'POST', ...request });
    if (!response.ok) throw new Error(`${path} answered ${response.status}`);
    return response.json();
  }
  return {
    flavor,
    name: flavor === 'jellyfin' ? 'Living Room' : 'Basement',
    address,
    /** Emby's second address, which the app learns from the server. Undefined for Jellyfin. */
    learnedAddress,
    userName: 'Ada',
    password: SAMPLE_PASSWORD,
    set: (switches: Partial<Switches>) => post('/test/set', switches),
    /** Plans responses for paths with this prefix. */
    next: (response: { path: string; status?: number; body?: unknown; delayMs?: number; times?: number }) =>
      post('/test/next', response),
    log: () => post<LoggedRequest[]>('/test/log'),
    revokeTokens: () => post('/test/revoke'),
    approveCode: (code: string) => post('/test/approve', { code }),
    item: (name: string) => post<{ id: string } & Partial<WatchState>>('/test/item', { name }),
    watch: (name: string, seconds: number | 'all') => post('/test/watch', { name, seconds }),
    /** Signs in without the app. */
    async signIn(deviceId: string) {
      const authorization = `MediaBrowser Client="Test", Device="Test", DeviceId="${deviceId}", Version="1"`;
      type SignInResponse = { AccessToken: string; ServerId: string; User: { Id: string } };
      const body = { Username: 'Ada', Pw: SAMPLE_PASSWORD };
      const result = await post<SignInResponse>('/Users/AuthenticateByName', body, { authorization });
      return { token: result.AccessToken, userId: result.User.Id, serverId: result.ServerId, deviceId };
    },
  };
}
