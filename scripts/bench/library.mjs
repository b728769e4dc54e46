import { register } from 'tsx/esm/api';

register();
const { backendClient } = await import('../../tests/backend.ts');

/** Measures saving the position while watching (every 5 s) and editing a title, with the CPU slowed down four times. */
export default async ({ app, backend, browser }) => {
  const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
  const page = await context.newPage();
  const press = (name) => page.getByRole('button', { name, exact: true }).click();
  await page.goto(`${app}/dev.html?page=libraryBench`);
  await press('Continue without account');
  await page.getByRole('heading', { name: 'Guest' }).waitFor();
  await press('Register');
  const code = page.getByLabel('Code');
  await code.waitFor();
  await code.fill(await backendClient(backend).lastCode('library@example.org'));
  await page.getByRole('heading', { name: 'library' }).waitFor();
  // Waits until the guest's library is uploaded to the account.
  let askedAt = Date.now();
  page.on('request', () => {
    askedAt = Date.now();
  });
  while (Date.now() - askedAt < 3000) await page.waitForTimeout(200);
  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  await press('Measure');
  const result = page.getByText(/for a save/);
  const [save, edit] = (await result.textContent()).match(/[\d.]+(?= ms)/g).map(Number);
  await context.close();
  return [
    ['Save while watching, 5,000 titles, CPU slowed 4 times', save, 'ms'],
    ['Edit of one of 5,000 titles, CPU slowed 4 times', edit, 'ms'],
  ];
};
