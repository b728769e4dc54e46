import { bundleScript } from './shared/bundleScript.mjs';
import { measureScrollFrames } from './shared/measureScrollFrames.mjs';
import { addAddons, button, described, enterAsGuest, median, startHost } from './shared/steps.mjs';

const STREAMS = 2000;
const RESPONSE_STREAMS = 100;
const SLOW_MS = 6000;
const SCROLL_MS = 3000;

const WORDS = [
  ['2160p', '1080p', '720p', '480p', '1080p HDCAM'],
  ['WEB-DL', 'BluRay REMUX', 'WEBRip', 'BluRay', 'HDTV', 'DVDRip', 'WEB-DL TRUEFRENCH'],
  ['HEVC DV HDR10', 'x264', 'x265 HDR'],
  ['DDP5.1 Atmos', 'AAC2.0', 'DTS-HD MA 7.1', 'AC3'],
];

function stream(at) {
  const release = `Film 2024 ${WORDS.map((words) => words[at % words.length]).join(' ')}-G${at}`.replaceAll(' ', '.');
  return {
    name: `Bench ${at % 40}\n${WORDS[0][at % 5]}`,
    title: `${release}\n👤 ${at % 317} 💾 ${1 + (at % 41)}.2 GB`,
    url: `http://film.test/${at}/${release}.mkv`,
  };
}

const streams = (count) => Array.from({ length: count }, (_, at) => stream(at));

/** An add-on that returns all streams at once, and a slow one that returns none. */
function startAddons() {
  return startHost(({ url }, response) => {
    const [, name, resource] = url.split('/');
    const send = (body) => response.end(JSON.stringify(body));
    if (resource === 'manifest.json') send({ id: `bench.${name}`, name, resources: ['stream'], catalogs: [] });
    else if (name === 'quick') send({ streams: streams(STREAMS) });
    else setTimeout(send, SLOW_MS, { streams: [] });
  });
}

/**
 * Runs in the page. Measures how long ranking takes after one more add-on has responded. Earlier streams were ranked
 * before, so their values are cached.
 */
function rankingTimes([all, response]) {
  const order = {
    streamSorting: 'quality',
    maxFileSizeGb: 10,
    audioLanguage: 'en',
    addons: [],
    activeBingeGroup: null,
  };
  const listed = all.slice(0, -response);
  globalThis.ordering.orderStreams(listed, order);
  return Array.from({ length: 9 }, () => {
    const next = [...listed, ...structuredClone(all.slice(-response))];
    const began = performance.now();
    globalThis.ordering.orderStreams(next, order);
    return performance.now() - began;
  });
}

const slowDown = async (page) =>
  (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: 4 });

export default async ({ app, browser }) => {
  const host = await startAddons();
  const context = await browser.newContext({ baseURL: app, viewport: { width: 412, height: 915 } });
  const page = await context.newPage();

  await page.addScriptTag({ content: await bundleScript('src/sources/ranking/streamOrdering.ts', 'ordering') });
  const ranking = await page.evaluate(rankingTimes, [streams(STREAMS), RESPONSE_STREAMS]);

  await enterAsGuest(page);
  await addAddons(page, ...['quick', 'slow'].map((name) => `${host.address}/${name}/manifest.json`));
  await page.goto(app);
  await button(page, /^The Last Lamplighter( |$)/)
    .first()
    .click();
  await page.getByTestId('title-play-button').click();
  const began = performance.now();
  await page.getByTestId('source-row').filter({ hasText: 'Bench' }).first().waitFor();
  const firstRows = performance.now() - began;
  await described(page, 'slow, No sources').waitFor();

  // Moves the pointer away, since a touch screen has no hover.
  await page.mouse.move(0, 0);
  await slowDown(page);
  const frames = await page.evaluate(measureScrollFrames, ['scrollTop', SCROLL_MS]);
  await context.close();
  host.stop();
  return [
    [`Ranking 2,000 streams anew after an answer of ${RESPONSE_STREAMS}`, median(ranking), 'ms'],
    ['From Play to 2,000 rows, while another add-on takes 6 s', firstRows, 'ms'],
    ['Scrolling them, CPU slowed 4 times: usual frame', median(frames), 'ms'],
    ['  longest frame', frames.at(-1), 'ms'],
  ];
};
