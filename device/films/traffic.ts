import type { FilmFailure, FilmTraffic } from './wire';

const WINDOW_MS = 2000;

/** Counts what comes in for one film. */
export class TrafficMeter {
  private readonly opened = performance.now();
  private recent: { at: number; bytes: number }[] = [];
  private bytes = 0;
  private firstAt: number | undefined;
  private lastAt: number | undefined;
  contentType: string | undefined;
  hasLength = false;
  private failed: { address: string; failure: FilmFailure; at: number } | undefined;

  add(bytes: number): void {
    const now = performance.now();
    this.firstAt ??= now;
    this.lastAt = now;
    this.bytes += bytes;
    const newest = this.recent.at(-1);
    // Tens of chunks a millisecond come from a fast host; a tenth of a second is as fine as anyone looks.
    if (newest && now - newest.at < 100) newest.bytes += bytes;
    else this.recent.push({ at: now, bytes });
    while (this.recent[0] && now - this.recent[0].at > WINDOW_MS) this.recent.shift();
  }

  fail(address: string, failure: FilmFailure): void {
    this.failed = { address, failure, at: performance.now() };
  }

  /** What is answered well in the end has not failed. */
  answered(address: string): void {
    if (this.failed?.address === address) this.failed = undefined;
  }

  /** Whether nothing has come in any more since the last failure. */
  get isCutOff(): boolean {
    return this.failed !== undefined && (this.lastAt ?? 0) <= this.failed.at;
  }

  now(): FilmTraffic {
    const now = performance.now();
    const recent = this.recent.filter((part) => now - part.at <= WINDOW_MS);
    const sum = recent.reduce((total, part) => total + part.bytes, 0);
    const span = Math.min(WINDOW_MS, Math.max(250, now - (this.firstAt ?? now)));
    return {
      bytes: this.bytes,
      rate: Math.round((sum * 1000) / span),
      ...(this.firstAt === undefined ? {} : { firstByteMs: Math.round(this.firstAt - this.opened) }),
      ...(this.lastAt === undefined ? {} : { lastByteAgoMs: Math.round(now - this.lastAt) }),
      ...(this.contentType === undefined ? {} : { contentType: this.contentType }),
      ...(this.hasLength ? { hasLength: true } : {}),
      ...(this.failed === undefined ? {} : { failure: this.failed.failure }),
    };
  }
}
