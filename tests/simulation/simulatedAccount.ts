import type { Clock } from '#/core/clock';
import type { ApiClient, ApiEnvelope, ApiRequestOptions } from '#/core/requests/apiClient';
import { RequestFailure } from '#/core/requests/requestClient';
import { clientTime, parseTime } from '../../backend/clock';
import { checked } from '../../backend/http/body';
import { HttpError } from '../../backend/http/httpError';
import { parseCount } from '../../backend/http/query';
import { createStore } from '../../backend/store/store';
import { type Addons, createAddons } from '../../backend/sync/addons';
import { createChanges, type Writer } from '../../backend/sync/changes';
import { createDismissals, type Dismissals } from '../../backend/sync/dismissals';
import { createHistory, type History } from '../../backend/sync/history';
import { createLibrary, type Library } from '../../backend/sync/library';
import type { LiveSockets } from '../../backend/sync/liveSockets';
import { createSettings, type Settings } from '../../backend/sync/settings';
import { AddonList, EpisodeMarks, HistorySave, LibraryPush, SettingsPush } from '../../backend/sync/syncBodies';
import { createSyncReads } from '../../backend/sync/syncReads';

interface Call {
  writer: Writer;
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
    'GET /sync/snapshot': ({ writer, profileId }) => reads.snapshot(writer, profileId),
    'GET /sync/revisions': ({ writer, profileId, query }) =>
      reads.revisions(writer, profileId, parseCount(query.afterRevision), PAGE_SIZE),
    'GET /sync/changes': ({ writer, profileId, query }) => reads.changes(writer, profileId, query.since),
    'POST /sync/library': ({ writer, profileId, body }) =>
      library.push(writer, profileId, checked(LibraryPush, body).library),
    'DELETE /user/library/': ({ writer, profileId, id, body }) =>
      library.remove(writer, profileId, id, parseTime(body.clientUpdatedAt)),
    'PATCH /user/library/watchlist': ({ writer, profileId, id, body }) =>
      library.setMark(writer, profileId, id, 'watchlist', body.value === true, parseTime(body.clientUpdatedAt)),
    'PATCH /user/library/watched': ({ writer, profileId, id, body }) => {
      library.setMark(writer, profileId, id, 'watched', false, parseTime(body.clientUpdatedAt));
      history.unwatchMovie(writer, profileId, id, madeAt(body));
    },
    'POST /user/history': ({ writer, profileId, body }) => {
      const outcome = history.save(writer, profileId, checked(HistorySave, body));
      return 'ignoredReason' in outcome
        ? { ignored: true, ignoredReason: outcome.ignoredReason }
        : { data: outcome.row };
    },
    'POST /user/history/mark': ({ writer, profileId, body }) =>
      history.mark(writer, profileId, checked(EpisodeMarks, body), madeAt(body)),
    'DELETE /user/history': ({ writer, profileId, body }) => history.clear(writer, profileId, madeAt(body)),
    'DELETE /user/history/': ({ writer, profileId, id, query, body }) =>
      history.delete(writer, profileId, {
        imdbId: id,
        season: parseCount(query.season),
        episode: parseCount(query.episode),
        isMark: body.isMark === true,
        at: madeAt(body),
      }),
    'GET /sync/settings': ({ profileId }) => ({ data: { settings: settings.get(profileId) } }),
    'POST /sync/settings': ({ writer, profileId, body }) =>
      settings.push(writer, profileId, checked(SettingsPush, body)),
    'GET /sync/addons': ({ writer }) => addons.read(writer.accountId),
    'PUT /sync/addons': ({ writer, body }) => ({
      data: { applied: addons.replace(writer, checked(AddonList, body).addons, body.readAt) },
    }),
    'DELETE /sync/addons': ({ writer, body }) => ({
      data: { applied: addons.replace(writer, [], body.readAt) },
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
    const result = call({ writer: { accountId: 'account', deviceId }, profileId, id, query, body: sent });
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
