import { randomUUID } from 'node:crypto';
import { io, type Socket } from 'socket.io-client';

// biome-ignore lint/suspicious/noExplicitAny: tests read the expected fields of a response without declaring them
type Fields = Record<string, any>;

interface BackendResponse {
  status: number;
  headers: Headers;
  /** Parsed JSON, or text if the body isn't JSON. */
  body: Fields;
}

interface SeenRequest {
  method: string;
  path: string;
  status: number;
  profileId: string | null;
  deviceId: string | null;
}

interface Session {
  user: { id: string; email: string; username: string; emailVerified: boolean };
  tokens: { accessToken: string; refreshToken: string };
}

/** A signed-in device of an account, without the app. Its changes are sent to the account's other devices. */
export interface AccountDevice extends Session {
  email: string;
  password: string;
  deviceId: string;
  /** Sent with each request. Initially the main profile. */
  profileId: string;
  /** Doesn't throw on an error status. */
  call(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<BackendResponse>;
  /** Like `call`, but throws on an error status and returns the body. */
  request(method: string, path: string, body?: unknown): Promise<Fields>;
  /** Opens a socket and waits until it is connected. */
  connect(kind?: 'sync' | 'party', onRetry?: () => void): Promise<Socket>;
  /** Signs in on another device. */
  addDevice(): Promise<AccountDevice>;
}

export type BackendClient = ReturnType<typeof backendClient>;

/** A client for the account backend and its test controls, which backend/testControls.ts describes. */
export function backendClient(address: string) {
  async function call(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
    const response = await fetch(address + path, {
      method,
      headers: { 'Content-Type': 'application/json', ...headers },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    const text = await response.text();
    let parsed: Fields;
    try {
      parsed = JSON.parse(text || '{}');
    } catch {
      parsed = { text };
    }
    return { status: response.status, headers: response.headers, body: parsed };
  }

  function checked(what: string, { status, body }: BackendResponse): Fields {
    if (status >= 300) throw new Error(`${what} was answered ${status}: ${JSON.stringify(body)}`);
    return body;
  }

  const control = async (method: string, path: string, body?: unknown): Promise<Fields> =>
    checked(path, await call(method, `/test/${path}`, body)).data;

  async function device(email: string, password: string, session: Session): Promise<AccountDevice> {
    const deviceId = `test-${randomUUID()}`;
    const sockets: Socket[] = [];
    const self: AccountDevice = {
      ...session,
      email,
      password,
      deviceId,
      profileId: '',
      call: (method, path, body, headers) =>
        call(method, path, body, {
          Authorization: `Bearer ${self.tokens.accessToken}`,
          'X-Device-Id': deviceId,
          ...(self.profileId && { 'X-Profile-Id': self.profileId }),
          ...headers,
        }),
      request: async (method, path, body) => checked(`${method} ${path}`, await self.call(method, path, body)),
      async connect(kind = 'sync', onRetry = () => {}) {
        const socket = io(address, {
          forceNew: true,
          auth: (give) =>
            give({ token: self.tokens.accessToken, platform: 'mobile', ...(kind === 'sync' && { deviceId }) }),
        });
        sockets.push(socket);
        socket.io.on('reconnect_attempt', onRetry);
        await new Promise<void>((resolve) => socket.once('connect', resolve));
        return socket;
      },
      addDevice: () => signIn(email, password),
    };
    const { profiles } = await self.request('GET', '/profiles');
    self.profileId = profiles[0]?.id ?? '';
    return self;
  }

  async function signIn(email: string, password: string): Promise<AccountDevice> {
    const response = await call('POST', '/auth/login', { email, password });
    return device(email, password, checked('Signing in', response).data);
  }

  /** By default, the account has one profile and a confirmed email address. */
  async function createAccount(
    options: { email?: string; username?: string; password?: string; profileName?: string; confirmed?: boolean } = {},
  ): Promise<AccountDevice> {
    const name = `u${randomUUID().slice(0, 8)}`;
    const { email = `${name}@example.org`, username = name, password = 'Password1', confirmed = true } = options;
    const { profileName = 'Main' } = options;
    const details = { email, username, password, profileName, uiLanguage: 'en' };
    const response = await call('POST', '/auth/register', details);
    const made = await device(email, password, checked('Registering', response).data);
    if (confirmed) await made.request('POST', '/auth/verify-email', { code: await lastCode(email) });
    return made;
  }

  async function lastCode(email: string): Promise<string> {
    const mails = (await control('GET', `emails?to=${encodeURIComponent(email)}`)) as { code: string }[];
    return mails.at(-1)?.code ?? '';
  }

  return {
    address,
    call,
    createAccount,
    signIn,
    /** The latest code that was emailed to an address. */
    lastCode,
    planResponse: (plan: {
      path: string;
      method?: string;
      holding?: string;
      status?: number;
      body?: unknown;
      retryAfter?: number | string;
      delayMs?: number;
      times?: number;
    }) => control('POST', 'answers', plan),
    requests: async () => (await control('GET', 'requests')) as SeenRequest[],
    emit: (email: string, event: string, payload: unknown) =>
      control('POST', 'sockets/emit', { email, event, payload }),
    endSessions: (email: string) => control('POST', 'sessions/end', { email }),
    advanceClock: (advanceMs: number) => control('POST', 'clock', { advanceMs }),
    setAppInfo: (info: { season?: unknown; geo?: unknown; update?: Fields }) => control('POST', 'facts', info),
    telemetry: async () => (await control('GET', 'telemetry')) as { kind: string; body: Fields }[],
    feedback: async () => (await control('GET', 'feedback')) as Fields[],
    answerFeedback: (id: string, decision: Fields) => control('POST', `feedback/${id}`, decision),
    reset: () => control('POST', 'reset'),
  };
}
