// What "react-native" means in the page: react-native-web, and the one registry that libraries look up and it lacks.
export * from 'react-native-web';

export const TurboModuleRegistry = {
  get: () => null,
  getEnforcing(name: string): never {
    throw new Error(`No native module ${name} in the browser`);
  },
};
