import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import type { HostClass } from '#/core/servers/hostClass';
import type { MediaServerSecret } from '#/core/servers/mediaServerSecrets';
import { MAX_MEDIA_SERVERS, type MediaServerEntry, type MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { MediaServerError, statusOf } from '../../client/mediaServerError';
import type { MediaServerAuth, ServerPublicUser } from '../../client/serverSession';
import { HandoffRouteMissing, type OwnHandoff } from '../../handoff/mediaServerHandoff';
import { TooManyServersError } from '../../registry/serverLinks';
import { classifyHost } from '../../rules/serverAddresses';
import { findLinkedEntry } from '../../rules/serverStatus';
import { MS_TEXT, quickConnectProblem } from '../../rules/serverTexts';
import {
  type HandoffRequester,
  httpStatusOf,
  type SignInClient,
  waitForHandoff,
  waitForQuickConnect,
} from './approvalWaits';
import { type AddressServices, checkAddress, type FoundServer } from './checkAddress';

export interface SignInTarget extends FoundServer {
  client: SignInClient;
  hasQuickConnect: boolean;
  /** The users that Emby lists for signing in. */
  users: ServerPublicUser[];
}

interface LinkState {
  /** Null on the first step, while the address is entered. */
  server: SignInTarget | null;
  waiting: { kind: 'quick'; code: string } | { kind: 'handoff'; expiresAt: number } | null;
  busy: 'address' | 'password' | 'quick' | 'handoff' | null;
  error: string | undefined;
  offersHandoff: boolean;
}

export interface LinkServices extends AddressServices {
  clock: Clock;
  handoff: HandoffRequester;
  deviceName: string;
  newId(): string;
  linkClient(flavor: MediaServerFlavor, address: string, deviceId: string): SignInClient;
  entries(): readonly MediaServerEntry[];
  saveLink(entry: MediaServerEntry, secret: MediaServerSecret): Promise<void>;
  /** Asks the user whether to continue with an unencrypted address. */
  confirmPlainHttp(): Promise<boolean>;
  onLinked(entryId: string): void;
  /** Without an account, no other device can approve the sign-in. */
  hasAccount(): boolean;
  /** Stays visible after the card has closed. */
  showToast(text: string): void;
}

/** Unencrypted addresses that the user has accepted. The question isn't repeated until the app restarts. */
const acceptedPlainAddresses = new Set<string>();

/** A local name ranks after an IP address, since some devices at home can't resolve it. */
const DISTANCE_FROM_HOME: Record<HostClass, number> = { private: 0, localName: 1, vpn: 2, public: 2 };
const distanceFromHome = (address: string) => DISTANCE_FROM_HOME[classifyHost(address).class];

/**
 * The addresses of an entry after signing in. `distanceFromHome` decides whether a new address becomes the home address
 * or the one for outside. The other address stays, since the account's other devices may need it.
 */
function addressesAfter(
  { address, reachedAt }: FoundServer,
  linked: MediaServerEntry | undefined,
): Pick<MediaServerEntry, 'address' | 'awayAddress'> {
  if (!linked) return { address };
  const known = [linked.address, ...(linked.awayAddress ? [linked.awayAddress] : [])];
  if (known.includes(reachedAt)) return linked;
  const [home = address, away] = known.toSorted((one, other) => distanceFromHome(one) - distanceFromHome(other));
  const isNearer = (one: string, other: string) => distanceFromHome(one) < distanceFromHome(other);
  if (isNearer(home, address) && !(away && isNearer(address, away))) return { address: home, awayAddress: reachedAt };
  const awayAddress = away ?? (isNearer(address, home) ? home : undefined);
  return { address, ...(awayAddress && { awayAddress }) };
}

export type LinkStore = ReturnType<typeof createLinkStore>;

/** Links a server, or signs in to `entry` again. Only one attempt runs at a time, and a cancelled one has no effect. */
export function createLinkStore(
  target: { flavor: MediaServerFlavor; entry?: MediaServerEntry },
  services: LinkServices,
) {
  const { flavor, entry } = target;
  const { clock, handoff, report } = services;
  const deviceId = services.newId();
  /** Whether another device can approve the sign-in. On Jellyfin, this needs Quick Connect. */
  const offersHandoff = (server: SignInTarget | null) =>
    !!entry &&
    services.hasAccount() &&
    handoff.handoffAvailable(flavor) &&
    (flavor === 'emby' || !!server?.hasQuickConnect);
  const store = createStore<LinkState>(() => ({
    server: null,
    waiting: null,
    busy: null,
    error: undefined,
    offersHandoff: false,
  }));
  let generation = 0;
  let openRequest: OwnHandoff | undefined;

  /** `work` returns an error message, or undefined on success. */
  async function attempt(busy: LinkState['busy'], work: (isCurrent: () => boolean) => Promise<string | undefined>) {
    if (store.getState().busy) return;
    const own = ++generation;
    store.setState({ busy, error: undefined });
    const error = await work(() => own === generation);
    if (own !== generation) return;
    store.setState(({ server }) => ({ busy: null, waiting: null, error, offersHandoff: offersHandoff(server) }));
  }

  function cancelRequest(): void {
    if (openRequest) void handoff.cancelHandoff(openRequest);
    openRequest = undefined;
  }

  function cancel(): void {
    generation++;
    cancelRequest();
    store.setState({ busy: null, waiting: null });
  }

  async function save(server: SignInTarget, auth: MediaServerAuth, isCurrent: () => boolean, typedName = '') {
    if (!isCurrent()) return undefined;
    const { token, userId } = auth;
    const who = { serverId: auth.serverId || server.serverId, userId, userName: auth.userName || typedName };
    const entries = services.entries();
    const linked = entry ? (entries.find(({ id }) => id === entry.id) ?? entry) : findLinkedEntry(entries, who);
    const id = linked?.id ?? services.newId();
    const where = { ...addressesAfter(server, linked), name: server.serverName };
    try {
      await services.saveLink({ ...linked, id, type: flavor, ...where, ...who }, { token, userId, deviceId });
    } catch (error) {
      if (error instanceof TooManyServersError)
        return t('A profile can have {count} servers. Unlink one to connect another.', { count: MAX_MEDIA_SERVERS });
      throw error;
    }
    if (isCurrent()) services.onLinked(id);
    return undefined;
  }

  async function mayUse({ address, away }: FoundServer): Promise<boolean> {
    const plain = [address, away ?? address].filter(
      (one) => classifyHost(one).needsHttpNote && !acceptedPlainAddresses.has(one),
    );
    if (plain.length > 0 && !(await services.confirmPlainHttp())) return false;
    for (const one of plain) acceptedPlainAddresses.add(one);
    return true;
  }

  const startQuickConnect = (server: SignInTarget) =>
    attempt('quick', async (isCurrent) => {
      const { client } = server;
      let step: 'initiate' | 'connect' = 'initiate';
      try {
        const { secret, code } = await client.quickConnectInitiate();
        if (!isCurrent()) return undefined;
        step = 'connect';
        store.setState({ waiting: { kind: 'quick', code } });
        const auth = await waitForQuickConnect(secret, { client, clock, isCurrent });
        if (auth) return await save(server, auth, isCurrent);
        if (isCurrent()) report('signin', 'EXPIRED', 'step=quick_connect');
        return MS_TEXT.quickConnectExpired;
      } catch (error) {
        report('signin', error, step === 'initiate' ? 'step=quick_connect_start' : 'step=quick_connect');
        return quickConnectProblem(step, httpStatusOf(error));
      }
    });

  async function continueWith(addressText: string): Promise<void> {
    let reached: SignInTarget | undefined;
    await attempt('address', async (isCurrent) => {
      const found = await checkAddress(addressText, target, services);
      if ('problem' in found) return found.problem;
      if (!isCurrent() || !(await mayUse(found))) return undefined;
      const client = services.linkClient(flavor, found.reachedAt, deviceId);
      const [hasQuickConnect, users] = await Promise.all([
        client.quickConnectEnabled(),
        // Without the list, the user has to type the name.
        flavor === 'emby' ? client.publicUsers().catch(() => []) : [],
      ]);
      if (!isCurrent()) return undefined;
      reached = { ...found, client, hasQuickConnect, users };
      store.setState({ server: reached });
      return undefined;
    });
    if (entry && reached?.hasQuickConnect && !offersHandoff(reached)) await startQuickConnect(reached);
  }

  const signInByPassword = (server: SignInTarget, userName: string, password: string) =>
    attempt('password', async (isCurrent) => {
      const name = userName.trim();
      if (!name) return t('Enter your user name.');
      try {
        return await save(server, await server.client.authenticateByName(name, password), isCurrent, name);
      } catch (error) {
        report('signin', error, 'step=password');
        const status = statusOf(error);
        if (status === 'AUTH_REQUIRED' || status === 'FORBIDDEN') return MS_TEXT.wrongPassword;
        return status === 'STARTING' ? MS_TEXT.starting : MS_TEXT.nothingAnswers;
      }
    });

  const startHandoff = (server: SignInTarget) =>
    attempt('handoff', async (isCurrent) => {
      if (!entry) return undefined;
      const { client } = server;
      try {
        const quick = flavor === 'jellyfin' ? await client.quickConnectInitiate() : undefined;
        if (!isCurrent()) return undefined;
        const request = await handoff.createHandoffRequest(entry, services.deviceName, quick?.code);
        if (!isCurrent()) return void handoff.cancelHandoff(request);
        openRequest = request;
        store.setState({ waiting: { kind: 'handoff', expiresAt: request.expiresAt } });
        const asked = { request, entry, secret: quick?.secret };
        const auth = await waitForHandoff(asked, handoff, { client, clock, isCurrent });
        if (!isCurrent()) return undefined;
        if (auth) {
          openRequest = undefined;
          const problem = await save(server, auth, isCurrent, entry.userName);
          if (!problem) services.showToast(t('Signed in.'));
          return problem;
        }
        report('handoff', 'NOT_APPROVED', 'step=wait');
        return t('Not approved. Try again or sign in another way.');
      } catch (error) {
        if (error instanceof HandoffRouteMissing) return undefined;
        report('handoff', error, 'step=start');
        return error instanceof MediaServerError
          ? quickConnectProblem('initiate', error.http)
          : t('Not approved. Try again or sign in another way.');
      } finally {
        if (isCurrent()) cancelRequest();
      }
    });

  function changeAddress(): void {
    cancel();
    store.setState({ server: null, error: undefined });
  }

  return { store, continueWith, signInByPassword, startQuickConnect, startHandoff, cancel, changeAddress };
}
