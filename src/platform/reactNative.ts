// What "react-native" means in the page: react-native-web, and what it lacks: touch areas
// larger than what is drawn, text that shrinks to fit, a window
// that keeps its size under a keyboard, and a registry that libraries look up.
export * from 'react-native-web';
export { Pressable } from './Pressable';
export { Text } from './Text';
export { TextInput } from './TextInput';
export { useWindowDimensions } from './windowSize';

export const TurboModuleRegistry = {
  get: () => null,
  getEnforcing(name: string): never {
    throw new Error(`No native module ${name} in the browser`);
  },
};
