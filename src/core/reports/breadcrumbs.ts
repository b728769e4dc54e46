const BREADCRUMB_CAPACITY = 24;
export const BREADCRUMB_SEPARATOR = ' · ';
export const FEEDBACK_TRAIL_MAX = 20;

const safeToken = (value: string): string => {
  const token = value.toLowerCase();
  return /^[a-z\d_]{1,24}$/.test(token) ? token : 'other';
};

const safeCount = (value: number): number => (Number.isFinite(value) && value > 0 ? Math.floor(value) : 0);

/** The latest steps of a playback attempt, as short tokens without titles or addresses. */
export class PlaybackBreadcrumbs {
  private ring: string[] = [];
  private count = 0;

  constructor(readonly capacity = BREADCRUMB_CAPACITY) {}

  private drop(token: string): void {
    this.ring[this.count % this.capacity] = token;
    this.count += 1;
  }

  playPressed(kind: string): void {
    this.drop(`play(${safeToken(kind)})`);
  }

  /** `position` counts from 1, in the order of the add-ons. */
  addonStreams(position: number, outcome: 'ok' | 'fail', count: number, reason = 'error'): void {
    const streams = safeCount(count);
    const result = outcome === 'fail' ? `fail(${safeToken(reason)})` : streams === 0 ? 'empty' : `ok ${streams}`;
    this.drop(`addon#${safeCount(position)} ${result}`);
  }

  streamsFound(streams: number, answered: number, total: number): void {
    this.drop(`streams ${safeCount(streams)} from ${safeCount(answered)}/${safeCount(total)}`);
  }

  endedWithoutPlaying(type: string): void {
    this.drop(`ended(${safeToken(type)})`);
  }

  /** Chosen by the app. `index` counts from 0. */
  sourcePicked(index: number, total: number): void {
    this.drop(`pick ${index}/${total}`);
  }

  /** Chosen by the user. */
  sourceChosen(index: number, total: number): void {
    this.drop(`chose ${index}/${total}`);
  }

  otherEngineChosen(engine: string): void {
    this.drop(`chose-engine ${engine}`);
  }

  engineChosen(engine: string, phase: string): void {
    this.drop(`${engine}(${phase})`);
  }

  firstFrame(milliseconds: number): void {
    this.drop(`frame ${Math.round(milliseconds)}ms`);
  }

  playbackFailed(type: string, code?: string | number | null): void {
    this.drop(code === undefined || code === null || code === '' ? `fail ${type}` : `fail ${type} ${code}`);
  }

  rotationRequested(reason: string): void {
    this.drop(`rotate?(${reason})`);
  }

  unplayableSource(reason: string): void {
    this.drop(`unplayable(${reason})`);
  }

  deadLinkPicker(): void {
    this.drop('picker:dead');
  }

  gaveUp(reason: string): void {
    this.drop(`gave-up:${safeToken(reason.replaceAll('-', '_')).replaceAll('_', '-')}`);
  }

  subtitlePick(text: string): void {
    this.drop(text);
  }

  /** Accepts only a route and a status word. Other text might reveal the server's address. */
  mediaServer(text: string): void {
    if (/^media_server:[\w/.-]+:[A-Z_]+$/.test(text)) this.drop(text);
  }

  outcome(text: string): void {
    this.drop(text);
  }

  reset(): void {
    this.ring = [];
    this.count = 0;
  }

  /** Oldest first. */
  snapshot(): string {
    const oldest = this.count > this.capacity ? this.count % this.capacity : 0;
    return [...this.ring.slice(oldest), ...this.ring.slice(0, oldest)].join(BREADCRUMB_SEPARATOR);
  }
}

/** The steps from pressing Play until a source is chosen. */
export const attemptBreadcrumbs = new PlaybackBreadcrumbs();
/** The steps after a source was chosen. */
export const sessionBreadcrumbs = new PlaybackBreadcrumbs();

export function startPlayAttempt(kind: string): void {
  attemptBreadcrumbs.reset();
  sessionBreadcrumbs.reset();
  attemptBreadcrumbs.playPressed(kind);
}

/** The latest screens and playback steps, newest last. `addonSummary` is always the last entry. */
export function feedbackTrail(
  screens: readonly string[],
  attempt: string,
  playback: string,
  addonSummary?: string,
  maximum = FEEDBACK_TRAIL_MAX,
): string[] {
  const entries = [...screens, ...attempt.split(BREADCRUMB_SEPARATOR), ...playback.split(BREADCRUMB_SEPARATOR)]
    .map((entry) => entry.trim())
    .filter(Boolean);
  const summary = addonSummary?.trim();
  const room = summary ? maximum - 1 : maximum;
  return [...(room > 0 ? entries.slice(-room) : []), ...(summary ? [summary] : [])];
}

/** Tracks whether playback recovers from a failure. */
export class PlaybackRecovery {
  private firstFailure: string | null = null;
  private sent = false;

  failed(type: string | null | undefined): void {
    this.firstFailure ??= type || null;
  }

  /** Returns the first failure, which playback has now recovered from. Further calls return null. */
  frameRendered(): string | null {
    if (!this.firstFailure || this.sent) return null;
    this.sent = true;
    return this.firstFailure;
  }

  reset(): void {
    this.firstFailure = null;
    this.sent = false;
  }
}
