// What "react-native" means in the page: react-native-web, and what it lacks: touch areas
// larger than what is drawn, text that shrinks to fit, a window
// that keeps its size under a keyboard, and a registry that libraries look up.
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

// The libraries for gestures and motion wrap these two while they load, which would add 100 KB that nothing uses.
function LeftOut(): never {
  throw new Error('FlatList and Animated are left out of the page: use LegendList and reanimated');
}
export const FlatList = LeftOut;
export const Animated = { createAnimatedComponent: () => LeftOut };
