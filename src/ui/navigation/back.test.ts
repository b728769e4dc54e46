import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { BackPress } from '#/platform/input/back';
import { addBackStep, handleBackPress } from './back';

/** Simulated app state, and the toasts shown. */
const app = vi.hoisted(() => ({ overlays: 0, search: '', screens: ['MainTabs'], tab: 'Home', toasts: [] as string[] }));

vi.mock('#/ui/overlay/overlayStack', () => ({ closeTopOverlay: () => app.overlays > 0 && app.overlays-- > 0 }));
vi.mock('#/platform/toast', () => ({ showSystemToast: (text: string) => app.toasts.push(text) }));
vi.mock('./navigationRef', () => ({
  navigationRef: {
    isReady: () => true,
    getRootState: () => ({ index: app.screens.length - 1, routes: app.screens.map((name) => ({ name })) }),
    canGoBack: () => app.screens.length > 1 || app.tab !== 'Home',
    goBack() {
      if (app.screens.length > 1) app.screens.pop();
      else app.tab = 'Home';
    },
  },
}));

const open = { overlays: 1, search: 'ember', screens: ['MainTabs', 'Metadata'], tab: 'Search', toasts: [] };
const press = (by: BackPress) => [handleBackPress(by), app.overlays, app.search, app.screens.length, app.tab];

beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(app, structuredClone(open));
  return addBackStep({
    has: () => app.search !== '',
    run() {
      app.search = '';
    },
  });
});

test('back closes what is open from the top down, leads over Home and asks before it leaves the app', () => {
  expect(press('button')).toEqual([true, 0, 'ember', 2, 'Search']);
  expect(press('button')).toEqual([true, 0, '', 2, 'Search']);
  expect(press('button')).toEqual([true, 0, '', 1, 'Search']);
  expect(press('button')).toEqual([true, 0, '', 1, 'Home']);
  expect([handleBackPress('button'), app.toasts]).toEqual([true, ['Press back again to exit']]);
  vi.advanceTimersByTime(2001);
  expect([handleBackPress('button'), app.toasts.length]).toEqual([true, 2]);
  app.overlays = 1;
  expect([handleBackPress('button'), handleBackPress('button'), app.toasts.length]).toEqual([true, true, 3]);
  vi.advanceTimersByTime(2000);
  expect(handleBackPress('button')).toBe(false);
});

test('back first undoes the newest of a screen’s steps', () => {
  const run = vi.fn();
  onTestFinished(addBackStep({ has: () => true, run }));
  app.overlays = 0;
  expect([press('button'), run.mock.calls.length]).toEqual([[true, 0, 'ember', 2, 'Search'], 1]);
});

test('Escape closes what is open, and then does nothing', () => {
  for (let presses = 0; presses < 3; presses++) press('escape');
  expect([press('escape'), press('escape')]).toEqual(Array(2).fill([true, 0, '', 1, 'Search']));
  expect(app.toasts).toEqual([]);
});

test('back on the sign-in screen exits at once', () => {
  Object.assign(app, { overlays: 0, search: '', screens: ['Auth'], tab: 'Home' });
  expect(handleBackPress('button')).toBe(false);
});
