import type { FilmFailure, FilmTraffic } from './wire';

const WINDOW_MS = 2000;

/** Measures the download of one film. */
export class TrafficMeter {
  private readonly opened = performance.now();
  private recent: { at: number; bytes: number }[] = [];
  private bytes = 0;
  private firstAt: number | undefined;
  private lastAt: number | undefined;
  /** Requests that wait for data from the host. */
  private readonly waiting = new Set<object>();
  private waitedMs = 0;
  private waitingSince = 0;
  contentType: string | undefined;
  hasLength = false;
  private failed: { address: string; failure: FilmFailure; at: number } | undefined;

  add(bytes: number): void {
    const now = performance.now();
    this.firstAt ??= now;
    this.lastAt = now;
    this.bytes += bytes;
    const newest = this.recent.at(-1);
    // Merges chunks that arrive within 100 ms, since a fast host sends tens of them per millisecond.
    if (newest && now - newest.at < 100) newest.bytes += bytes;
    else this.recent.push({ at: now, bytes });
    while (this.recent[0] && now - this.recent[0].at > WINDOW_MS) this.recent.shift();
  }

  /** Counts the time until `stopWaiting` as waiting for the host. */
  startWaiting(request: object): void {
    if (this.waiting.size === 0) this.waitingSince = performance.now();
    this.waiting.add(request);
  }

  /** Called when data has arrived for `request`, or when the request has ended. */
  stopWaiting(request: object): void {
    if (this.waiting.delete(request) && this.waiting.size === 0) this.waitedMs += performance.now() - this.waitingSince;
  }

  fail(address: string, failure: FilmFailure): void {
    this.failed = { address, failure, at: performance.now() };
  }

  /** Clears the last failure once a retry of `address` has succeeded. */
  succeed(address: string): void {
    if (this.failed?.address === address) this.failed = undefined;
  }

  /** Whether no data has arrived since the last failure. */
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
      waitedMs: Math.round(this.waitedMs + (this.waiting.size > 0 ? now - this.waitingSince : 0)),
      rate: Math.round((sum * 1000) / span),
      firstByteMs: this.firstAt && Math.round(this.firstAt - this.opened),
      lastByteAgoMs: this.lastAt && Math.round(now - this.lastAt),
      contentType: this.contentType,
      hasLength: this.hasLength,
      failure: this.failed?.failure,
    };
  }
}
