import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { enterAsGuest, signIn } from '../pages/enter';
import { centreOf, doubleTap, slowDown, tapAt } from '../pages/finger';
import { button } from '../pages/locators';
import { expectPlaying, film, openTitle, pressPlay, seekTrack, showControls, sourceRow } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';

const FILM = 'The Last Lamplighter';

test('a question comes up with no answer under the finger, and takes none from a double tap', async ({
  page,
  world,
}) => {
  await signIn(page, await backendClient(world.backend).createAccount());
  await openSettings(page, 'Account');
  const clear = button(page, 'Clear watch history');
  const question = page.getByRole('dialog', { name: /^Clear watch history/ });
  const confirm = question.getByRole('button', { name: 'Clear watch history' });
  await clear.scrollIntoViewIfNeeded();
  const box = (await clear.boundingBox())!;
  for (const y of [box.y + 4, box.y + box.height / 2, box.y + box.height - 4]) {
    await doubleTap(page, { x: 206, y }, () => question.waitFor());
    await confirm.click({ trial: true });
    const answer = (await confirm.boundingBox())!;
    expect(Math.abs(answer.y + answer.height / 2 - y)).toBeGreaterThan(answer.height / 2);
    await page.goBack();
    await expect(question).toBeHidden();
  }
  await clear.tap();
  await confirm.tap();
  await expect(button(page, 'Watch history cleared')).toBeDisabled();
});

test('a double tap on an answer does not answer the question that follows it', async ({ page }) => {
  await page.goto('/dev.html?page=gallery&topic=dialogs');
  await button(page, 'One after another').tap();
  const next = page.getByRole('dialog', { name: 'Where to go on?' });
  const answer = button(page, 'Go on');
  await answer.tap({ trial: true });
  await doubleTap(page, await centreOf(answer), () => next.waitFor());
  await button(next, 'From the beginning').tap();
  await expect(page.getByText('Last chosen: From the beginning')).toBeVisible();
});

test('on a slow phone a tap that waited presses nothing on the page that has come meanwhile', async ({ page }) => {
  await enterAsGuest(page);
  const play = page.getByTestId('title-play-button');
  await button(page, new RegExp(`^${FILM}`))
    .first()
    .click();
  const place = await centreOf(play);
  await page.goBack();
  await expect(play).toBeHidden();
  await slowDown(page);
  await doubleTap(page, place, () => play.waitFor());
  await play.tap();
  await expect(sourceRow(page, 'KITE')).toBeVisible();
});

test('a double tap on a title’s Library button saves it, and does not take it out again', async ({ page }) => {
  await enterAsGuest(page);
  await openTitle(page, FILM);
  const saved = button(page, /Remove from Library/);
  await doubleTap(page, await centreOf(button(page, /Add to Library/)), () => saved.waitFor());
  await page.goBack();
  await page.getByRole('tab', { name: 'Library' }).tap();
  await expect(button(page, new RegExp(`^${FILM}`))).toBeVisible();
});

test('a double tap on Download starts it once, and tells what became of it', async ({ page }) => {
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await expect(sourceRow(page, 'KITE')).toBeVisible();
  await button(page, 'Download').first().dblclick();
  await expect(page.getByRole('heading', { name: 'Saving offline' })).toBeVisible();
  await button(page, 'OK').click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(button(page, /Open Downloads$/)).toBeVisible();
});

test('a quick press on Pause after a tap on the picture pauses the film', async ({ page }) => {
  await page.setViewportSize({ width: 915, height: 412 });
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  await showControls(page);
  const pause = await centreOf(button(page, 'Pause'));
  await expect(seekTrack(page)).toBeHidden();
  // So far ahead that the controls are drawn by then, however busy the machine is.
  const start = Date.now() + 2000;
  await tapAt(page, { x: 100, y: 150 }, start);
  await button(page, 'Pause').waitFor();
  for (const _frame of [1, 2, 3]) await page.evaluate(() => new Promise(requestAnimationFrame));
  await tapAt(page, pause, start + 250);
  await expect(button(page, 'Play')).toBeVisible();
});

test('at the side of a film a double tap jumps, also where the controls come up', async ({ page }) => {
  await page.setViewportSize({ width: 915, height: 412 });
  await enterAsGuest(page);
  await pressPlay(page, FILM);
  await sourceRow(page, 'KITE').click();
  await expectPlaying(page);
  await showControls(page);
  const { x, y, width, height } = (await seekTrack(page).boundingBox())!;
  const places = [{ x: x + width - 10, y: y + height / 2 }, await centreOf(button(page, 'Close player'))];
  await slowDown(page);
  for (const place of places) {
    // Where this very machine is so busy that the second tap comes too late, it does nothing.
    await expect(async () => {
      await expect(seekTrack(page)).toBeHidden();
      const before = (await film(page)).time;
      await doubleTap(page, place, async () => {});
      await expect(seekTrack(page)).toBeVisible();
      const jump = (await film(page)).time - before;
      expect(Math.abs(jump)).toBeGreaterThan(5);
      expect(Math.abs(jump)).toBeLessThan(20);
    }).toPass({ timeout: 90_000 });
  }
});
