import type { Page } from '@playwright/test';

/** The next request of this kind reaches its server, which does what it asks, and the answer gets lost on its way back. */
export async function loseNextAnswer(page: Page, method: string, path: string): Promise<void> {
  let isLost = false;
  await page.route('**/http', async (route) => {
    const [wanted = '{}'] = (route.request().postData() ?? '').split('\n');
    const { url = '', method: asked = 'GET' } = JSON.parse(wanted);
    if (isLost || asked !== method || !new URL(url).pathname.startsWith(path)) return route.fallback();
    isLost = true;
    await route.fetch();
    await route.abort();
  });
}
