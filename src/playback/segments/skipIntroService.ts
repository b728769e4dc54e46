import { isFresh } from '#/core/caching';
import { asRecord, isRecord } from '#/core/values/records';
import { type HttpFunction, httpRequest } from '#/platform/http';
import { launchSetting } from '#/platform/launch';
import {
  inOtherCategories,
  type SkipSegment,
  type SkipSegments,
  type SkipSegmentType,
  sortedByStart,
} from './skipSegments';

const INTRODB_BASE_URL = launchSetting('INTRODB_BASE_URL') ?? 'https://api.introdb.app';
const ANISKIP_BASE_URL = launchSetting('ANISKIP_BASE_URL') ?? 'https://api.aniskip.com';

const TIMEOUT_MS = 5000;
const MAX_RESPONSE_BYTES = 262_144;
const KEEP_MS = 43_200_000;
const MAX_END_S = 43_200;
const MAX_SEGMENT_S = 1800;
const ANISKIP_TYPES = 'types[]=op&types[]=ed&types[]=recap&types[]=mixed-op&types[]=mixed-ed';
const INTRODB_MEMBERS = [
  ['intro', 'intro'],
  ['recap', 'recap'],
  ['outro', 'outro'],
  ['post_credits', 'post-credits'],
] as const;

function normalizeType(skipType: string): SkipSegmentType {
  const type = skipType.toLowerCase();
  if (type.includes('intro')) return 'intro';
  if (type === 'ed' || type === 'mixed-ed' || type.includes('outro')) return 'outro';
  return type.includes('recap') ? 'recap' : 'intro';
}

const secondsOf = (value: unknown) => (typeof value === 'number' ? value : Number.NaN);

const isValid = ({ startTime, endTime }: SkipSegment) =>
  startTime >= 0 && endTime > startTime && endTime <= MAX_END_S && endTime - startTime <= MAX_SEGMENT_S;

/** Fetches the times of intros and credits from IntroDB and AniSkip. Never rejects: a failed service adds nothing. */
export class SkipIntroService {
  private readonly cache = new Map<string, { data: SkipSegments; ts: number }>();

  constructor(
    private readonly http: HttpFunction = httpRequest,
    private readonly now: () => number = Date.now,
  ) {}

  /** IntroDB's times take precedence in each category. */
  getSkipSegments(imdbId: string, season: number, episode: number): Promise<SkipSegments> {
    return this.cached(`${imdbId}:${season}:${episode}`, async () => {
      const [introDb, aniSkip] = await Promise.all([
        this.fetchFromIntroDB(imdbId, `season=${season}&episode=${episode}`),
        this.fetchFromAniSkip(imdbId, episode),
      ]);
      return { introDb, segments: [...(introDb ?? []), ...inOtherCategories(introDb ?? [], aniSkip)] };
    });
  }

  /** Films have no intro to skip, so only credits and post-credits scenes are returned. */
  getMovieSegments(imdbId: string): Promise<SkipSegments> {
    return this.cached(`${imdbId}:movie`, async () => {
      const introDb = await this.fetchFromIntroDB(imdbId, 'is_movie=true');
      return { introDb, segments: (introDb ?? []).filter(({ type }) => type === 'outro' || type === 'post-credits') };
    });
  }

  /** Caches only results that include a response from IntroDB, so that a failed request is repeated. */
  private async cached(key: string, load: () => Promise<{ introDb: SkipSegments | null; segments: SkipSegments }>) {
    const entry = this.cache.get(key);
    if (entry && isFresh(entry.ts, KEEP_MS, this.now())) return entry.data;
    const { introDb, segments } = await load();
    const data = sortedByStart(segments.filter(isValid));
    if (introDb) this.cache.set(key, { data, ts: this.now() });
    return data;
  }

  /** Null on any failure. */
  private async read(url: string): Promise<unknown> {
    try {
      const response = await this.http({ url, timeoutMs: TIMEOUT_MS, maxBytes: MAX_RESPONSE_BYTES });
      return response.status >= 200 && response.status < 300 ? JSON.parse(response.text()) : null;
    } catch {
      return null;
    }
  }

  private async fetchFromIntroDB(imdbId: string, query: string): Promise<SkipSegment[] | null> {
    const body = await this.read(`${INTRODB_BASE_URL}/segments?imdb_id=${encodeURIComponent(imdbId)}&${query}`);
    if (body === null) return null;
    return INTRODB_MEMBERS.map(([member, type]): SkipSegment => {
      const { start_sec, end_sec } = asRecord(asRecord(body)[member]);
      return { type, startTime: secondsOf(start_sec), endTime: secondsOf(end_sec), source: 'introdb' };
    }).filter(({ startTime, endTime }) => endTime > startTime);
  }

  private async fetchFromAniSkip(imdbId: string, episode: number): Promise<SkipSegment[]> {
    const path = `/v2/skip-times/imdb/${encodeURIComponent(imdbId)}/${episode}?${ANISKIP_TYPES}`;
    const { found, results } = asRecord(await this.read(`${ANISKIP_BASE_URL}${path}`));
    if (found !== true || !Array.isArray(results)) return [];
    const segments: SkipSegment[] = [];
    for (const { skipType, interval } of results.map(asRecord)) {
      if (typeof skipType !== 'string' || !isRecord(interval)) return [];
      const [startTime, endTime] = [secondsOf(interval.startTime), secondsOf(interval.endTime)];
      segments.push({ type: normalizeType(skipType), startTime, endTime, source: 'aniskip' });
    }
    return segments;
  }
}

export const skipIntroService = new SkipIntroService();
