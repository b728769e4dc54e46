import type { Clock } from '#/core/clock';
import type { ApiClient, ApiEnvelope, ApiRequestOptions } from '#/core/requests/apiClient';
import { RequestFailure } from '#/core/requests/requestClient';
import { clientTime, parseTime } from '../../backend/clock';
import { checked } from '../../backend/http/body';
import { HttpError } from '../../backend/http/httpError';
import { parseCount } from '../../backend/http/query';
import { createStore } from '../../backend/store/store';
import { type Addons, createAddons } from '../../backend/sync/addons';
import { type ChangeOrigin, createChanges } from '../../backend/sync/changes';
import { createDismissals, type Dismissals } from '../../backend/sync/dismissals';
import { createHistory, type History } from '../../backend/sync/history';
import { createLibrary, type Library } from '../../backend/sync/library';
import type { LiveSockets } from '../../backend/sync/liveSockets';
import { createSettings, type Settings } from '../../backend/sync/settings';
import { AddonList, EpisodeMarks, HistorySave, LibraryPush, SettingsPush } from '../../backend/sync/syncBodies';
import { createSyncReads } from '../../backend/sync/syncReads';

interface Call {
  origin: ChangeOrigin;
  profileId: string;
  /** The title's id from the path. */
  id: string;
  query: Record<string, string>;
  body: Record<string, unknown>;
}

/** Handles the app's requests, and gives tests access to the stored data. */
export interface SimulatedAccount {
  respond(deviceId: string, request: SimulatedRequest): SimulatedResponse;
  library: Pick<Library, 'list' | 'get'>;
  history: Pick<History, 'list' | 'get'>;
  dismissals: Pick<Dismissals, 'list'>;
  settings: Pick<Settings, 'get'>;
  addons: Pick<Addons, 'list' | 'get'>;
}

/** Small, so that changes often take several pages. */
const PAGE_SIZE = 4;

/** The real backend's library and history, without a server. */
export function createSimulatedAccount(clock: Clock, emit: LiveSockets['send']): SimulatedAccount {
  const store = createStore();
  const changes = createChanges(store, clock, { send: emit } as LiveSockets);
  const dismissals = createDismissals(store, clock, changes);
  const library = createLibrary(store, clock, changes, dismissals);
  const history = createHistory(store, clock, changes, dismissals);
  const settings = createSettings(store, changes);
  const profiles = { get: () => null, list: () => [] } as never;
  const addons = createAddons(store, clock, changes, profiles);
  const reads = createSyncReads({ clock, changes, library, history, profiles, settings, addons });
  const madeAt = ({ clientUpdatedAt }: Record<string, unknown>) => clientTime(clock, clientUpdatedAt);

  const calls: Record<string, (call: Call) => unknown> = {
    'GET /sync/snapshot': ({ origin, profileId }) => reads.snapshot(origin, profileId),
    'GET /sync/revisions': ({ origin, profileId, query }) =>
      reads.revisions(origin, profileId, parseCount(query.afterRevision), PAGE_SIZE),
    'GET /sync/changes': ({ origin, profileId, query }) => reads.changes(origin, profileId, query.since),
    'POST /sync/library': ({ origin, profileId, body }) =>
      library.push(origin, profileId, checked(LibraryPush, body).library),
    'DELETE /user/library/': ({ origin, profileId, id, body }) =>
      library.remove(origin, profileId, id, parseTime(body.clientUpdatedAt)),
    'PATCH /user/library/watchlist': ({ origin, profileId, id, body }) =>
      library.setMark(origin, profileId, id, 'watchlist', body.value === true, parseTime(body.clientUpdatedAt)),
    'PATCH /user/library/watched': ({ origin, profileId, id, body }) => {
      library.setMark(origin, profileId, id, 'watched', false, parseTime(body.clientUpdatedAt));
      history.unwatchMovie(origin, profileId, id, madeAt(body));
    },
    'POST /user/history': ({ origin, profileId, body }) => {
      const outcome = history.save(origin, profileId, checked(HistorySave, body));
      return 'ignoredReason' in outcome
        ? { ignored: true, ignoredReason: outcome.ignoredReason }
        : { data: outcome.row };
    },
    'POST /user/history/mark': ({ origin, profileId, body }) =>
      history.mark(origin, profileId, checked(EpisodeMarks, body), madeAt(body)),
    'DELETE /user/history': ({ origin, profileId, body }) => history.clear(origin, profileId, madeAt(body)),
    'DELETE /user/history/': ({ origin, profileId, id, query, body }) =>
      history.delete(origin, profileId, {
        imdbId: id,
        season: parseCount(query.season),
        episode: parseCount(query.episode),
        isMark: body.isMark === true,
        at: madeAt(body),
      }),
    'GET /sync/settings': ({ profileId }) => ({ data: { settings: settings.get(profileId) } }),
    'POST /sync/settings': ({ origin, profileId, body }) =>
      settings.push(origin, profileId, checked(SettingsPush, body)),
    'GET /sync/addons': ({ origin }) => addons.read(origin.accountId),
    'PUT /sync/addons': ({ origin, body }) => ({
      data: { applied: addons.replace(origin, checked(AddonList, body).addons, body.readAt) },
    }),
    'DELETE /sync/addons': ({ origin, body }) => ({
      data: { applied: addons.replace(origin, [], body.readAt) },
    }),
    'GET /user/continue-watching/dismissals': ({ profileId }) => ({
      data: { dismissals: dismissals.list(profileId) },
    }),
  };

  /** Throws if the request is refused. */
  function respond(deviceId: string, { method, path, body, options }: SimulatedRequest): SimulatedResponse {
    const [, family = '', id = '', rest = ''] = /^(\/user\/\w+\/)(tt\d+)\/?(\w*)$/.exec(path) ?? [];
    const call = calls[`${method} ${id ? family + rest : path}`];
    if (!call) throw new Error(`The simulated account has no ${method} ${path}`);
    const query = JSON.parse(JSON.stringify(options.params ?? {}));
    const sent: Record<string, unknown> = JSON.parse(JSON.stringify(body ?? options.data ?? {}));
    const profileId = String(sent.profileId ?? query.profileId ?? options.headers?.['X-Profile-Id']);
    const result = call({ origin: { accountId: 'account', deviceId }, profileId, id, query, body: sent });
    return { date: new Date(clock.now()).toUTCString(), data: { success: true, ...(result as object) } };
  }

  return { respond, library, history, dismissals, settings, addons };
}

export interface SimulatedRequest {
  method: string;
  path: string;
  body: unknown;
  options: ApiRequestOptions;
}

export interface SimulatedResponse {
  date: string;
  data: ApiEnvelope;
}

/** The app's `ApiClient`, with a simulated transport. */
export function createSimulatedClient(send: (request: SimulatedRequest) => Promise<SimulatedResponse>): ApiClient {
  const ask = async (method: string, path: string, body: unknown, options: ApiRequestOptions = {}) => {
    const { date, data } = await send({ method, path, body, options });
    return { status: 200, headers: { date }, data };
  };
  const withBody =
    (method: string) =>
    (path: string, body?: unknown, options?: ApiRequestOptions): Promise<never> =>
      ask(method, path, body, options) as Promise<never>;
  const withoutBody = (method: string) => (path: string, options?: ApiRequestOptions) =>
    withBody(method)(path, undefined, options);
  return {
    get: withoutBody('GET'),
    delete: withoutBody('DELETE'),
    post: withBody('POST'),
    put: withBody('PUT'),
    patch: withBody('PATCH'),
    getText: withoutBody('GET'),
  };
}

export function failureOf(error: unknown): RequestFailure {
  const request = { method: '', baseURL: '', url: '' };
  if (!(error instanceof HttpError)) return new RequestFailure('ERR_NETWORK', 'Network Error', request);
  const failure = new RequestFailure('ERR_BAD_STATUS', error.message, request);
  failure.response = { status: error.status, headers: {}, data: error.body };
  return failure;
}
