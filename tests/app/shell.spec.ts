import type { Page } from '@playwright/test';
import { fetchChunkUrls } from '../../scripts/build.mjs';
import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { enterAsGuest, signIn } from '../pages/enter';

const sizes = { phone: { width: 412, height: 915 }, tablet: { width: 1280, height: 800 } };
const splash = (page: Page) => page.getByLabel('Kinzo');
const tab = (page: Page, name: string) => page.getByRole('tab', { name });
const codeOf = async (app: string, screen: string): Promise<string> => (await fetchChunkUrls(app)).get(screen)!;
const isShown = (page: Page, name: string) => expect(tab(page, name)).toHaveAttribute('aria-selected', 'true');

/** Simulates a short loss of the network, after which the app checks its session and profiles again. */
async function loseNetworkBriefly(page: Page): Promise<void> {
  await page.evaluate(() => {
    // Only simulates the events: without a network, the code of the next screen couldn't load either.
    for (const isOnline of [false, true]) {
      Object.defineProperty(navigator, 'onLine', { configurable: true, get: () => isOnline });
      dispatchEvent(new Event(isOnline ? 'online' : 'offline'));
    }
  });
}

for (const [size, viewport] of Object.entries(sizes)) {
  test.describe(`on a ${size}`, () => {
    test.use({ viewport, screen: viewport });

    test('a guest returns to Home after a restart, with five tabs at the bottom', async ({ page }) => {
      await enterAsGuest(page);
      await isShown(page, 'Home');
      await page.reload();
      await isShown(page, 'Home');

      const names = ['Home', 'Discover', 'Library', 'Releases', 'Settings'];
      const bar = await page.getByRole('tablist').boundingBox();
      const width = Math.min(viewport.width, 560);
      expect(bar).toMatchObject({ x: (viewport.width - width) / 2, width });
      expect(bar!.y + bar!.height).toBe(viewport.height - 10);
      for (const [index, name] of names.entries()) {
        await tab(page, name).click();
        await isShown(page, name);
        const box = await tab(page, name).boundingBox();
        expect(box!.x + box!.width / 2).toBeCloseTo(bar!.x + ((index + 0.5) * width) / 5, 0);
      }
    });
  });
}

test.describe('with a tablet’s larger text', () => {
  test.use({ viewport: sizes.tablet, screen: sizes.tablet });

  test("font, scale and language are set before the app's code loads", async ({ page }) => {
    await page.addInitScript(() => {
      const readRules = () => {
        const sheet = document.querySelector<HTMLStyleElement>('#react-native-stylesheet')?.sheet;
        return [...(sheet?.cssRules ?? [])].map((rule) => rule.cssText).join('\n');
      };
      const { languages } = navigator;
      Object.defineProperty(navigator, 'languages', {
        get() {
          Object.assign(window, { rulesAtChoiceOfLanguage: readRules() });
          return languages;
        },
      });
      Object.assign(window, { readRules });
    });
    const log: string[] = [];
    page.on('console', (message) => log.push(message.text()));
    await page.goto('/');
    const title = page.getByRole('heading', { name: 'Welcome back' });
    await expect(title).toHaveCSS('font-family', /^Figtree/);
    await expect(title).toHaveCSS('font-size', '32px');
    expect(log.filter((line) => line.includes('by 1.14'))).toHaveLength(1);
    const [before, now] = await page.evaluate(() => {
      const { rulesAtChoiceOfLanguage, readRules } = window as unknown as {
        rulesAtChoiceOfLanguage: string;
        readRules(): string;
      };
      return [rulesAtChoiceOfLanguage, readRules()];
    });
    // The rule with this `z-index` is created when the splash screen's module loads, so it shows that app code has run.
    expect(before).toContain('{');
    expect(before).not.toContain('z-index: 999;');
    expect(now).toContain('z-index: 999;');
  });
});

test('back leads to Home, asks once and then leaves the app', async ({ page }) => {
  await page.clock.install();
  await enterAsGuest(page);
  await tab(page, 'Library').click();
  await isShown(page, 'Library');
  await page.goBack();
  await isShown(page, 'Home');
  // The message shows for two seconds. The paused clock keeps it visible on a busy machine.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.goBack();
  await expect(page.getByRole('status')).toHaveText('Press back again to exit');
  await isShown(page, 'Home');
  await page.goBack();
  await expect(page).toHaveURL('about:blank');
});

test('Escape closes screens but leaves no tab, and a guest can return from the sign-in screen', async ({ page }) => {
  await enterAsGuest(page);
  await tab(page, 'Settings').click();
  await page.keyboard.press('Escape');
  await isShown(page, 'Settings');
  await page.getByRole('button', { name: /^Sign In/ }).click();
  await expect(page.getByRole('heading', { name: 'Welcome back' })).toBeVisible();
  await page.getByRole('button', { name: 'Continue without account' }).click();
  await isShown(page, 'Home');
});

test('the splash screen shows until the first screen can render', async ({ page, baseURL }) => {
  await enterAsGuest(page);
  await isShown(page, 'Home');
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route(await codeOf(baseURL, 'HomeScreen'), (route) => held.then(() => route.continue()));
  await page.reload({ waitUntil: 'commit' });
  await expect(splash(page)).toBeVisible();
  await expect(tab(page, 'Home')).toHaveCount(0);
  release();
  await isShown(page, 'Home');
  await expect(splash(page)).toHaveCount(0);
});

test('a reload keeps the tab, and a new visit starts on Home', async ({ page }) => {
  await enterAsGuest(page);
  await tab(page, 'Library').click();
  await isShown(page, 'Library');
  for (const _ of ['first', 'second']) {
    await page.reload();
    await isShown(page, 'Library');
  }
  await page.goBack();
  await isShown(page, 'Home');
  await tab(page, 'Library').click();
  await page.goto('/index.html');
  await isShown(page, 'Home');
});

test('back works as soon as a screen is visible', async ({ page }) => {
  await enterAsGuest(page);
  await tab(page, 'Library').click();
  await isShown(page, 'Library');
  await page.addInitScript(() => {
    const watch = new MutationObserver(() => {
      if (!document.querySelector('[role=tab][aria-label=Library][aria-selected=true]')) return;
      watch.disconnect();
      history.back();
      document.body.dataset.pressed = 'yes';
    });
    watch.observe(document, { subtree: true, childList: true });
  });
  await page.reload();
  await expect(page.locator('body')).toHaveAttribute('data-pressed');
  await isShown(page, 'Home');
});

test('a signed-in user sees Home before the backend responds', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  await signIn(page, await backend.createAccount());
  await isShown(page, 'Home');
  await backend.planResponse({ path: '/profiles', method: 'GET', delayMs: 60_000 });
  await page.reload();
  await isShown(page, 'Home');
});

test('deleting a profile on another device leads to the profile picker', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const add = async (name: string) => (await account.request('POST', '/profiles', { name })).profile.id;
  const [second] = [await add('Second'), await add('Third')];
  await signIn(page, account, 'Second');
  await isShown(page, 'Home');
  await account.request('DELETE', `/profiles/${second}`);
  await loseNetworkBriefly(page);
  await expect(page.getByRole('tablist')).toHaveCount(0);
  await page
    .getByRole('dialog', { name: /deleted on another device\.$/ })
    .getByRole('button', { name: 'OK' })
    .click();
  await expect(page.getByRole('heading', { name: "Who's watching?" })).toBeVisible();
});

test('so does a profile that turns out to be deleted while Home renders for the first time', async ({
  page,
  world,
  baseURL,
}) => {
  const account = await backendClient(world.backend).createAccount();
  const { profile } = await account.request('POST', '/profiles', { name: 'Kid', isKid: true });
  await signIn(page, account, 'Kid');
  await isShown(page, 'Home');
  await page.goto('about:blank');
  await account.request('DELETE', `/profiles/${profile.id}`);
  await page.addInitScript(() => {
    const drawn = new Promise<void>((resolve) => {
      const look = () => document.querySelector('[role=tablist]') && resolve();
      new MutationObserver(look).observe(document, { childList: true, subtree: true });
    });
    // Delays the profile's responses until the tabs are rendered. Their bodies are already read by then, so that all
    // resolve at once.
    const ask = window.fetch;
    window.fetch = async (address, init) => {
      const response = await ask(address, init);
      if (!String(init?.body).includes('X-Profile-Id')) return response;
      const chunks = [new Uint8Array(await response.arrayBuffer())];
      if (String(init?.body).includes('/profiles"')) console.log('The profiles have come');
      await drawn;
      return Object.defineProperty(response, 'body', {
        value: new ReadableStream({ pull: (body) => (chunks.length ? body.enqueue(chunks.pop()) : body.close()) }),
      });
    };
  });
  const profilesLoaded = page.waitForEvent('console', (message) => message.text() === 'The profiles have come');
  await page.route(await codeOf(baseURL, 'HomeScreen'), (route) => profilesLoaded.then(() => route.continue()));
  await page.goto('/');
  await profilesLoaded;
  await page
    .getByRole('dialog', { name: /^Profile deleted/ })
    .getByRole('button', { name: 'OK' })
    .click();
  await expect(page.getByRole('heading', { name: "Who's watching?" })).toBeVisible();
});

test('a revoked session leads to the sign-in screen, without a way back', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await signIn(page, account);
  await tab(page, 'Library').click();
  await backend.endSessions(account.email);
  await loseNetworkBriefly(page);
  await expect(tab(page, 'Library')).toHaveCount(0);
  await expect(page.getByRole('button', { name: 'Continue without account' })).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(page.getByRole('button', { name: 'Continue without account' })).toBeVisible();
});

test('a screen whose code fails to load says so, and opens after a restart', async ({ page, baseURL }) => {
  const code = await codeOf(baseURL, 'AuthScreen');
  await page.route(code, (route) => route.abort());
  await page.goto('/');
  await expect(page.getByRole('alert')).toContainText('Something went wrong');
  const tryAgain = page.getByRole('button', { name: 'Try again' });
  // Simulates that Kinzo has stopped. The app must not reload then, since the browser would show its own error page.
  await page.context().setOffline(true);
  await tryAgain.click();
  await expect(page.getByRole('alert')).toContainText("Kinzo isn't running on this computer");
  await page.context().setOffline(false);
  await page.unroute(code);
  await tryAgain.click();
  await expect(page.getByRole('button', { name: 'Continue without account' })).toBeVisible();
});

test('back leaves a screen whose code fails to load', async ({ page, baseURL }) => {
  await enterAsGuest(page);
  await page.route(await codeOf(baseURL, 'LicensesScreen'), (route) => route.abort());
  await tab(page, 'Settings').click();
  await page.getByRole('button', { name: /^About/ }).click();
  await page.getByRole('button', { name: 'Open-source licenses' }).click();
  await page.getByRole('alert').getByRole('button', { name: 'Go back' }).click();
  await isShown(page, 'Settings');
});

test("a covered screen isn't measured when a title opens or a font loads", async ({ page }) => {
  await enterAsGuest(page);
  await tab(page, 'Settings').click();
  await expect(page.getByRole('button', { name: /^General/ })).toBeVisible();
  await tab(page, 'Home').click();
  await page.evaluate(() => {
    const counted = Object.assign(window, { measuredUnseen: 0 });
    const watch = <Kind extends Element | Range>(prototype: Kind, elementOf: (measured: Kind) => Element | null) => {
      const measure = prototype.getBoundingClientRect;
      prototype.getBoundingClientRect = function (this: Kind) {
        if (elementOf(this)?.closest('[data-hidden]')) counted.measuredUnseen++;
        return measure.call(this);
      };
    };
    watch(Element.prototype, (element) => element);
    watch(Range.prototype, ({ startContainer }) => startContainer.parentElement);
  });
  await page
    .getByRole('button', { name: /^Kingdom of Embers/ })
    .first()
    .click();
  await expect(page.getByRole('heading', { name: 'Cast' })).toBeVisible();
  const measuredUnseen = await page.evaluate(async () => {
    document.fonts.dispatchEvent(new Event('loadingdone'));
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    return (window as unknown as { measuredUnseen: number }).measuredUnseen;
  });
  expect(measuredUnseen).toBe(0);
});

test('a hidden tab is invisible in browsers without `content-visibility` too', async ({ page }) => {
  await page.route('**/*.css', async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: (await response.text()).replaceAll('content-visibility', 'unknown') });
  });
  await enterAsGuest(page);
  await tab(page, 'Discover').click();
  // Behind the ratings, which appear once they have loaded.
  const blurredPictures = page.locator('img[style*="blur"]').filter({ visible: true });
  await expect(blurredPictures).not.toHaveCount(0);
  await tab(page, 'Settings').click();
  const setting = page.getByText('Theme, the Home screen');
  await expect(setting).toBeVisible();
  await expect(blurredPictures).toHaveCount(0);
  await tab(page, 'Home').click();
  await expect(setting).toBeHidden();
});

test("a title that isn't for kids closes on a kid’s profile", async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  await account.request('POST', '/profiles', { name: 'Kid', isKid: true });
  await signIn(page, account, 'Kid');
  await page.goto('/dev.html?page=screens');
  await page.getByRole('button', { name: 'tt9910025' }).click();
  const dialog = page.getByRole('dialog', { name: 'Not available on this profile' });
  await dialog.getByRole('button', { name: 'OK' }).click();
  await expect(page.getByRole('list')).toBeVisible();
});

test.describe('the stack of screens', () => {
  const title = (page: Page, id: string) => page.getByRole('heading', { name: id, exact: true });
  const note = (page: Page, id: string) => page.getByRole('textbox', { name: `Note on ${id}`, exact: true });
  const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
  const movements = (page: Page) => page.evaluate(() => (window as { movements?: number }).movements ?? 0);

  test.beforeEach(async ({ page }) => {
    await page.addInitScript(() => {
      const { animate } = Element.prototype;
      const counted = window as { movements?: number };
      Element.prototype.animate = function (...how) {
        counted.movements = (counted.movements ?? 0) + 1;
        return animate.apply(this, how);
      };
    });
    await page.goto('/dev.html?page=screens');
  });

  test("a covered screen can't be used, and keeps its state", async ({ page }) => {
    const opener = page.getByRole('button', { name: 'Title 30', exact: true });
    await opener.focus();
    await page.keyboard.press('Enter');
    expect(await movements(page)).toBe(1);
    await expect(page.getByRole('list')).toBeHidden();
    await note(page, 'Title 30').fill('seen');
    await press(page, 'More like this');
    await expect(title(page, 'Title 30')).toBeHidden();
    await press(page, 'Back');
    await expect(note(page, 'Title 30')).toHaveValue('seen');
    await press(page, 'Back');
    await expect(opener).toBeInViewport();
    await expect(opener).toBeFocused();
  });

  test("in a hidden tab, where animations don't end, a replaced screen is removed at once", async ({ page }) => {
    await press(page, 'Title 1');
    await expect(page.getByRole('list')).toBeHidden();
    await page.evaluate(() => {
      const { animate } = Element.prototype;
      Element.prototype.animate = function (...how) {
        const run = animate.apply(this, how);
        run.pause();
        return run;
      };
    });
    const left = (id: string) => page.getByLabel(`Note on ${id}`, { exact: true });
    await press(page, 'Instead');
    await expect(left('Title 1')).toHaveCount(1);
    await page.evaluate(() => {
      Object.defineProperty(document, 'visibilityState', { value: 'hidden' });
      document.dispatchEvent(new Event('visibilitychange'));
    });
    await expect(left('Title 1')).toHaveCount(0);
    await press(page, 'Instead');
    await expect(left('Title 1 instead')).toHaveCount(0);
  });

  test('it emits events for shown and covered screens, but none when a screen in the middle is removed', async ({
    page,
  }) => {
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await press(page, 'Title 1');
    await press(page, 'More like this');
    await press(page, 'Instead');
    expect(await movements(page)).toBe(0);
    const events = [
      'list covered',
      'Title 1 shown',
      'Title 1 covered',
      'Title 1 more shown',
      'Title 1 more covered',
      'Title 1 more instead shown',
    ];
    await press(page, 'Events');
    await expect(page.getByRole('status')).toHaveText(events.join(', '));
    await press(page, 'Drop the middle');
    await press(page, 'Events');
    await expect(page.getByRole('status')).toHaveText('');
    await press(page, 'Back');
    await expect(page.getByRole('list')).toBeVisible();
  });
});
