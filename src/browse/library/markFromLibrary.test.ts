import { beforeEach, expect, test, vi } from 'vitest';
import { createRandom } from '../../../tests/simulation/simulatedTime';
import { createSimulatedWorld } from '../../../tests/simulation/simulatedWorld';
import { later } from '../../../tests/support/fakeBackend';
import { markSeriesFromLibrary } from './markFromLibrary';

const SERIES = { imdbId: 'tt5', type: 'series', title: 'Series', addedAt: '2026-01-01T00:00:00.000Z' };
const EPISODES = [1, 2, 3].map((episode) => ({ season: 1, episode, released: '2020-01-01' }));

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

function setUp() {
  const world = createSimulatedWorld(createRandom(1));
  const phone = world.addDevice('phone', 'anna');
  const result = later<typeof EPISODES | Error>();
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
  const standing = () => [phone.library().library[0]?.watched ?? false, phone.library().watchedIndex.length];
  return { world, phone, answer: result, standing, mark: (to: boolean) => markSeriesFromLibrary(services, SERIES, to) };
}

test('the episodes of a series that is marked follow when an add-on has told of them', async () => {
  const { world, answer: result, standing, mark } = setUp();
  const marked = mark(true);
  expect(standing()).toEqual([true, 0]);
  result.resolve(EPISODES);
  await world.pass(5000);
  await marked;
  expect(standing()).toEqual([true, 3]);
  const unmarked = mark(false);
  await world.pass(5000);
  await unmarked;
  expect(standing()).toEqual([false, 0]);
});

test('they do not when the mark was taken back, or somebody else watches by then', async () => {
  const first = setUp();
  const marked = first.mark(true);
  void first.mark(false);
  first.answer.resolve(EPISODES);
  await marked;
  expect(first.standing()).toEqual([false, 0]);

  const second = setUp();
  const markedByAnna = second.mark(true);
  second.phone.show('ben');
  second.answer.resolve(EPISODES);
  await markedByAnna;
  expect(second.standing()).toEqual([false, 0]);
});

test('a series that nobody can be asked about is not marked', async () => {
  const { answer: result, standing, mark } = setUp();
  const marked = mark(true);
  result.resolve(new Error('offline'));
  await expect(marked).rejects.toThrow('offline');
  expect(standing()).toEqual([false, 0]);
});
