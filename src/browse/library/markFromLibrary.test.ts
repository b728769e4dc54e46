import { beforeEach, expect, test, vi } from 'vitest';
import { createRandom } from '../../../tests/simulation/simulatedTime';
import { createSimulatedWorld } from '../../../tests/simulation/simulatedWorld';
import { deferred } from '../../../tests/support/fakeBackend';
import { markSeriesFromLibrary } from './markFromLibrary';

const SERIES = { imdbId: 'tt5', type: 'series', title: 'Series', addedAt: '2026-01-01T00:00:00.000Z' };
const EPISODES = [1, 2, 3].map((episode) => ({ season: 1, episode, released: '2020-01-01' }));

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

function setUp() {
  const world = createSimulatedWorld(createRandom(1));
  const phone = world.addDevice('phone', 'anna');
  const result = deferred<typeof EPISODES | Error>();
  const services = {
    library: phone.library,
    profileId: phone.profileId,
    knownEpisodes: () => [],
    async loadEpisodes() {
      const received = await result.promise;
      if (received instanceof Error) throw received;
      return received;
    },
  };
  const marks = () => [phone.library().library[0]?.watched ?? false, phone.library().watchedIndex.length];
  return { world, phone, result, marks, mark: (to: boolean) => markSeriesFromLibrary(services, SERIES, to) };
}

test('the episodes of a marked series are marked once an add-on has listed them', async () => {
  const { world, result, marks, mark } = setUp();
  const marked = mark(true);
  expect(marks()).toEqual([true, 0]);
  result.resolve(EPISODES);
  await world.pass(5000);
  await marked;
  expect(marks()).toEqual([true, 3]);
  const unmarked = mark(false);
  await world.pass(5000);
  await unmarked;
  expect(marks()).toEqual([false, 0]);
});

test('episodes are not marked if the series was unmarked or the profile changed meanwhile', async () => {
  const first = setUp();
  const marked = first.mark(true);
  void first.mark(false);
  first.result.resolve(EPISODES);
  await marked;
  expect(first.marks()).toEqual([false, 0]);

  const second = setUp();
  const markedByAnna = second.mark(true);
  second.phone.show('ben');
  second.result.resolve(EPISODES);
  await markedByAnna;
  expect(second.marks()).toEqual([false, 0]);
});

test('a series whose episodes fail to load is not marked', async () => {
  const { result, marks, mark } = setUp();
  const marked = mark(true);
  result.resolve(new Error('offline'));
  await expect(marked).rejects.toThrow('offline');
  expect(marks()).toEqual([false, 0]);
});
