import type { Route } from '@playwright/test';
import { expect, type World } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { sampleTitles, watchPartOf } from '../pages/libraryPage';
import { button, described } from '../pages/locators';
import {
  chooseSecondEngine,
  expectAllPlaying,
  inviteToParty,
  measureDriftMs,
  meetInLobby,
  startParty,
} from '../pages/partyPlayers';
import {
  offerSources,
  openTitle,
  pauseAt,
  placeOnTrack,
  pressControl,
  pressPlay,
  showControls,
  sourceRow,
  videoState,
} from '../pages/playerPage';
import { planStreams } from '../pages/sourcesPage';
import { planSample, resetSamples } from '../samples';
import { befriend, type People, type Person, test } from '../twoPeople';

test.use({ viewport: { width: 915, height: 412 } });
test.setTimeout(300_000);

const TIMEOUT = { timeout: 45_000 };

async function watchTogether(people: People, world: World, title: string, { onBothEngines = false } = {}) {
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  const [anna, ben] = await Promise.all([people.arrive('anna'), people.arrive('ben', { clockAheadMs: 60_000 })]);
  if (onBothEngines) await chooseSecondEngine(ben);
  await startParty(anna, ben, title);
  await Promise.all([anna, ben].map(({ page }) => expect(page.getByText('Starting together…')).toBeVisible(TIMEOUT)));
  await expectAllPlaying(anna, ben);
  return { anna, ben };
}

const expectInStep = (one: Person, other: Person) =>
  expect.poll(() => measureDriftMs(one, other), TIMEOUT).toBeLessThan(250);

async function pickEpisode({ page }: Person, episode: number): Promise<void> {
  await pressControl(page, 'Episodes');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: new RegExp(`S1 · E${episode} `) })
    .click();
  await sourceRow(page, 'Test card').click();
}

async function changeSource({ page }: Person, name: string): Promise<void> {
  await pressControl(page, /source/i);
  await sourceRow(page, name).click();
}

/** Delays a person's film until the returned function is called. */
async function holdFilm({ page }: Person): Promise<() => Promise<void>> {
  const held: Route[] = [];
  await page.route(/card\.mp4/, (route) => void held.push(route));
  return async () => {
    await page.unroute(/card\.mp4/);
    // The player may have cancelled some of the requests.
    await Promise.all(held.map((route) => route.continue().catch(() => {})));
  };
}

test('two people with different engines start, pause, seek and chat together, and continue with another episode', async ({
  people,
  world,
}) => {
  const { anna, ben } = await watchTogether(people, world, 'Static Bloom', { onBothEngines: true });
  await expectInStep(anna, ben);

  const [friend] = (await anna.account.request('GET', '/friends')).data;
  expect(friend.activities).toMatchObject([{ season: 1, episode: 1, episodeTitle: 'Snow' }]);

  await pressControl(ben.page, 'Pause');
  await expect.poll(async () => (await videoState(anna.page)).paused).toBe(true);
  await expect(button(ben.page, 'Play')).toBeEnabled();
  await expect(button(ben.page, 'Forward 30 seconds')).toBeDisabled();
  await expect(ben.page.getByText('MPV', { exact: true }).filter({ visible: true })).toBeVisible();
  await pressControl(ben.page, 'Watch party chat');
  const field = ben.page.getByRole('textbox', { name: 'Message the watch party' });
  await field.fill('Did you see that?');
  await button(ben.page, 'Send message').click();
  await expect(field).toBeFocused();
  await button(ben.page, 'React 🔥').click();
  await expect(anna.page.getByText('🔥')).toBeVisible();
  await pressControl(anna.page, 'Watch party chat');
  await expect(anna.page.getByRole('log')).toContainText('Did you see that?');
  await expectAccessible(anna.page);
  for (const { page } of [anna, ben]) await page.keyboard.press('Escape');

  // Escape closes the reactions, and doesn't ask whether to end the party.
  await pressControl(anna.page, 'Send a reaction');
  await anna.page.keyboard.press('Escape');
  await pressControl(anna.page, 'Play');
  await expectAllPlaying(anna, ben);
  const { time } = await videoState(anna.page);
  await pressControl(anna.page, /30/);
  await expect.poll(async () => (await videoState(ben.page)).time).toBeGreaterThan(time + 30);
  await expectAllPlaying(anna, ben);
  await expectInStep(anna, ben);

  // For this episode each person gets a different release.
  await resetSamples(world);
  for (const [hash, times] of [
    ['a', 1],
    ['b', 100],
  ] as const) {
    const stream = { name: 'Test', title: 'Test card', url: `${world.samples}/films/test-card/card.mp4` };
    const streams = [{ ...stream, infoHash: hash.repeat(40), fileIdx: 0 }];
    await planStreams(world, 'cinemeta', { body: { streams }, times });
  }
  await pickEpisode(anna, 2);
  await expect(ben.page.getByText('Starting together…')).toBeVisible(TIMEOUT);
  await expectAllPlaying(anna, ben);
  await expectInStep(anna, ben);
  await pressControl(ben.page, 'Pause');
  await expect(ben.page.getByText(/E2\b/).filter({ visible: true })).toBeVisible();

  // Only the host can start the next episode.
  await pauseAt(anna.page, 100);
  for (const { page } of [anna, ben]) await expect(page.getByText('Up Next')).toBeVisible(TIMEOUT);
  await expect(button(anna.page, 'Play Now')).toBeVisible();
  await expect(button(ben.page, 'Play Now')).toHaveCount(0);

  // A guest who picks another episode watches it alone.
  await pickEpisode(ben, 3);
  await expectAllPlaying(ben);
  expect((await videoState(anna.page)).paused).toBe(true);
  expect([...anna.errors, ...ben.errors]).toEqual([]);
});

test('a guest who returned to Home is told that the film starts, and can join in sync later', async ({
  people,
  world,
}) => {
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  const [anna, ben] = await Promise.all([people.arrive('anna'), people.arrive('ben')]);
  await meetInLobby(anna, ben, 'The Quiet Machine');
  await ben.page.goBack();
  await expect(ben.page.getByRole('tab', { name: 'Home' })).toBeVisible();
  await expect(anna.page.getByText('away')).toBeVisible(TIMEOUT);
  await expect(anna.page.getByText('1 of 2 ready')).toBeVisible();
  // When the party starts, Ben's open menu stays, and the dialog about the start waits until he closes it.
  await openTitle(ben.page, 'Static Bloom');
  await button(ben.page, 'More title actions').click();
  await button(anna.page, 'Start party').click();
  await expectAllPlaying(anna);
  const started = ben.page.getByRole('dialog', { name: 'The host has started The Quiet Machine' });
  await expect(started).toHaveCount(0);
  await ben.page.keyboard.press('Escape');
  await expect(started).toBeVisible();
  await button(ben.page, 'Not now').click(TIMEOUT);
  await ben.page.goBack();
  await expect.poll(async () => (await videoState(anna.page)).time, TIMEOUT).toBeGreaterThan(8);
  await button(ben.page, 'Friends').click();
  await button(ben.page, 'Open').click();
  await button(ben.page, 'Join now').click(TIMEOUT);
  await expectAllPlaying(anna, ben);
  await expectInStep(anna, ben);
  await pressControl(ben.page, 'Watch party chat');
  expect([...anna.errors, ...ben.errors]).toEqual([]);
});

test('leaving before the film starts asks the host to confirm, and a guest’s own film continues after the party', async ({
  people,
  world,
}) => {
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  const [anna, ben] = await Promise.all([people.arrive('anna'), people.arrive('ben')]);
  await meetInLobby(anna, ben, 'The Quiet Machine');
  await ben.page.goBack();
  await pressPlay(ben.page, 'The Last Lamplighter');
  await sourceRow(ben.page, 'Test card').click();
  await expectAllPlaying(ben);

  await resetSamples(world);
  await planSample(world, { path: '/cinemeta/stream/', delayMs: 120_000, times: 1 });
  await button(anna.page, 'Start party').click();
  const question = anna.page.getByRole('dialog', { name: /^End the watch party/ });
  await expect(anna.page.getByRole('progressbar', { name: 'Resuming' })).toBeVisible(TIMEOUT);
  await anna.page.goBack();
  await question.getByRole('button', { name: 'Keep it open' }).click(TIMEOUT);
  // Back in the lobby, the host can choose a source again and start.
  await button(anna.page, 'Start party').click(TIMEOUT);
  await expectAllPlaying(anna);
  await anna.page.goBack();
  await question.getByRole('button', { name: 'End party' }).click(TIMEOUT);
  await expect(ben.page.getByRole('dialog', { name: /^The host has started/ })).toBeHidden(TIMEOUT);
  await expectAllPlaying(ben);
  await expect(ben.page.getByText('Watch party ended')).toHaveCount(0);
  await ben.page.keyboard.press('Escape');
  await ben.page.getByRole('dialog', { name: 'Watch party ended' }).getByRole('button', { name: 'OK' }).click(TIMEOUT);
  await expect(sourceRow(ben.page, 'Test card')).toBeVisible();
  expect([...anna.errors, ...ben.errors]).toEqual([]);
});

test("a party resumes at the host’s position with the files chosen for it, which a short party doesn't change, and waits for the host's next file", async ({
  people,
  world,
}) => {
  await offerSources(world, {
    French: '/films/test-card/card.mp4?french',
    English: '/films/test-card/card.mp4?english',
  });
  const [anna, ben] = await Promise.all([people.arrive('anna'), people.arrive('ben')]);
  const playButton = anna.page.getByTestId('title-play-button');
  const startWith = async (name: string) => {
    const requests = [anna, ben].map(({ page }) => page.waitForRequest(new RegExp(`card.mp4.*${name}`, 'i'), TIMEOUT));
    for (const { page } of [anna, ben]) {
      await page.getByRole('tab', { name: /source/i }).click();
      await sourceRow(page, name).click();
      await expect(sourceRow(page, name)).toContainText('Ready', TIMEOUT);
    }
    await button(ben.page, 'Ready').click();
    await button(anna.page, 'Start party').click();
    await Promise.all(requests);
    await expectAllPlaying(anna, ben);
  };
  const endAt = async (second: number) => {
    await pauseAt(anna.page, second);
    await expect.poll(async () => Math.abs((await videoState(ben.page)).time - second)).toBeLessThan(1);
    await pressControl(anna.page, 'Close player');
    await button(anna.page, 'End party').click();
    await button(ben.page, 'Back to home').click(TIMEOUT);
  };
  const [title] = await sampleTitles(world, 'The Quiet Machine');
  await watchPartOf(anna.account, title!, 60);
  await expect(described(anna.page, /left$/, 'The Quiet Machine')).toBeVisible();
  await befriend(anna, ben);
  await button(anna.page, /^The Quiet Machine \d{4}/)
    .first()
    .click();
  await expect(playButton).toHaveText('Continue - 1:00');
  await inviteToParty(anna, ben);
  await startWith('French');
  await endAt(5);
  await expect(playButton).toHaveText('Continue - 1:00');

  await inviteToParty(anna, ben);
  await startWith('English');
  for (const { page } of [anna, ben]) expect((await videoState(page)).time).toBeGreaterThan(59);

  const release = await holdFilm(anna);
  await changeSource(anna, 'French');
  await expect(ben.page.getByText('Waiting for anna to catch up…')).toBeVisible();
  await release();
  await expectAllPlaying(anna, ben);
  await expectInStep(anna, ben);
  expect([...anna.errors, ...ben.errors]).toEqual([]);
});

test('a short clip that the host opens instead of the film moves nobody, and the next source opens at the room’s position', async ({
  people,
  world,
}) => {
  // Ten times as long as the test card, which then counts as a placeholder clip.
  const card = await (await fetch(`${world.samples}/films/test-card/index.m3u8`)).text();
  const segments = card.slice(card.indexOf('#EXTINF'), card.indexOf('#EXT-X-ENDLIST'));
  const body = card.replace(segments, Array(10).fill(segments).join('#EXT-X-DISCONTINUITY\n'));
  await offerSources(world, { Film: '/films/test-card/long.m3u8', Clip: '/films/test-card/card.mp4' });
  await planSample(world, {
    path: '/films/test-card/long.m3u8',
    body,
    headers: { 'content-type': 'application/vnd.apple.mpegurl' },
    times: 100,
  });
  const [anna, ben] = await Promise.all([people.arrive('anna'), people.arrive('ben')]);
  await startParty(anna, ben, 'The Quiet Machine');
  await expectAllPlaying(anna, ben);
  const seekTo = async (second: number) => {
    await showControls(anna.page);
    const { x, y } = await placeOnTrack(anna.page, second);
    await anna.page.mouse.click(x, y);
  };
  await seekTo(800);
  await expect.poll(async () => (await videoState(ben.page)).time).toBeGreaterThan(790);
  await expectAllPlaying(anna, ben);

  await changeSource(anna, 'Clip');
  await expect.poll(async () => (await videoState(anna.page)).time).toBeCloseTo(120, 0);
  await expectAllPlaying(ben);
  await seekTo(20);
  await expectAllPlaying(anna, ben);
  await pressControl(anna.page, 'Pause');
  await changeSource(anna, 'Film');
  await expect.poll(async () => (await videoState(anna.page)).time).toBeGreaterThan(790);
  await pressControl(anna.page, 'Play');
  await expectAllPlaying(anna, ben);
  await expectInStep(anna, ben);
  expect([...anna.errors, ...ben.errors]).toEqual([]);
});

test('a guest is told briefly that the host is offline, and is in sync again after 20 s offline; both are told when the backend restarts', async ({
  people,
  world,
}) => {
  const { anna, ben } = await watchTogether(people, world, 'The Quiet Machine');
  const reconnect = async ({ page, line }: Person) => {
    line.mend();
    // Browsers send this event when the network returns.
    await page.evaluate(() => dispatchEvent(new Event('online')));
    await expect(page.getByText('Connection lost. Reconnecting...')).toBeHidden();
  };
  anna.line.cut();
  const hostIsOffline = ben.page.getByText('Host disconnected. Waiting for them to return.');
  await expect(hostIsOffline).toBeVisible();
  await expect(hostIsOffline).toBeHidden();
  await pressControl(ben.page, 'Pause');
  await expect(hostIsOffline).toBeVisible();
  await pressControl(ben.page, 'Play');
  await expectAllPlaying(ben);
  await reconnect(anna);

  ben.line.cut();
  await expect(ben.page.getByText('Connection lost. Reconnecting...')).toBeVisible();
  const { time } = await videoState(ben.page);
  await pressControl(anna.page, /10/);
  await expect.poll(async () => (await videoState(ben.page)).time, TIMEOUT).toBeGreaterThan(time + 20);
  expect(await measureDriftMs(anna, ben)).toBeGreaterThan(1000);
  await reconnect(ben);
  await expectInStep(anna, ben);

  // The dialog closes when the party ends.
  await ben.page.keyboard.press('Escape');
  await expect(ben.page.getByRole('dialog', { name: /^Leave the watch party/ })).toBeVisible();
  await people.restartBackend();
  for (const { page } of [anna, ben]) {
    const notice = page.getByRole('alertdialog', { name: 'Watch party ended' });
    await expect(notice).toContainText('This party is no longer running.', TIMEOUT);
  }
  await expectAccessible(ben.page);
  // Presses "Back to home", and doesn't play the film behind the notice.
  await ben.page.keyboard.press('Space');
  await expect(ben.page.getByRole('tab', { name: 'Home', selected: true })).toBeVisible();
  await expect(ben.page.locator('video')).toHaveCount(0);
  // Closing the film also dismisses the notice.
  await anna.page.keyboard.press('Escape');
  await expect(anna.page.locator('video')).toHaveCount(0);
  await expect(anna.page.getByText('Watch party ended')).toHaveCount(0);
  expect([...anna.errors, ...ben.errors]).toEqual([]);
});

test('the party waits for a slow guest, includes guests who join meanwhile, and starts without those who have no source', async ({
  people,
  world,
}) => {
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  const [anna, ben, cleo] = await Promise.all([people.arrive('anna'), people.arrive('ben'), people.arrive('cleo')]);
  const waitsForBen = anna.page.getByText('Waiting for ben to finish loading…');
  await meetInLobby(anna, ben, 'Static Bloom');
  await befriend(anna, cleo);
  await ben.page.goBack();
  await expect(ben.page.getByRole('tab', { name: 'Home' })).toBeVisible();
  const releases = await Promise.all([anna, ben].map(holdFilm));
  await button(anna.page, 'Start party').click();
  await button(ben.page, 'Join').click(TIMEOUT);
  await expect(waitsForBen).toBeVisible(TIMEOUT);
  await button(cleo.page, 'Friends').click();
  await button(cleo.page, /WATCH PARTY · LIVE/).click(TIMEOUT);
  await expect(cleo.page.getByText('Getting everyone ready…')).toBeVisible(TIMEOUT);
  for (const release of releases) await release();
  await expectAllPlaying(anna, ben, cleo);
  for (const guest of [ben, cleo]) await expectInStep(anna, guest);

  const release = await holdFilm(ben);
  await pickEpisode(anna, 2);
  await expect(waitsForBen).toBeVisible(TIMEOUT);
  expect((await videoState(anna.page)).time).toBeLessThan(0.5);
  await release();
  await expectAllPlaying(anna, ben, cleo);
  for (const guest of [ben, cleo]) await expectInStep(anna, guest);

  // Only the host, who searches first, gets a source for this episode.
  await resetSamples(world);
  const stream = { name: 'Test', title: 'Test card', url: `${world.samples}/films/test-card/card.mp4` };
  await planStreams(world, 'cinemeta', { body: { streams: [stream] } });
  await planStreams(world, 'cinemeta', { body: { streams: [] }, times: 100 });
  await pickEpisode(anna, 3);
  for (const { page } of [ben, cleo]) await expect(page.getByText('Nothing playable was found')).toBeVisible(TIMEOUT);
  await expectAllPlaying(anna);
  expect([...anna.errors, ...ben.errors, ...cleo.errors]).toEqual([]);
});

test('guests whose film failed rejoin when the host restarts it or picks another episode', async ({
  people,
  world,
}) => {
  const offer = () => offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  await offer();
  const [anna, ben, cleo] = await Promise.all([people.arrive('anna'), people.arrive('ben'), people.arrive('cleo')]);
  await meetInLobby(anna, ben, 'Static Bloom');
  await befriend(anna, cleo);
  await button(cleo.page, 'Friends').click();
  await button(cleo.page, /WATCH PARTY · LIVE/).click(TIMEOUT);
  await button(cleo.page, 'Ready').click(TIMEOUT);
  await planSample(world, { path: '/films/test-card/', status: 403, times: 1000 });
  await button(anna.page, 'Start party').click();
  const chooseAnother = ({ page }: Person) => button(page, 'Choose another source');
  for (const person of [anna, ben, cleo]) await expect(chooseAnother(person)).toBeVisible(TIMEOUT);
  await resetSamples(world);
  await offer();

  for (const person of [anna, cleo]) {
    await chooseAnother(person).click();
    await sourceRow(person.page, 'Test card').waitFor();
  }
  await anna.page.goBack();
  await button(anna.page, 'Keep it open').click(TIMEOUT);
  await expect(anna.page.getByText('1 of 3 ready')).toBeVisible(TIMEOUT);
  await button(anna.page, 'Start party').click();
  await expect(anna.page.getByText('Waiting for cleo to finish loading…')).toBeVisible(TIMEOUT);

  await pickEpisode(anna, 2);
  await expectAllPlaying(anna, ben, cleo);
  for (const guest of [ben, cleo]) await expectInStep(anna, guest);
  expect([...anna.errors, ...ben.errors, ...cleo.errors]).toEqual([]);
});
