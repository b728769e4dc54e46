/** What the device says of itself; a fact that it does not tell is undefined. */
export interface DeviceFacts {
  model: string | undefined;
  osVersion: string | undefined;
  /** The platform's version as a number, the way feature checks ask for it. */
  platformVersion: number;
  appVersion: string;
  isDevelopmentBuild: boolean;
}

export const deviceFacts: DeviceFacts = {
  model: undefined,
  osVersion: undefined,
  // A current browser can do what the newest phones can, the live blur above all.
  platformVersion: 35,
  appVersion: __APP_VERSION__,
  isDevelopmentBuild: __DEV__,
};
