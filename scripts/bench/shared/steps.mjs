// Helpers for the benchmarks, many of them from the end-to-end tests.
import { createServer } from 'node:http';
import { register } from 'tsx/esm/api';

register();
export const { backendClient } = await import('../../../tests/backend.ts');
export const { enterAsGuest, signIn } = await import('../../../tests/pages/enter.ts');
export const { button, described, press } = await import('../../../tests/pages/locators.ts');
export const { accountWithAddons, addAddons } = await import('../../../tests/pages/addonsPage.ts');
export const { sampleTitles, watchPartOf } = await import('../../../tests/pages/libraryPage.ts');
export const { planSample, resetSamples } = await import('../../../tests/samples.ts');
export const { openSettings } = await import('../../../tests/pages/settingsPage.ts');

export const median = (numbers) => numbers.toSorted((a, b) => a - b)[numbers.length >> 1];

export async function startHost(response) {
  const server = createServer(response);
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return { address: `http://127.0.0.1:${server.address().port}`, stop: () => server.close().closeAllConnections() };
}
