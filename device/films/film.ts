import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { tryDecode } from 'hono/utils/url';
import { findProgram } from '../../server/findProgram.mjs';
import { headersForOtherHost } from '../externalHttp';
import { Playlists, withMark } from './playlists/playlists';
import { TrafficMeter } from './traffic';
import type { WholeFile } from './wholeFile';
import type { FilmContents, FilmRequest } from './wire';

/** Behind it the companion hands out the film of whichever program asks. */
const PROGRAM_PATH = '/film/own/';
/** Live playlists name new addresses all the time. */
const MOST_NAMED = 300_000;

const OF_EACH_REQUEST = /^(range|accept-encoding|connection|content-length)$/i;

/** Players write the same address with other characters escaped. */
const plain = (path: string) => tryDecode(path, decodeURIComponent);

/**
 * A film that a page has open. Its token opens the film's own address and what its playlists name, and nothing else.
 * Programs get it through their environment, since every user of the computer can list their arguments.
 */
export class Film {
  /** Null where there is none. Each film looks for it anew: it may be installed while Kinzo runs. */
  readonly ffmpeg = findProgram('ffmpeg') as string | null;
  readonly token = randomBytes(18).toString('base64url');
  readonly traffic = new TrafficMeter();
  readonly source: URL;
  readonly headers: Record<string, string>;
  readonly playlists = new Playlists(
    (address, playlist) => {
      this.trustAs(playlist, address);
      return this.open(address);
    },
    (address, playlist) => {
      this.trustAs(playlist, address);
      return this.openBeside(address);
    },
  );
  /** Whether the page expects a playlist. The host's answer decides. */
  readonly expectsPlaylist: boolean;
  readonly isListedAsFilm: boolean;
  /** Of a film without a length: whether it is no live event after all. Undefined until somebody has looked. */
  isRecording: boolean | undefined;
  /** Whether the host has sent anything of the film itself. */
  hasBegun = false;
  contents: Promise<FilmContents> | undefined;
  /** They are those of an earlier opening. */
  hasKeptContents = false;
  /** The film's first bytes, once there are enough to know it by. */
  beginning: Buffer | undefined;
  /** Whether the host sends parts, where it does not say so itself. */
  supportsRanges: Promise<boolean | undefined> | undefined;
  /** Those that can be taken up again where they stood. From an idle one nobody reads at the moment. */
  readonly connections = new Set<{ isIdle: boolean; close(): void }>();
  /** Where the host sends no parts, but its players need them. */
  wholeFile: Promise<WholeFile> | undefined;
  /** How often in a row we have been sent on. */
  redirects = 0;
  /** The paths of the film itself: its own address, and where its host has sent us from there. */
  private readonly ownPaths = new Set<string>();
  /** The hosts that get all headers. */
  private readonly trusted = new Set<string>();
  private readonly sharesHeaders: boolean;
  /** From the film's own address, and for its host alone. */
  private readonly login: Record<string, string> = {};
  /** The paths that playlists and redirects have named, and the beginnings of those that players put together. */
  private readonly named = new Set<string>();
  private readonly beginnings = new Set<string>();
  private readonly ending = new AbortController();
  private readonly processes = new Set<ChildProcess>();

  constructor(
    { url, headers, sharesHeaders = false, isPlaylist = false, isListedAsFilm = false }: FilmRequest,
    /** Where this companion listens. */
    readonly companion: string,
  ) {
    this.expectsPlaylist = isPlaylist;
    this.isListedAsFilm = isListedAsFilm;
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
    this.ownPaths.add(this.path);
  }

  /** Whether the host's own doings tell it from a channel, which could go on for ever. */
  get hasEnd(): boolean {
    return this.traffic.hasLength || this.isRecording === true;
  }

  /** Where the film's bytes are handed out as they come. */
  get path(): string {
    return this.pathOf(this.source.href);
  }

  /** Where the film is handed out as a rewritten playlist. */
  get playlistPath(): string {
    return withMark(this.path, { variant: 0, start: 0 });
  }

  /** What a program that `run` starts calls the film. It tells nobody where the film comes from. */
  private get programPath(): string {
    const [type = ''] = /\.[a-z\d]{2,5}$/i.exec(this.source.pathname) ?? [];
    return `${PROGRAM_PATH}the-film${type}`;
  }

  programAddress(playlistStart?: number): string {
    const path = this.programPath;
    return this.companion + (playlistStart === undefined ? path : withMark(path, { variant: 0, start: playlistStart }));
  }

  /** What a program means that asks for the film, or for a part that a manifest names by its place beside itself. */
  addressForProgram(path: string): string {
    if (path === this.programPath) return this.source.href;
    return new URL(path.slice(PROGRAM_PATH.length), this.playlists.manifestAddress ?? this.source).href;
  }

  /** Lets the film's players ask for an address. Answers the path. */
  open(address: string): string {
    const path = this.pathOf(address);
    const name = plain(path);
    // What was named last stands last.
    this.named.delete(name);
    this.named.add(name);
    const [oldest = ''] = this.named.size > MOST_NAMED ? this.named : [];
    this.named.delete(oldest);
    return path;
  }

  /** Like `open`, for an address that may be a template, or the base of others. */
  openBeside(address: string): string {
    const path = this.pathOf(address);
    const [beginning = ''] = /^[^?$]*(?=\$)|^[^?]*\//.exec(path) ?? [];
    this.beginnings.add(plain(beginning));
    return path;
  }

  isOpen(address: string): boolean {
    const path = plain(this.pathOf(address));
    if (this.isOwn(address) || this.named.has(path)) return true;
    return [...this.beginnings].some((beginning) => path.startsWith(beginning));
  }

  /** Whether an address is that of the film, and not of a part that a playlist names. */
  isOwn(address: string): boolean {
    return this.ownPaths.has(this.pathOf(address));
  }

  /** Never in the clear when the film's own address is encrypted. */
  private isTrusted({ protocol, host }: URL): boolean {
    return this.trusted.has(host) && (protocol === 'https:' || this.source.protocol !== 'https:');
  }

  /** Where a redirect leads is not trusted, and neither is what a playlist from there names. */
  private trustAs(playlist: string, address: string): void {
    if (this.sharesHeaders && this.isTrusted(new URL(playlist))) this.trusted.add(new URL(address).host);
  }

  /** The film's headers for one of its parts, without those that each request sets for itself. */
  headersFor(address: string): Record<string, string> {
    const url = new URL(address);
    const isOwnHost = url.host === this.source.host;
    const headers = this.isTrusted(url)
      ? { ...(isOwnHost && this.login), ...this.headers }
      : headersForOtherHost(this.headers);
    return Object.fromEntries(
      Object.entries(headers).filter(
        ([name]) => !OF_EACH_REQUEST.test(name) && (isOwnHost || name.toLowerCase() !== 'host'),
      ),
    );
  }

  /** The film's host has sent us on. */
  movedTo(address: string): void {
    this.ownPaths.add(this.pathOf(address));
  }

  closeIdle(): void {
    for (const { isIdle, close } of this.connections) if (isIdle) close();
  }

  /** Aborted when the film ends. */
  get ended(): AbortSignal {
    return this.ending.signal;
  }

  /** The path under which the companion hands out an outside address for this film. */
  pathOf(address: string): string {
    const { protocol, host, pathname, search } = new URL(address);
    return `/film/${this.token}/${protocol.slice(0, -1)}/${host || 'local'}${pathname}${search}`;
  }

  /** What a program says about the film, without the addresses under which it reads it here. */
  withoutAddresses(text: string): string {
    return text.replace(/\bhttp:\/\/[^\s'"]*[^\s'":]/g, (address) =>
      address.includes(this.token) ? 'the film' : address,
    );
  }

  /** Starts a program that ends with the film at the latest. It gets its arguments as they are, through no shell. */
  run(program: string, args: string[], pipes: number): ChildProcess {
    // With the companion as its proxy, a request for any other host comes here too, and is refused. Windows takes names in
    // capitals for the same ones, and of two it hands on the one in capitals.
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
