import { describe, expect, test } from 'vitest';
import type { HttpResponse } from '#/platform/http';
import { chapterKind } from './chapterTitles';
import { SkipIntroService } from './skipIntroService';
import {
  activeSkipSegment,
  type SkipSegment,
  type SkipSegments,
  skipTarget,
  trustSkipSegments,
  upNextStartAfterScene,
  watchedAtSeconds,
} from './skipSegments';
import { upNextCountdown, upNextPromptStart } from './upNextTiming';
import { videoSegments } from './videoSegments';

const DURATION = 900;

/** Parses "intro 60-150, outro 800-890". */
const list = (text: string): SkipSegment[] =>
  [...text.matchAll(/([a-z-]+) (-?\d+)-(\d+)/g)].map(([, type, start, end]) => ({
    type: type as SkipSegment['type'],
    startTime: Number(start),
    endTime: Number(end),
  }));
const written = (segments: SkipSegments) =>
  segments.map(({ type, startTime, endTime, source }) => `${type} ${startTime}-${endTime} ${source ?? ''}`.trim());

test.each([
  ['intro 60-150, outro 800-904', 'intro 60-150, outro 800-904'],
  ['intro 60-150, outro 800-908', 'intro 60-150, outro 800-900'],
  ['intro 60-150, outro 800-920', 'outro 800-900'],
  ['outro 895-920', ''],
  ['intro 270-300, outro 449-880, recap -1-20', ''],
  ['intro 269-300, outro 450-880', 'intro 269-300, outro 450-880'],
  ['intro 150-200, mixed-intro 100-180, intro 60-150', 'intro 150-200, intro 60-150'],
  ['post-credits 600-710', ''],
  ['outro 500-700', ''],
  ['outro 500-700, post-credits 700-800', 'outro 500-700, post-credits 700-800'],
  ['post-credits 750-780, outro 790-880', 'outro 790-880'],
  ['recap 400-460, outro 450-880', 'outro 450-880'],
])('of %j, a file of 900 s trusts %j', (given, trusted) => {
  expect(trustSkipSegments(list(given), DURATION)).toEqual(list(trusted));
});

describe("the playing video's list", () => {
  const ticks = (Type: string, start: number, end: number) => ({ Type, StartTicks: start * 1e7, EndTicks: end * 1e7 });
  const services = list('intro 62-152, recap 0-30, post-credits 892-899');
  const sources = {
    chapters: [
      { title: 'Part A', start: 90 },
      { title: 'Opening', start: 0 },
    ],
    serverRecords: [ticks('Intro', 60, 150), ticks('Outro', 780, 890), ticks('Preview', 890, 899)],
    services,
    duration: DURATION,
    isFilm: false,
  };

  test('takes each category from the chapters, else the server, else the services', () => {
    expect(written(videoSegments(sources))).toEqual([
      'intro 0-90 chapter',
      'recap 0-30',
      'outro 780-890 server',
      'post-credits 892-899',
    ]);
    expect(written(videoSegments({ ...sources, isFilm: true }))).toEqual([
      'outro 780-890 server',
      'post-credits 892-899',
    ]);
  });

  test.each([
    ['Intro, OP, Part A', ['intro 60-120 chapter']],
    ['Intro 1, Intro 2, Part A', ['intro 0-60 chapter', 'intro 60-120 chapter']],
    ['Intro, Part A, Part B', ['intro 0-60 chapter']],
  ])('of the chapters %s has %j', (titles, segments) => {
    const chapters = titles.split(', ').map((title, index) => ({ title, start: index * 60 }));
    expect(written(videoSegments({ ...sources, chapters, serverRecords: null, services: [] }))).toEqual(segments);
  });

  test("has no intro when the server's one, which hides the services', lies too late", () => {
    const segments = videoSegments({ ...sources, chapters: null, serverRecords: [ticks('Intro', 300, 350)] });
    expect(segments.map(({ type }) => type)).toEqual(['recap', 'post-credits']);
  });

  test('skips the credits up to the scene after them, which is never skipped or covered', () => {
    const segments = videoSegments(sources);
    const credits = activeSkipSegment(segments, 800)!;
    expect([skipTarget(credits, segments, 800), skipTarget(credits, [credits], 800)]).toEqual([892, 890]);
    expect([890, 895].map((time) => activeSkipSegment(segments, time))).toEqual([undefined, undefined]);
    expect(upNextStartAfterScene(780, segments)).toBe(899);
  });
});

test.each([
  ['', 855, 840],
  ['outro 810-895', 810, 810],
  ['outro 700-800', 700, 810],
  ['outro 550-880', 550, 840],
  ['post-credits 870-890', 855, 840],
])('with %j an episode is watched at %d and offers the next at %d', (text, watched, prompt) => {
  expect([watchedAtSeconds(list(text), DURATION), upNextPromptStart(list(text), DURATION)]).toEqual([watched, prompt]);
});

test.each([
  [{ position: 888, fromOutro: false }, null, 0, false],
  [{ position: 890, fromOutro: false }, 9, 0.15, false],
  [{ position: 898.5, fromOutro: false }, 0, 1, true],
  [{ position: 815, fromOutro: true, shownAt: 810 }, 5, 0.5, false],
  [{ position: 820, fromOutro: true }, 0, 1, true],
  [{ position: 893, fromOutro: true, shownAt: 893 }, 6, 0, false],
  [{ position: Number.NaN, fromOutro: true }, null, 0, false],
])('the countdown at %j has %j s left', (input, secondsLeft, fraction, advance) => {
  const state = upNextCountdown({ duration: DURATION, promptStart: 810, ...input });
  expect(state).toMatchObject({ secondsLeft, fraction, advance });
});

test.each([
  ['intro', ['OP', 'OP2', 'OPv2', 'Opening 1', 'Opening Credits', 'オープニング', 'Заставка', 'Czołówka']],
  [
    'outro',
    ['EDv2', 'NCED 01', 'End Credits', 'Générique de fin', 'Sigla finale', 'エンドクレジット', 'Τίτλοι τέλους'],
  ],
  ['post-credits', ['End Credits Scene', 'Mid-credits scene', 'エンドクレジット後', 'Cパート', 'Nach dem Abspann']],
  ['recap', ['Previously on', 'Recap: Season 1', 'Season 1 - Recap', '前回のあらすじ', '지난 이야기']],
  [null, ['Intro Song', 'Opening/Ending', 'Credits End', 'Credits Preview', 'Season 1 Recap', '第1話 予告', '', '12']],
])('chapters that are %s', (kind, titles) => {
  expect(titles.filter((title) => chapterKind(title) !== kind)).toEqual([]);
});

describe('the skip-time services', () => {
  const span = (start_sec: number, end_sec: number) => ({ start_sec, end_sec });
  const found = (skipType: string, startTime: number, endTime: number) => ({
    skipType,
    interval: { startTime, endTime },
  });
  const ANISKIP = { found: true, results: [found('mixed-op', 4, 94), found('ed', 801, 889), found('Recap', 0, 30)] };

  /** An undefined response body means a 404. */
  function services(introDb: unknown, aniSkip: unknown) {
    const world = { asked: [] as string[], now: 0 };
    const http = async ({ url }: { url: string }) => {
      world.asked.push(url);
      const body = url.includes('/segments?') ? introDb : aniSkip;
      if (body instanceof Error) throw body;
      return { status: body === undefined ? 404 : 200, text: () => JSON.stringify(body) } as HttpResponse;
    };
    return { world, service: new SkipIntroService(http, () => world.now) };
  }

  test.each([
    [{ intro: span(5, 95) }, ANISKIP, ['recap 0-30 aniskip', 'intro 5-95 introdb', 'outro 801-889 aniskip'], true],
    [{ intro: span(5, 50_000), outro: span(9, 9) }, ANISKIP, ['recap 0-30 aniskip', 'outro 801-889 aniskip'], true],
    [{ intro: span(5, 95) }, new Error('no answer'), ['intro 5-95 introdb'], true],
    [undefined, { found: true, results: [found('op', 4, 94)] }, ['intro 4-94 aniskip'], false],
    [null, { found: true, results: [found('op', 4, 94), { skipType: 'ed' }] }, [], false],
  ])('make of %j and %j: %j', async (introDb, aniSkip, segments, isKept) => {
    const { world, service } = services(introDb, aniSkip);
    expect(written(await service.getSkipSegments('tt1', 2, 3))).toEqual(segments);
    await service.getSkipSegments('tt1', 2, 3);
    expect(world.asked).toHaveLength(isKept ? 2 : 4);
  });

  test("request a film's credits from IntroDB only, and again after twelve hours", async () => {
    const { world, service } = services({ intro: span(5, 95), outro: span(800, 890) }, ANISKIP);
    expect(written(await service.getMovieSegments('tt1'))).toEqual(['outro 800-890 introdb']);
    world.now += 12 * 3_600_000;
    await service.getMovieSegments('tt1');
    expect(world.asked.map((url) => new URL(url).search)).toEqual(Array(2).fill('?imdb_id=tt1&is_movie=true'));
  });
});
