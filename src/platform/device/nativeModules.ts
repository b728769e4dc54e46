import { openLink, videoPageUrl } from '#/platform/links';
import { favicon } from '#/platform/pictures/favicon';
import { imagePicker } from '#/platform/pictures/imagePicker';
import type { Unsubscribe } from '#/platform/subscription';
import { type P2pModule, p2p } from '#/platform/transfers/p2p';
import { type ServerDiscovery, serverDiscovery } from '#/platform/transfers/serverDiscovery';
import { decoders } from './decoders';
import { systemUi } from './fullScreen';

/** The app's native modules, by name. A module that the device lacks is undefined, and every caller handles that. */
export interface NativeModules {
  KinzoNativeCrash?: {
    pending(): Promise<unknown[]>;
    acknowledge(id: string): Promise<void>;
    setEnabled(enabled: boolean): void;
    setScreen(name: string): void;
  };
  KinzoDolbyVision?: {
    isDebugBuild?: boolean;
    getStatus?(): Promise<Record<string, unknown>>;
    getAudioDecoderCapabilities?(): Promise<Record<string, unknown>>;
  };
  KinzoSystemUi?: {
    setPlayerImmersive(on: boolean, isNextEpisode?: boolean): void;
    /** Missing on devices where the player always fills the screen. `firstClickAt` is the start of a double click. */
    toggleFullScreen?(firstClickAt?: number): void;
    /** The part of the system's navigation bar that the safe area doesn't include, in pixels. */
    getBottomNavigationInset?(): number;
  };
  KinzoAppIcon?: {
    setIcon(id: string): Promise<string>;
    getIcon(): Promise<string>;
    getLaunchIcon(): string;
    launchLogoReady(): void;
  };
  KinzoTrailer?: {
    getMode(): string;
    open?(keys: string[], start: string): Promise<string[]>;
    openYouTube(key: string): Promise<void>;
  };
  KinzoImagePicker?: {
    pickImage(): Promise<{ mime: string; data: string; width: number; height: number; bytes: number } | null>;
  };
  /** Installs updates of the app. Not available in browsers. */
  ApkInstaller?: {
    /** Resolves once the system's installer has started. */
    install?(path: string): Promise<void>;
    canRequestPackageInstalls?(): Promise<boolean>;
    openInstallPermissionSettings?(): Promise<void>;
    sha256?(path: string): Promise<string>;
    /** The result begins with "mismatch" or "unreadable" unless the package has the same signer as the app. */
    signerVerdict?(path: string): Promise<string>;
    addListener?(
      event: 'KinzoUpdateInstallResult',
      listener: (result?: { success: boolean; code?: number }) => void,
    ): Unsubscribe;
  };
  /** The app's documents folder, which the installer can read. Not available in browsers. */
  KinzoDocuments?: {
    /** With a trailing slash. */
    folder: string;
    makeFolder(path: string): Promise<void>;
    /** 0 if the file doesn't exist. */
    size(path: string): Promise<number>;
    append(path: string, bytes: Uint8Array): Promise<void>;
    /** Does nothing if the file doesn't exist. */
    delete(path: string): Promise<void>;
  };
  KinzoP2p?: P2pModule;
  KinzoServerDiscovery?: ServerDiscovery;
}

const isPage = typeof document !== 'undefined';

export const nativeModules: NativeModules = {
  KinzoAppIcon: favicon,
  ...(isPage && {
    KinzoDolbyVision: decoders,
    KinzoSystemUi: systemUi,
    KinzoImagePicker: imagePicker,
    KinzoP2p: p2p,
    KinzoServerDiscovery: serverDiscovery,
    KinzoTrailer: {
      getMode: () => 'youtube',
      openYouTube: (key) => openLink(videoPageUrl(key)),
    },
  }),
  // A native shell around the page may add modules that browsers lack.
  ...(globalThis as { kinzoNativeModules?: NativeModules }).kinzoNativeModules,
};
