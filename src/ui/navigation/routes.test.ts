import { expect, test, vi } from 'vitest';
import { useRootNavigation } from './routes';

vi.mock('@react-navigation/native', () => {
  const root = { isFocused: () => true, navigate: () => 'root' };
  return { useNavigation: () => ({ isFocused: () => false, navigate: () => 'tabs', getParent: () => root }) };
});

test("a hidden tab isn't focused, although the root stack's screen is", () => {
  const { isFocused, navigate } = useRootNavigation();
  expect([isFocused(), navigate('Home' as never)]).toEqual([false, 'root']);
});
