import { expect, test, vi } from 'vitest';
import type { HomeRow } from '#/cards/rows/homeRow';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import type { MediaServerClient } from '../client/mediaServerClient';
import { MediaServerError } from '../client/mediaServerError';
import { mediaServerRegistry } from '../registry/mediaServerRegistry';
import type { ServerItem } from '../rules/serverItems';
import { subscribeServerHomeRows } from './serverHomeRows';

test.each(['OFFLINE', 'ERROR'] as const)('after %s, a server is retried, and it keeps its rows', async (status) => {
  vi.useFakeTimers();
  let isOff = true;
  let asked = 0;
  const film: ServerItem = { Id: 'a', Type: 'Movie', Name: 'Film', ProviderIds: { Imdb: 'tt1' } };
  const client = {
    async resume() {
      asked += 1;
      if (isOff) throw new MediaServerError(status);
      return [film];
    },
    nextUp: async () => [],
    views: async () => [{ id: 'v', name: 'Films', collectionType: 'movies' }],
    async items() {
      if (isOff) throw new MediaServerError(status);
      return { items: [film] };
    },
  };
  vi.spyOn(mediaServerRegistry, 'clientFor').mockResolvedValue(client as unknown as MediaServerClient);
  let rows: HomeRow[] = [];
  const titles = () =>
    rows.map(({ continueItems = [], items }) => [
      ...continueItems.map(({ title }) => title),
      ...items.map(({ name }) => name),
    ]);
  let show = () => {};
  const seen = new Promise<void>((resolve) => {
    show = resolve;
  });
  const { reload, end } = subscribeServerHomeRows(
    { profileId: 'p', entries: [{ id: 'e' } as MediaServerEntry] },
    [],
    (published) => {
      rows = published;
    },
    () => seen,
  );
  await vi.advanceTimersByTimeAsync(600_000);
  expect([asked, titles()]).toEqual([1, [[]]]);
  show();
  isOff = false;
  await vi.advanceTimersByTimeAsync(0);
  expect([asked, titles()]).toEqual([2, [['Film'], ['Film']]]);

  isOff = true;
  reload();
  await vi.advanceTimersByTimeAsync(0);
  expect(titles()).toEqual([['Film'], ['Film']]);
  end();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(asked).toBe(3);
  vi.useRealTimers();
});
