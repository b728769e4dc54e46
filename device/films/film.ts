import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { tryDecode } from 'hono/utils/url';
import { findProgram } from '../../server/findProgram.mjs';
import { Cookies } from '../cookies';
import { type ExternalResponse, headersForOtherHost } from '../externalHttp';
import type { Mp4Index } from './mp4Index';
import { Playlists, withPlaylistMark } from './playlists/playlists';
import { TrafficMeter } from './traffic';
import type { WholeFile } from './wholeFile';
import type { FilmContents, FilmRequest } from './wire';

/** Base path of URLs for ffmpeg and ffprobe, which send the film's token as proxy credentials, not in the path. */
const PROGRAM_PATH = '/film/own/';
/** Maximum number of paths in `named`, since live playlists keep adding new ones. */
const MAX_NAMED = 300_000;
/** How hosts respond to an expired link, besides sending a page with status 200. */
const EXPIRED_STATUSES = new Set([301, 302, 303, 307, 308, 401, 403, 404, 410]);
/**
 * How long the target of the film's last redirect is used: for the requests of one start or jump, since some add-ons
 * limit how many links they give. Later, it may have become slow.
 */
const KEEP_LINK_MS = 10_000;

const PER_REQUEST_HEADERS = /^(range|accept-encoding|connection|content-length)$/i;

/** Decodes a path for comparisons, since players may percent-encode the same address differently. */
const plain = (path: string) => tryDecode(path, decodeURIComponent);

/**
 * A film that a page has open. Its token gives access to the film's URL and those in its playlists. ffmpeg gets the
 * token through its environment, since other users of the computer can read its arguments.
 */
export class Film {
  /** Null if not installed. Looked up for each film, since it may be installed while Kinzo runs. */
  readonly ffmpeg = findProgram('ffmpeg') as string | null;
  readonly token = randomBytes(18).toString('base64url');
  readonly traffic = new TrafficMeter();
  readonly source: URL;
  readonly headers: Record<string, string>;
  readonly playlists = new Playlists(
    (address, playlist) => {
      this.trustAs(playlist, address);
      return this.allow(address);
    },
    (address, playlist) => {
      this.trustAs(playlist, address);
      return this.allowPrefix(address);
    },
  );
  /** Whether the page expects a playlist. The response may turn out to be another format. */
  readonly expectsPlaylist: boolean;
  readonly isListedAsFilm: boolean;
  readonly isListedAsChannel: boolean;
  /** For a film without a length: whether it is a recording, not a live stream. Undefined until checked. */
  isRecording: boolean | undefined;
  /** Whether a request for the film's own URL has succeeded. False again once its link is refused. */
  hasBegun = false;
  /** Whether a segment has loaded. */
  hasSegments = false;
  readonly openedAt = performance.now();
  /** Whether ffmpeg analyzes less than usual, so that a live channel starts sooner. False once that wasn't enough. */
  isAnalyzedBriefly: boolean;
  /** Reads the contents. Undefined while those of an earlier opening are enough. */
  probe: Promise<FilmContents> | undefined;
  /** From this opening of the film, or from the one before. */
  knownContents: FilmContents | undefined;
  /** The film's first bytes, for `returnsSameStart` to compare. Undefined until enough have arrived. */
  beginning: Buffer | undefined;
  /**
   * The index of an MP4, if it precedes the data. It takes megabytes of a long film, and the browser, ffprobe and (after
   * each seek) ffmpeg need it, so the first of them loads it for all. Resolves to undefined if that one stops earlier.
   */
  index: Promise<Mp4Index | undefined> | undefined;
  /** Result of a test request, for hosts that don't declare whether they support ranges. */
  supportsRanges: Promise<boolean | undefined> | undefined;
  /** Resumable connections to the host. One whose reader pauses is idle, and can be closed to make room for another. */
  readonly connections = new Set<{ isIdle: boolean; isFromBrowser: boolean; close(): void }>();
  /** Local copy of the film, if players need ranges and the host doesn't support them. */
  wholeFile: Promise<WholeFile> | undefined;
  /** Consecutive redirects. */
  redirects = 0;
  /** Total duration of failed retries for subtitle segments, since one was last loaded. */
  lostSubtitlesMs = 0;
  readonly cookies = new Cookies();
  /**
   * Paths of the film itself: of its URL, and of where that redirects. The value is whether the film has loaded from
   * there since the redirect.
   */
  private readonly ownPaths = new Map<string, boolean>();
  /** Target of the last redirect of the film's URL. */
  private link: { path: string; until: number } | undefined;
  /** The hosts that get all headers. */
  private readonly trusted = new Set<string>();
  private readonly sharesHeaders: boolean;
  /** Basic authentication from the film's URL. Only sent to its host. */
  private readonly login: Record<string, string> = {};
  /** What players may request: paths from playlists and redirects, and prefixes of paths built from templates. */
  private readonly named = new Set<string>();
  private readonly namedPrefixes = new Set<string>();
  private readonly ending = new AbortController();
  private readonly processes = new Set<ChildProcess>();

  constructor(
    {
      url,
      headers,
      sharesHeaders = false,
      isPlaylist = false,
      isListedAsFilm = false,
      isListedAsChannel = false,
    }: FilmRequest,
    /** URL of the companion. */
    readonly companion: string,
  ) {
    this.expectsPlaylist = isPlaylist;
    this.isListedAsFilm = isListedAsFilm;
    this.isListedAsChannel = isListedAsChannel;
    this.isAnalyzedBriefly = isListedAsChannel && !isPlaylist;
    this.source = new URL(url);
    this.headers = headers;
    this.sharesHeaders = sharesHeaders;
    this.trusted.add(this.source.host);
    const { username, password } = this.source;
    if (username) {
      const pair = `${decodeURIComponent(username)}:${decodeURIComponent(password)}`;
      this.login.authorization = `Basic ${Buffer.from(pair).toString('base64')}`;
      this.source.username = '';
      this.source.password = '';
    }
    this.ownPaths.set(this.path, false);
  }

  /** Whether the film is known to end, unlike a live channel. */
  get hasEnd(): boolean {
    return this.traffic.hasLength || this.isRecording === true;
  }

  /** Whether the browser plays the film from its host, without ffmpeg. */
  get playsInBrowser(): boolean {
    return [...this.connections].some(({ isFromBrowser }) => isFromBrowser);
  }

  /** Path of the unmodified film. */
  get path(): string {
    return this.pathOf(this.source.href);
  }

  /** Path of the film's playlist, rewritten so that its URLs lead to the companion. */
  get playlistPath(): string {
    return withPlaylistMark(this.path, { variant: 0, start: 0 });
  }

  /** The film's path for ffmpeg. Without the film's URL, since other users can read ffmpeg's arguments. */
  private get programPath(): string {
    const [type = ''] = /\.[a-z\d]{2,5}$/i.exec(this.source.pathname) ?? [];
    return `${PROGRAM_PATH}the-film${type}`;
  }

  programAddress(playlistStart?: number): string {
    const path = this.programPath;
    return (
      this.companion +
      (playlistStart === undefined ? path : withPlaylistMark(path, { variant: 0, start: playlistStart }))
    );
  }

  /** Returns the external URL for a path that ffmpeg requests: the film's, or a segment's, relative to the manifest. */
  addressForProgram(path: string): string {
    if (path === this.programPath) return this.source.href;
    return new URL(path.slice(PROGRAM_PATH.length), this.playlists.manifestAddress ?? this.source).href;
  }

  /** Allows players to request `address`. Returns its path. */
  allow(address: string): string {
    const path = this.pathOf(address);
    const name = plain(path);
    // Moved to the end, since the oldest path is removed first.
    this.named.delete(name);
    this.named.add(name);
    const [oldest = ''] = this.named.size > MAX_NAMED ? this.named : [];
    this.named.delete(oldest);
    return path;
  }

  /** Like `allow`, for URL templates and base URLs: allows all paths with the same prefix. */
  allowPrefix(address: string): string {
    const path = this.pathOf(address);
    const [prefix = ''] = /^[^?$]*(?=\$)|^[^?]*\//.exec(path) ?? [];
    this.namedPrefixes.add(plain(prefix));
    return path;
  }

  isAllowed(address: string): boolean {
    const path = plain(this.pathOf(address));
    if (this.isOwn(address) || this.named.has(path)) return true;
    return [...this.namedPrefixes].some((prefix) => path.startsWith(prefix));
  }

  /** Whether `address` is the film's own, not that of a segment. */
  isOwn(address: string): boolean {
    return this.ownPaths.has(this.pathOf(address));
  }

  /** Credentials of an https film are never sent over http. */
  private isTrusted({ protocol, host }: URL): boolean {
    return this.trusted.has(host) && (protocol === 'https:' || this.source.protocol !== 'https:');
  }

  /** With `sharesHeaders`, trusts the hosts of URLs in a trusted host's playlist. Redirects add no trust. */
  private trustAs(playlist: string, address: string): void {
    if (this.sharesHeaders && this.isTrusted(new URL(playlist))) this.trusted.add(new URL(address).host);
  }

  /** Headers for a request to `address`, without credentials if its host isn't trusted. */
  headersFor(address: string): Record<string, string> {
    const url = new URL(address);
    const isOwnHost = url.host === this.source.host;
    const headers = this.isTrusted(url)
      ? { ...(isOwnHost && this.login), ...this.headers }
      : headersForOtherHost(this.headers);
    return Object.fromEntries(
      Object.entries(headers).filter(
        ([name]) => !PER_REQUEST_HEADERS.test(name) && (isOwnHost || name.toLowerCase() !== 'host'),
      ),
    );
  }

  /** `address` is where the film's own URL redirects. */
  addRedirect(address: string): void {
    const path = this.pathOf(address);
    this.ownPaths.set(path, false);
    this.link = { path, until: performance.now() + KEEP_LINK_MS };
  }

  /** Path of the last redirect's target, if the film has loaded from there. Undefined for live channels. */
  get linkPath(): string | undefined {
    const { path = '', until = 0 } = this.link ?? {};
    return this.hasEnd && this.ownPaths.get(path) && performance.now() < until ? path : undefined;
  }

  /** Lets the next request go to the film's URL, which may redirect to a link that works. */
  dropLink(): void {
    this.link = undefined;
    this.hasBegun = false;
  }

  /** The film has loaded from `address`. */
  noteLoaded(address: string): void {
    this.hasBegun = true;
    const path = this.pathOf(address);
    if (path !== this.path) this.ownPaths.set(path, true);
  }

  /**
   * Whether a link to which the film's URL has redirected no longer works. That URL may redirect to a new one now. False
   * for a link that has never worked, so that a dead film isn't requested forever.
   */
  hasExpired(address: string, { status, headers }: ExternalResponse): boolean {
    // The film or playlist itself may be labelled as a page, too.
    const isPage = (type = '') => /^text\/html/i.test(type);
    const isReplaced = status < 300 && isPage(headers['content-type']) && !isPage(this.traffic.contentType);
    return this.ownPaths.get(this.pathOf(address)) === true && (isReplaced || EXPIRED_STATUSES.has(status));
  }

  closeIdle(): void {
    for (const { isIdle, close } of this.connections) if (isIdle) close();
  }

  /** Aborted when the film is closed. */
  get ended(): AbortSignal {
    return this.ending.signal;
  }

  /** The companion's path for an external URL of this film. */
  pathOf(address: string): string {
    const { protocol, host, pathname, search } = new URL(address);
    return `/film/${this.token}/${protocol.slice(0, -1)}/${host || 'local'}${pathname}${search}`;
  }

  /** Removes the companion's URLs from a program's output. */
  withoutAddresses(text: string): string {
    return text.replace(/\bhttp:\/\/[^\s'"]*[^\s'":]/g, (address) =>
      address.includes(this.token) ? 'the film' : address,
    );
  }

  /** Starts a program without a shell, and kills it when the film is closed. */
  run(program: string, args: string[], pipes: number): ChildProcess {
    // With the companion as proxy, requests to other hosts arrive here too and are refused. Existing variables are
    // removed in upper case as well: Windows ignores case, and would pass on HTTP_PROXY.
    const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^(http|no)_proxy$/i.test(name)));
    const child = spawn(program, args, {
      env: { ...env, http_proxy: this.companion.replace('://', `://film:${this.token}@`) },
      stdio: ['ignore', ...Array.from({ length: pipes }, () => 'pipe' as const)],
      windowsHide: true,
    });
    this.processes.add(child);
    child.once('close', () => this.processes.delete(child));
    child.once('error', () => this.processes.delete(child));
    if (this.ended.aborted) child.kill('SIGKILL');
    return child;
  }

  end(): void {
    this.ending.abort();
    for (const child of this.processes) child.kill('SIGKILL');
  }
}
