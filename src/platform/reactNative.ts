// Replaces "react-native" in the browser: react-native-web, with what it lacks: `hitSlop`, text that shrinks to fit, a
// window size that ignores the on-screen keyboard, and `TurboModuleRegistry`, which libraries use.
export * from 'react-native-web';
export { useWindowDimensions } from './device/windowSize';
export { ActivityIndicator } from './views/ActivityIndicator';
export { Pressable } from './views/Pressable';
export { Text } from './views/text/Text';
export { TextInput } from './views/text/TextInput';

export const TurboModuleRegistry = {
  get: () => null,
  getEnforcing(name: string): never {
    throw new Error(`No native module ${name} in the browser`);
  },
};

// Stubs, since the gesture and animation libraries wrap `FlatList` and `Animated` on import. The real ones would add
// 100 KB of unused code.
function LeftOut(): never {
  throw new Error('FlatList and Animated are left out of the page: use LegendList and reanimated');
}
export const FlatList = LeftOut;
export const Animated = { createAnimatedComponent: () => LeftOut };
