import { startHeavyAddon } from '../hosts/heavyAddon';
import { expect } from '../kinzo';
import { setAddons } from '../pages/addonsPage';
import { watchPartOf } from '../pages/libraryPage';
import { button, described, heading, openTab } from '../pages/locators';
import {
  expectPlaying,
  offerSources,
  pauseAt,
  pressControl,
  pressPlay,
  sourceRow,
  videoState,
} from '../pages/playerPage';
import { type People, test as withPeople } from '../twoPeople';

const ROWS = 7;
/** Twice the time that loading everything takes. */
const TIMEOUT = { timeout: 120_000 };

const test = withPeople.extend<{ addon: Awaited<ReturnType<typeof startHeavyAddon>> }>({
  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the required fixtures from this pattern
  addon: async ({}, use) => {
    const addon = await startHeavyAddon(ROWS);
    await use(addon);
    addon.stop();
  },
});

async function arriveWith(people: People, { port }: { port: number }) {
  const person = await people.arrive('ida', { hasOneLine: true });
  const address = await person.line.leadTo(() => port);
  await setAddons(person.account, [`${address}/manifest.json`]);
  await heading(person.page, 'Row 0 TV Shows').waitFor();
  return person;
}

test('on a slow connection all rows of Home and a long series load', async ({ people, addon }) => {
  test.slow();
  const { page, line } = await arriveWith(people, addon);
  line.slowDown({ kbitsPerS: 600, delayMs: 250 });
  await page.reload();
  for (let row = 0; row < ROWS; row++) {
    await expect(async () => {
      await page.mouse.move(200, 500);
      await page.mouse.wheel(0, 30_000);
      await expect(heading(page, `Row ${row} TV Shows`)).toBeVisible({ timeout: 500 });
    }).toPass(TIMEOUT);
  }
  await button(page, /^Series 0 of/)
    .last()
    .click();
  await expect(page.getByText('Episode 2', { exact: true })).toBeVisible(TIMEOUT);
});

test('images that are still loading are cancelled behind another screen, and requested again on return', async ({
  people,
  addon,
}) => {
  const { page } = await arriveWith(people, addon);
  await expect.poll(() => addon.posters.open).toBeGreaterThan(3);
  await openTab(page, 'Library');
  await expect.poll(() => addon.posters.open).toBe(0);
  await openTab(page, 'Home');
  await expect.poll(() => addon.posters.open).toBeGreaterThan(3);
});

test("a film resumes at another device's position, even if the session is still being refreshed on a slow connection", async ({
  people,
  world,
}) => {
  test.slow();
  const { page, account, line } = await people.arrive('ida');
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  await pressPlay(page, 'The Quiet Machine');
  await sourceRow(page, 'Test card').click();
  await expectPlaying(page);
  await pauseAt(page, 30);
  await pressControl(page, 'Close player');
  const history = async () =>
    (await account.request('GET', `/sync/snapshot?profileId=${account.profileId}`)).data.history[0];
  await expect.poll(async () => (await history())?.currentTime).toBe(30);
  await page.goto('about:blank');
  await watchPartOf(await account.addDevice(), await history(), 100);
  line.slowDown({ kbitsPerS: 2000, delayMs: 1500 });
  await page.goto('/');
  await described(page, /left$/, 'The Quiet Machine').click();
  await expectPlaying(page);
  await expect.poll(async () => (await videoState(page)).time).toBeGreaterThan(100);
  expect((await history()).currentTime).toBeGreaterThanOrEqual(100);
});
