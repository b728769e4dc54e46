import type { NetworkState } from '#/core/network';
import type { KeyValueStorage } from '#/core/storage';
import type { AppStateValue } from '#/platform/device/appState';
import type { DeviceInfo } from '#/platform/device/deviceInfo';
import type { NativeModules } from '#/platform/device/nativeModules';
import type { HttpFunction } from '#/platform/http';

export type TelemetryCategory = 'api' | 'addon' | 'sync' | 'party' | 'playback' | 'friends' | 'crash' | 'other';

/** A failure, described without persons, titles or addresses. Texts are also scrubbed and shortened. */
export interface TelemetryEvent {
  category: TelemetryCategory;
  errorType: string;
  errorCode?: string;
  stage?: string;
  message?: string;
  stack?: string;
  /** Space-separated `key=value` tokens. */
  context?: string;
  [more: string]: unknown;
}

export interface PlaybackErrorReport {
  errorType: string;
  errorCode?: string;
  engine?: string;
  stage?: string;
  codec?: string;
  message?: string;
  stack?: string;
  context?: string;
}

export interface TelemetryServices {
  baseURL: string;
  productionURL?: string;
  http: HttpFunction;
  storage: KeyValueStorage;
  device: DeviceInfo;
  native: NativeModules;
  readNetwork(): Promise<NetworkState>;
  appState(): AppStateValue;
  onUncaughtError(listener: (error: unknown) => void): unknown;
  now(): number;
}
