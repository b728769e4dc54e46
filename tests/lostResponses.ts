import type { Page } from '@playwright/test';

/**
 * The server processes the next matching request, but its response is lost. With `isCutOff`, all later requests fail
 * until `mend` is called.
 */
export async function loseNextResponse(page: Page, method: string, path: string, { isCutOff = false } = {}) {
  let state: 'waiting' | 'cut' | 'open' = 'waiting';
  await page.route('**/http', async (route) => {
    const [header = '{}'] = (route.request().postData() ?? '').split('\n');
    const { url = '', method: requestMethod = 'GET' } = JSON.parse(header);
    const isMatch = state === 'waiting' && requestMethod === method && new URL(url).pathname.startsWith(path);
    if (isMatch) {
      state = isCutOff ? 'cut' : 'open';
      await route.fetch();
      await route.abort();
    } else if (state === 'cut') await route.abort();
    else await route.fallback();
  });
  return {
    mend() {
      state = 'open';
    },
  };
}
