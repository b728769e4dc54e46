const RUNS = 5;

/** From the first byte asked for to the first heading or control that can be seen, with a CPU four times slower. */
export default async ({ app, browser }) => {
  const times = [];
  for (let run = 0; run < RUNS; run++) {
    const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
    const page = await context.newPage();
    const session = await context.newCDPSession(page);
    await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
    await page.addInitScript(() => {
      const look = () => {
        const found = document.querySelector('#root :is(h1, h2, button, [role=heading], [role=button])');
        if (found?.checkVisibility({ opacityProperty: true })) globalThis.firstScreenAt = performance.now();
        else requestAnimationFrame(look);
      };
      look();
    });
    await page.goto(app);
    const seen = await page.waitForFunction(() => globalThis.firstScreenAt, null, { timeout: 60_000 });
    times.push(await seen.jsonValue());
    await context.close();
  }
  return [['First screen, CPU slowed 4 times', times.sort((a, b) => a - b)[RUNS >> 1], 'ms']];
};
