import type { Page } from '@playwright/test';
import { expect, type Films, PITCH, test } from './films';

interface Wishes {
  selectedAudioTrack?: object;
  selectedTextTrack?: object;
  source?: object;
}

async function open(page: Page, films: Films, engine: string, path: string, wishes: Wishes = {}): Promise<string> {
  const type = path.endsWith('.m3u8') ? 'hls' : path.endsWith('.mpd') ? 'dash' : undefined;
  const props = JSON.stringify({ ...wishes, source: { uri: `${films.address}/${path}`, type, ...wishes.source } });
  await page.goto(`/dev.html?page=video&engine=${engine}&props=${encodeURIComponent(props)}`);
  return props;
}

async function wish(page: Page, props: string, wishes: Wishes): Promise<void> {
  await page.getByLabel('Props').fill(JSON.stringify({ ...JSON.parse(props), ...wishes }));
  await page.getByRole('button', { name: 'Apply' }).click();
}

async function seek(page: Page, time: number): Promise<void> {
  await page.getByLabel('Seconds').fill(String(time));
  await page.getByRole('button', { name: 'Seek' }).click();
}

/** The time that is drawn into the picture on screen, in seconds. */
function pictureTime(page: Page): Promise<number> {
  return page.evaluate(() => {
    const video = document.querySelector('video')!;
    if (video.videoWidth === 0) return -1;
    const canvas = new OffscreenCanvas(320, 180).getContext('2d', { willReadFrequently: true })!;
    canvas.drawImage(video, 0, 0, 320, 180);
    const isWhite = (bit: number) => canvas.getImageData(bit * 20 + 10, 10, 1, 1).data[0]! > 128;
    return [0, 1, 2, 3, 4, 5, 6, 7].reduce((time, bit) => time + (isWhite(bit) ? 2 ** bit / 4 : 0), 0);
  });
}

/** The pitch of what is heard, in Hz; 0 for silence. */
function heardPitch(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const video = document.querySelector('video') as HTMLVideoElement & { captureStream(): MediaStream };
    const sound = video.captureStream();
    if (sound.getAudioTracks().length === 0) return 0;
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 8192 });
    context.createMediaStreamSource(sound).connect(analyser);
    await new Promise((resolve) => setTimeout(resolve, 400));
    const levels = new Uint8Array(analyser.frequencyBinCount);
    analyser.getByteFrequencyData(levels);
    const loudest = levels.indexOf(Math.max(...levels));
    const pitch = (loudest * context.sampleRate) / 8192;
    await context.close();
    return pitch;
  });
}

async function expectPitch(page: Page, pitch: number): Promise<void> {
  await expect.poll(async () => Math.round((await heardPitch(page)) / 50) * 50).toBe(Math.round(pitch / 50) * 50);
}

/** What the view last told under a name, as JSON. */
function told(page: Page, event: string): Promise<string> {
  return page.getByRole('log').evaluate((log, name) => {
    const lines = [...log.querySelectorAll('div[dir=auto]')];
    return lines.find((line) => line.textContent.startsWith(`${name} `))?.textContent.slice(name.length + 1) ?? '';
  }, event);
}

for (const [engine, path, cue] of [
  ['exo', 'films/film.mp4', null],
  ['exo', 'films/film.webm', null],
  ['exo', 'films/master.m3u8', 'Twelve'],
  ['exo', 'films/film.mpd', 'Twelve'],
  ['mpv', 'films/film.mkv', 'Twelve'],
  ['mpv', 'films/hevc.mp4', null],
  ['mpv', 'films/master.m3u8', null],
] as const) {
  test(`${engine} plays ${path}, in both languages and from any moment`, async ({ page, films }) => {
    const props = await open(page, films, engine, path, { selectedAudioTrack: { type: 'language', value: 'en' } });
    await expect.poll(() => told(page, 'onLoad')).toMatch(/"duration":(20|19.99)/);
    await expect.poll(() => pictureTime(page)).toBeGreaterThan(0.5);
    await expectPitch(page, PITCH.eng);

    await wish(page, props, {
      selectedAudioTrack: { type: 'index', value: 1 },
      selectedTextTrack: cue ? { type: 'index', value: 0 } : { type: 'disabled' },
    });
    await expectPitch(page, PITCH.ger);

    await seek(page, 11.5);
    await expect.poll(() => told(page, 'onSeek')).toBe('{"seekTime":11.5}');
    if (cue) await expect.poll(() => told(page, 'onTimedText')).toContain(cue);
    else await expect.poll(() => pictureTime(page)).toBeGreaterThan(11);
    const now = await pictureTime(page);
    expect(now).toBeGreaterThan(cue ? 11.9 : 11);
    expect(now).toBeLessThan(14.6);
  });
}
