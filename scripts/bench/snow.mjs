const SECONDS = 5;

/** What falling snow costs the logic thread while nothing else happens, beyond what the same page costs without it. */
export default async ({ app, browser }) => {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');

  const busyMs = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration').value;
  };
  const costOf = async (topic) => {
    await page.goto(`${app}/dev.html?page=gallery&theme=winter&topic=${topic}`);
    await page.getByRole('heading').first().waitFor();
    await page.waitForTimeout(2000);
    const before = await busyMs();
    await page.waitForTimeout(1000 * SECONDS);
    return (await busyMs()) - before;
  };

  const cost = (await costOf('winter')) - (await costOf('themes'));
  await page.close();
  return [['Snow at rest, of each second', cost / SECONDS, 'ms']];
};
