import { createHash, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { buildCatalog, type Flavor, type Item, idOf } from './catalog';

/** Properties of a server that tests change with POST /test/set. */
export interface Switches {
  version: string;
  isSetUp: boolean;
  /** "off" drops every connection, "silent" never responds, "html" always responds with a web page. */
  condition: 'up' | 'off' | 'silent' | 'html' | 'starting';
  /** Redirects every request to this origin. */
  redirectTo: string | null;
  hasQuickConnect: boolean;
  /** The language of the default audio track. */
  usualVoice: 'eng' | 'fre';
  /** Films have an image-based subtitle, which is their default. */
  showsPictureSubtitle: boolean;
  /** Lists contain a collection in place of its films and series. */
  groupsFilms: boolean;
  canPlayDirectly: boolean;
  /** Transcoding. "stuck" never sends the first segment. */
  conversion: 'works' | 'stuck' | 'none';
  /** All items play the two-minute test card, which is rendered within a second. */
  playsTestCard: boolean;
  /** Number of films in the library "Archive". */
  extraFilms: number;
  /** Ports that drop every connection. The server's other ports work. */
  closedPorts: number[];
}

export interface Session {
  userId: string;
  deviceId: string;
}

export interface WatchState {
  isPlayed: boolean;
  positionTicks: number;
  lastPlayedAt: number;
}

export interface QuickConnectRequest {
  secret: string;
  code: string;
  deviceId: string;
  expiresAt: number;
  userId?: string;
}

export interface LoggedRequest {
  method: string;
  port: number;
  path: string;
  query: Record<string, string>;
  body: Record<string, unknown> | null;
  /** 0 until there is a response. */
  status: number;
}

interface Kept {
  /** By the hash of the token. */
  sessions: Record<string, Session>;
  /** By user id and item id. */
  watched: Record<string, WatchState>;
}

const hashOf = (token: string) => createHash('sha256').update(token).digest('hex');

const firstSwitches = (flavor: Flavor): Switches => ({
  version: flavor === 'jellyfin' ? '12.3.0' : '4.9.1.0',
  isSetUp: true,
  condition: 'up',
  redirectTo: null,
  hasQuickConnect: true,
  usualVoice: 'eng',
  showsPictureSubtitle: false,
  groupsFilms: false,
  canPlayDirectly: true,
  conversion: 'works',
  playsTestCard: false,
  extraFilms: 0,
  closedPorts: [],
});

export const SAMPLE_PASSWORD = process.env.SAMPLE_SERVER_PASSWORD || 'popcorn';

/** The state of one server. Sessions and watched marks are saved in `file`. */
export class ServerState {
  readonly id: string;
  readonly name: string;
  readonly users: { id: string; name: string; password: string }[];
  /** Set once the server is listening. Discovery returns the first one. */
  addresses: string[] = [];
  switches: Switches;
  quickConnects: QuickConnectRequest[] = [];
  log: LoggedRequest[] = [];
  private kept: Kept = { sessions: {}, watched: {} };
  private catalog?: { key: string; items: Map<string, Item> };

  constructor(
    readonly flavor: Flavor,
    private readonly file?: string,
  ) {
    this.id = hashOf(flavor).slice(0, 32);
    this.name = flavor === 'jellyfin' ? 'Living Room' : 'Basement';
    this.users = Object.entries({ Ada: SAMPLE_PASSWORD, Guest: '' }).map(([name, password]) => ({
      id: idOf('jellyfin', `${flavor}:${name}`),
      name,
      password,
    }));
    this.switches = firstSwitches(flavor);
    if (file && existsSync(file)) this.kept = JSON.parse(readFileSync(file, 'utf8'));
  }

  get items(): Map<string, Item> {
    const { extraFilms } = this.switches;
    const key = `${new Date().toDateString()}:${extraFilms}`;
    if (this.catalog?.key !== key) this.catalog = { key, items: buildCatalog(this.flavor, Date.now(), extraFilms) };
    return this.catalog.items;
  }

  sessionOf(token: string): Session | undefined {
    return this.kept.sessions[hashOf(token)];
  }

  /** A user has one token per device, so a new sign-in ends the earlier session. */
  startSession(session: Session): string {
    const token = randomBytes(16).toString('hex');
    this.endSessions(({ userId, deviceId }) => userId === session.userId && deviceId === session.deviceId);
    this.kept.sessions[hashOf(token)] = session;
    this.save();
    return token;
  }

  endSessions(isEnded: (session: Session) => boolean): void {
    this.kept.sessions = Object.fromEntries(Object.entries(this.kept.sessions).filter(([, one]) => !isEnded(one)));
    this.save();
  }

  watched(userId: string, itemId: string): WatchState | undefined {
    return this.kept.watched[`${userId}:${itemId}`];
  }

  setWatched(userId: string, itemId: string, change: Partial<WatchState>): void {
    const before = this.watched(userId, itemId) ?? { isPlayed: false, positionTicks: 0 };
    this.kept.watched[`${userId}:${itemId}`] = { ...before, lastPlayedAt: Date.now(), ...change };
    this.save();
  }

  reset(): void {
    this.switches = firstSwitches(this.flavor);
    this.quickConnects = [];
    this.log = [];
    this.kept = { sessions: {}, watched: {} };
  }

  private save(): void {
    if (!this.file) return;
    writeFileSync(`${this.file}.new`, JSON.stringify(this.kept));
    renameSync(`${this.file}.new`, this.file);
  }
}
