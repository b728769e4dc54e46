import { expect, test, vi } from 'vitest';
import { type RootNavigation, rootNavigationOf } from './routes';

// Can't be loaded in Node.
vi.mock('@react-navigation/native', () => ({}));

test("a hidden tab isn't focused, although the root stack's screen is", () => {
  const root = { isFocused: () => true, navigate: () => 'root' };
  const tab = { isFocused: () => false, navigate: () => 'tabs', getParent: () => root };
  const { isFocused, navigate } = rootNavigationOf(tab as unknown as RootNavigation);
  expect([isFocused(), navigate('Home' as never)]).toEqual([false, 'root']);
});
