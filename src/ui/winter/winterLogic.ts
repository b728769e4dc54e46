import type { SeasonalSetting } from '#/core/settings/values/seasonalSetting';
import type { PaletteColors } from '#/ui/theme/palettes';

/** The nine colours that every theme wears while the winter look is drawn. */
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
  /** First and last day as YYYY-MM-DD; both count, from midnight to midnight UTC. */
  start: string;
  end: string;
  /** IMDb ids that come with the season. */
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
  /** What the profile's settings must hold from now on. */
  write: SeasonalSetting | null;
  toast: boolean;
}

/**
 * Each season starts with the look switched on once for every profile that may take part; after that the profile's
 * own choice for this season holds. `mayDecide` is false for guests and until the account's settings have arrived.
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

/** Before the account's settings have arrived, only a choice that the device remembers shows the look. */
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

/** Choosing an ordinary theme ends the look for this season. */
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

/** Spreads three small numbers over 31 bits, the same on every device. */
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
  /** Feeds the hash that spreads the motions. */
  number: number;
  /** To fall by one tile, in ms. */
  fallMs: number;
  /** How far the flakes sway to either side. */
  sway: number;
  /** Half a sway, in ms. */
  swayMs: number;
  tile: number;
}

/** Far to near, the order in which they are drawn. */
export const SNOW_DEPTHS: readonly SnowDepth[] = [
  { id: 'mid', number: 1, fallMs: 18_500, sway: 6, swayMs: 8500, tile: 269 },
  { id: 'near', number: 2, fallMs: 15_000, sway: 10, swayMs: 7000, tile: 346 },
];

/** The picture repeats after three tiles. */
export const SNOW_PERIOD_TILES = 3;

/** How the flakes of one depth move. */
interface SnowFlakeClock {
  /** To fall by one whole period of the picture. */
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

/** Where a loop of `period` stands at `t`, from 0 up to 1; also for times before its start. */
export function loopPhase(t: number, period: number): number {
  return (((t % period) + period) % period) / period;
}

/**
 * One sway from the far left to the far right and back, from pixel to pixel: where the flakes stand, and the share of
 * the time at which they come there.
 */
export function snowSwaySteps(pixels: number): { at: number; x: number }[] {
  /** When half of the next pixel is passed on the way to the right. */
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

/** Tells the time of the snowfall: it stands still while paused and never runs backwards. */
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

/** Mirrored tiles hide that one picture is repeated. The pattern repeats every three rows. */
export function snowRowFlip(row: number, column: number): { flipX: boolean; flipY: boolean } {
  const q = ((row % 3) + 3) % 3;
  return { flipX: (q === 2) !== (column % 2 !== 0), flipY: q >= 1 };
}
