/*
 * Tests how `ArtController` steps through candidate URLs, gives up and retries. Fake timers
 * replace real waiting, and `createArt` supplies an environment whose network and foreground
 * events are emitted by hand. The tests drive the handlers as an image view would and compare
 * `snapshot()` after each step.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createListeners } from '#/platform/subscription';
import { ART_LOAD_TIMEOUT_MS, ART_NETWORK_SETTLE_MS, ART_RETRY_MS, ArtController } from './ArtController';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function createArt(...addresses: string[]) {
  const network = createListeners('network');
  const foreground = createListeners('foreground');
  const onChange = vi.fn();
  const arePicturesLoading = vi.fn(() => false);
  const art = new ArtController(
    {
      arePicturesLoading,
      setTimeout: (run, ms) => setTimeout(run, ms),
      clearTimeout: (timer) => clearTimeout(timer),
      onNetworkReturn: network.add,
      onForeground: foreground.add,
    },
    onChange,
  );
  // This already starts the load timeout for the first URL, without calling `onChange`.
  art.setCandidates(addresses);
  return { art, network, foreground, arePicturesLoading, onChange };
}

const A = { uri: 'a', failed: false };
const B = { uri: 'b', failed: false };
const FAILED = { uri: undefined, failed: true };

test('an error or a timeout leads to the next URL, and a loaded image stays', () => {
  // Empty and repeated addresses are dropped, which leaves a, b and c, so one error leads straight
  // to b.
  const { art, onChange } = createArt('a', 'a', '', 'b', 'c');
  expect(art.snapshot()).toEqual(A);
  art.handleError();
  expect(art.snapshot()).toEqual(B);
  vi.advanceTimersByTime(ART_LOAD_TIMEOUT_MS);
  expect(art.snapshot()).toEqual({ uri: 'c', failed: false });
  expect(onChange).toHaveBeenCalledTimes(2);
  art.handleLoad();
  art.handleError();
  // The load has stopped the timer and errors after it are ignored, so c stays.
  vi.advanceTimersByTime(ART_LOAD_TIMEOUT_MS);
  expect(art.snapshot()).toEqual({ uri: 'c', failed: false });
});

test('on a slow connection no second URL is tried while images are loading', () => {
  const { art, arePicturesLoading } = createArt('a', 'b');
  arePicturesLoading.mockReturnValue(true);
  // Each expiry finds images still loading and starts another full timeout instead of moving on.
  vi.advanceTimersByTime(10 * ART_LOAD_TIMEOUT_MS);
  expect(art.snapshot()).toEqual(A);
  arePicturesLoading.mockReturnValue(false);
  vi.advanceTimersByTime(ART_LOAD_TIMEOUT_MS);
  expect(art.snapshot()).toEqual(B);
});

test('the timeout does not start before the image is requested', () => {
  const { art } = createArt('a', 'b');
  // Stops the timer that `setCandidates` started; only `handleRequest` starts it again.
  art.handleWaiting();
  vi.advanceTimersByTime(10 * ART_LOAD_TIMEOUT_MS);
  expect(art.snapshot()).toEqual(A);
  art.handleRequest();
  vi.advanceTimersByTime(ART_LOAD_TIMEOUT_MS);
  expect(art.snapshot()).toEqual(B);
});

test('a failed list is retried once after a delay, once when the network returns, and on each return to the foreground', () => {
  const { art, network, foreground } = createArt('a');
  art.handleError();
  expect(art.snapshot()).toEqual(FAILED);
  vi.advanceTimersByTime(ART_RETRY_MS);
  expect(art.snapshot()).toEqual(A);
  art.handleError();
  // The delayed retry is used up, so even ten times the delay brings no other.
  vi.advanceTimersByTime(10 * ART_RETRY_MS);
  expect(art.snapshot()).toEqual(FAILED);

  network.emit();
  // The second event falls within the settle delay of the first and starts no timer of its own.
  network.emit();
  vi.advanceTimersByTime(ART_NETWORK_SETTLE_MS);
  expect(art.snapshot()).toEqual(A);
  art.handleError();
  // The restart after the network retry ended the network subscription, so this event has no
  // effect.
  network.emit();
  vi.advanceTimersByTime(10 * ART_NETWORK_SETTLE_MS);
  expect(art.snapshot()).toEqual(FAILED);

  // Foreground retries have no limit and no delay, so each visit shows the URL again at once.
  for (let visit = 0; visit < 3; visit++) {
    foreground.emit();
    expect(art.snapshot()).toEqual(A);
    art.handleError();
  }
  foreground.emit();
  art.handleLoad();
  // The load ended the foreground subscription, so nothing restarts and no timer is left.
  foreground.emit();
  expect(vi.getTimerCount()).toBe(0);
});

test('the same list changes nothing; another one, or the same after dispose, starts again', () => {
  const { art, foreground, onChange } = createArt('a');
  art.handleError();
  expect(art.setCandidates(['a'])).toBe(false);
  expect(art.snapshot()).toEqual(FAILED);
  expect(art.setCandidates(['b'])).toBe(true);
  onChange.mockClear();
  // The new list cancelled the retry of the old one. This wait is shorter than the load timeout,
  // so b is still loading.
  vi.advanceTimersByTime(ART_RETRY_MS);
  foreground.emit();
  expect(onChange).not.toHaveBeenCalled();
  expect(art.snapshot()).toEqual(B);

  art.handleError();
  art.dispose();
  expect(vi.getTimerCount()).toBe(0);
  // After `dispose` even an unchanged key counts as new, so a reused controller can start again.
  expect(art.setCandidates(['b'])).toBe(true);
  expect(art.snapshot()).toEqual(B);
  art.setCandidates([]);
  // With an empty list an error returns early: nothing is marked as failed and no retry is
  // scheduled.
  art.handleError();
  expect(art.snapshot()).toEqual({ uri: undefined, failed: false });
  expect(vi.getTimerCount()).toBe(0);
});
