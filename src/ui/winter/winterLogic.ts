import type { SeasonalSetting } from '#/core/settings/values/seasonalSetting';
import type { PaletteColors } from '#/ui/theme/palettes';

/** Replaces the colours of every theme while the winter look is on. */
export const WINTER_PALETTE: PaletteColors = {
  background0: '#0a120f',
  background1: '#0f1d17',
  surface0: '#12201a',
  surface1: '#182a22',
  surface2: '#21382d',
  primary: '#ef5350',
  secondary: '#3fbf7f',
  onPrimary: '#22060a',
  focus: '#f2c46b',
};

export interface WinterSeason {
  id: string;
  /** First and last day as YYYY-MM-DD in UTC, both inclusive. */
  start: string;
  end: string;
  /** IMDb ids of titles for the season. */
  picks: string[];
}

const DAY_MS = 86_400_000;
const MAX_PICKS = 40;

function isDay(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false;
  const time = Date.parse(`${value}T00:00:00Z`);
  return !Number.isNaN(time) && utcDay(time) === value;
}

const utcDay = (time: number): string => new Date(time).toISOString().slice(0, 10);

export function parseSeason(value: unknown): WinterSeason | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  const { id, start, end, picks } = value as Record<string, unknown>;
  if (typeof id !== 'string' || !/^[a-z0-9-]{1,40}$/.test(id)) return null;
  if (!isDay(start) || !isDay(end) || end < start) return null;
  const isPick = (pick: unknown): pick is string => typeof pick === 'string' && /^tt\d{1,10}$/.test(pick);
  return { id, start, end, picks: Array.isArray(picks) ? picks.filter(isPick).slice(0, MAX_PICKS) : [] };
}

/** The UTC day of the device's clock, or of the server's when the device is more than a day off. */
export function seasonToday(now: number, serverDate: string | null): string {
  const server = serverDate === null ? Number.NaN : Date.parse(serverDate);
  return utcDay(Math.abs(server - now) > DAY_MS ? server : now);
}

export function seasonActive(season: WinterSeason | null, day: string): boolean {
  return season !== null && season.start <= day && day <= season.end;
}

interface WinterDecision {
  render: boolean;
  /** New value for the profile's `seasonal` setting; null if it stays. */
  write: SeasonalSetting | null;
  toast: boolean;
}

/**
 * Each season switches the look on once for every profile. After that, the profile's own choice for this season
 * applies. `mayDecide` is false for guests, and until the account's settings have loaded.
 */
export function winterDecision(
  season: WinterSeason | null,
  today: string,
  stored: SeasonalSetting | null | undefined,
  mayDecide: boolean,
): WinterDecision {
  if (!season || !seasonActive(season, today) || !mayDecide) return { render: false, write: null, toast: false };
  if (stored?.id === season.id) return { render: stored.state === 'on', write: null, toast: false };
  return { render: true, write: { id: season.id, state: 'on' }, toast: true };
}

/**
 * Whether the settings stored on the device switch the winter look on. Used until the account's settings have loaded
 * and `winterDecision` may decide.
 */
export function pickerWinter(
  season: WinterSeason | null,
  today: string,
  stored: SeasonalSetting | null | undefined,
): boolean {
  return seasonActive(season, today) && stored?.id === season?.id && stored?.state === 'on';
}

export function seasonalAfterWinterPick(season: WinterSeason | null): SeasonalSetting | null {
  return season && { id: season.id, state: 'on' };
}

/** The new `seasonal` setting after the user chose an ordinary theme, which ends the winter look for this season. */
export function seasonalAfterThemePick(render: boolean, season: WinterSeason | null): SeasonalSetting | null {
  return render && season ? { id: season.id, state: 'off' } : null;
}

export function snowOn(
  render: boolean,
  seasonSnow: boolean | undefined,
  reducedMotion: boolean,
  enabled = true,
): boolean {
  return render && seasonSnow !== false && !reducedMotion && enabled;
}

/** Hashes three small numbers to 31 bits, the same on every device. */
function snowMotionHash(a: number, b: number, c: number): number {
  let hash = Math.imul(a, 0x9e3779b1) ^ Math.imul(b, 0x165667b1) ^ Math.imul(c, 0x27d4eb2f);
  hash = Math.imul(hash ^ (hash >>> 15), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return (hash ^ (hash >>> 16)) & 0x7fffffff;
}

interface SnowMotion {
  speed: number;
  swayPeriod: number;
  swayAmp: number;
  phase: number;
}

function snowFlakeMotion(a: number, b: number, c: number): SnowMotion {
  const hash = snowMotionHash(a, b, c);
  const u = (Math.floor(hash / 1000) % 1000) / 1000;
  const v = (Math.floor(hash / 1_000_000) % 1000) / 1000;
  return {
    speed: 0.7 + (0.6 * (hash % 1000)) / 1000,
    swayPeriod: 0.75 + 0.5 * u,
    swayAmp: 0.5 + v,
    phase: 0.37 * v + 0.63 * u,
  };
}

export interface SnowDepth {
  id: 'mid' | 'near';
  /** Seed that gives the flakes at this depth the same speed and sway on every device. */
  number: number;
  /** Time to fall by one tile. */
  fallMs: number;
  /** How far the flakes sway to either side. */
  sway: number;
  /** Time to sway from one side to the other. */
  swayMs: number;
  tile: number;
}

/** Far to near, in drawing order. */
export const SNOW_DEPTHS: readonly SnowDepth[] = [
  { id: 'mid', number: 1, fallMs: 18_500, sway: 6, swayMs: 8500, tile: 269 },
  { id: 'near', number: 2, fallMs: 15_000, sway: 10, swayMs: 7000, tile: 346 },
];

/** The pattern repeats after this many tiles. */
export const SNOW_PERIOD_TILES = 3;

interface SnowFlakeClock {
  /** Time to fall by one period of the pattern. */
  fallMs: number;
  swayCycleMs: number;
  swayDp: number;
  phase: number;
}

export function snowFlakeClock(depth: SnowDepth): SnowFlakeClock {
  const motion = snowFlakeMotion(depth.number, 0, 0);
  return {
    fallMs: Math.round((SNOW_PERIOD_TILES * depth.fallMs) / motion.speed),
    swayCycleMs: 2 * Math.round(depth.swayMs * motion.swayPeriod),
    swayDp: depth.sway * motion.swayAmp,
    phase: motion.phase,
  };
}

/** Position of a loop at time `t`, from 0 to 1. Also works for negative times. */
export function loopPhase(t: number, period: number): number {
  return (((t % period) + period) % period) / period;
}

/**
 * Steps of one sway from the far left to the far right and back, in whole pixels. `at` is the share of the cycle after
 * which the snow is at `x`.
 */
export function snowSwaySteps(pixels: number): { at: number; x: number }[] {
  /** Share of the cycle at which the flake passes `x` on its way to the right. */
  const crossing = (x: number) => Math.acos(-x / pixels) / (2 * Math.PI);
  const right = Array.from({ length: 2 * pixels }, (_, step) => step + 1 - pixels);
  return [
    { at: 0, x: -pixels },
    ...right.map((x) => ({ at: crossing(x - 0.5), x })),
    ...right.toReversed().map((x) => ({ at: 1 - crossing(x - 0.5), x: x - 1 })),
  ];
}

interface SnowClock {
  at(now: number): number;
  pause(now: number): void;
  resume(now: number): void;
  paused(): boolean;
}

/** The snowfall's clock. Stops while paused and never runs backwards. */
export function createSnowClock(origin = 0): SnowClock {
  let pausedTotal = 0;
  let pausedAt: number | null = null;
  let last = Number.NEGATIVE_INFINITY;
  const read = (now: number) => {
    last = Math.max(last, now - origin - pausedTotal);
    return last;
  };
  return {
    at: (now) => read(pausedAt ?? now),
    pause(now) {
      pausedAt ??= now;
    },
    resume(now) {
      if (pausedAt === null) return;
      read(pausedAt);
      pausedTotal += Math.max(0, now - pausedAt);
      pausedAt = null;
    },
    paused: () => pausedAt !== null,
  };
}

/** How a tile is mirrored, which hides that all show the same image. The pattern repeats every three rows. */
export function snowRowFlip(row: number, column: number): { flipX: boolean; flipY: boolean } {
  const q = ((row % 3) + 3) % 3;
  return { flipX: (q === 2) !== (column % 2 !== 0), flipY: q >= 1 };
}
