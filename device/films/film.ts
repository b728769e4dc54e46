import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { TrafficMeter } from './traffic';
import type { FilmContents, FilmRequest } from './wire';

/**
 * A film that a page has open. Its token opens its own bytes and nothing else of the companion: it stands in the
 * arguments of ffmpeg, which every user of the computer can list.
 */
export class Film {
  readonly token = randomBytes(18).toString('base64url');
  readonly traffic = new TrafficMeter();
  readonly source: URL;
  readonly headers: Record<string, string>;
  contents: Promise<FilmContents> | undefined;
  private readonly ending = new AbortController();
  private readonly processes = new Set<ChildProcess>();

  constructor({ url, headers }: FilmRequest) {
    this.source = new URL(url);
    this.headers = { ...headers };
    const { username, password } = this.source;
    if (username) {
      const pair = `${decodeURIComponent(username)}:${decodeURIComponent(password)}`;
      this.headers.authorization ??= `Basic ${Buffer.from(pair).toString('base64')}`;
      this.source.username = '';
      this.source.password = '';
    }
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

  /** Starts a program that ends with the film at the latest. It gets its arguments as they are, through no shell. */
  run(program: string, args: string[], pipes: number): ChildProcess {
    const child = spawn(program, args, {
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
