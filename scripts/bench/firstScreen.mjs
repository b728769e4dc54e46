const RUNS = 5;
const GUEST = 'Continue without account';

/**
 * Runs in the page. Logs when the first control is usable (visible and not covered) and when Home has its first row.
 * Doesn't use Playwright's locators, since they would load a script of their own during the start.
 */
function watchForControls() {
  let isUsed = false;
  const isUsable = (control) => {
    const { x, y, width, height } = control.getBoundingClientRect();
    const hit = width > 0 && document.elementFromPoint(x + width / 2, y + height / 2);
    return hit && control.contains(hit);
  };
  const look = () => {
    const controls = document.querySelectorAll('#root :is(button, [role=button], [role=tab])');
    if (!isUsed && [...controls].some(isUsable)) {
      isUsed = true;
      console.debug('usableAt', performance.now());
    }
    if (document.querySelector('#root [aria-label*="View all in"]')) console.debug('titlesAt', performance.now());
    else requestAnimationFrame(look);
  };
  look();
}

/** Types of visitors, with what they did on their first visit, before the measured one. */
const visitors = {
  'a new visitor': async () => {},
  'a guest': async (page) => {
    await page.getByRole('button', { name: GUEST }).click();
    await page.getByRole('tablist').waitFor();
  },
  'a signed-in user': async (page, { email, password }) => {
    await page.getByRole('textbox', { name: 'Email', exact: true }).fill(email);
    await page.getByRole('textbox', { name: 'Password', exact: true }).fill(password);
    await page.getByRole('button', { name: 'Sign In', exact: true }).click();
    await page.getByRole('tablist').waitFor();
  },
};

async function createAccount(backend) {
  const account = { email: 'bench@example.org', username: 'bench', password: 'Password1' };
  const post = async (path, body, headers = {}) => {
    const response = await fetch(backend + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify(body),
    });
    return (await response.json()).data;
  };
  const { tokens } = await post('/auth/register', { ...account, profileName: 'Main', uiLanguage: 'en' });
  const mails = await (await fetch(`${backend}/test/emails?to=${account.email}`)).json();
  const { code } = mails.data.at(-1);
  await post('/auth/verify-email', { code }, { Authorization: `Bearer ${tokens.accessToken}` });
  return account;
}

const median = (times) => times.sort((a, b) => a - b)[times.length >> 1];

async function slowDown(page) {
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  await page.addInitScript(watchForControls);
}

/** Opens the app. Returns the times that `watchForControls` logs under the names in `moments`. */
async function timesOf(page, app, moments) {
  const sent = moments.map((moment) =>
    page.waitForEvent('console', { predicate: (line) => line.text().startsWith(moment), timeout: 60_000 }),
  );
  await page.goto(app);
  return (await Promise.all(sent)).map((line) => Number(line.text().split(' ')[1]));
}

/** Measures a visit with an empty cache. */
async function firstVisit(browser, app) {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  await slowDown(page);
  const [time] = await timesOf(page, app, ['usableAt']);
  await page.close();
  return time;
}

/** Measures the time from the first request to the first usable control, with the CPU slowed down four times. */
export default async ({ app, backend, browser }) => {
  const account = await createAccount(backend);
  const cold = [];
  for (let run = 0; run < RUNS; run++) cold.push(await firstVisit(browser, app));
  const rows = [['First usable screen at the very first visit', median(cold), 'ms']];
  for (const [name, prepare] of Object.entries(visitors)) {
    const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
    const page = await context.newPage();
    await page.goto(app);
    await page.getByRole('button', { name: GUEST }).waitFor();
    await prepare(page, account);
    await slowDown(page);
    const moments = name === 'a new visitor' ? ['usableAt'] : ['usableAt', 'titlesAt'];
    const runs = [];
    for (let run = 0; run < RUNS; run++) runs.push(await timesOf(page, app, moments));
    await context.close();
    const labels = ['First usable screen', 'First titles on Home'];
    for (const at of moments.keys()) rows.push([`${labels[at]} for ${name}`, median(runs.map((run) => run[at])), 'ms']);
  }
  return rows;
};
