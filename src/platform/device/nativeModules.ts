import { openLink, videoSitePage } from '#/platform/links';
import { imagePicker } from '#/platform/pictures/imagePicker';
import { pageIcon } from '#/platform/pictures/pageIcon';
import type { Unsubscribe } from '#/platform/subscription';
import { type P2pModule, p2p } from '#/platform/transfers/p2p';
import { type ServerDiscovery, serverDiscovery } from '#/platform/transfers/serverDiscovery';
import { decoders } from './decoders';
import { systemUi } from './fullScreen';

/**
 * The app's own native modules, looked up by name. One that the device lacks is undefined,
 * and every caller knows what to do without it.
 */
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
    setPlayerImmersive(on: boolean): void;
    /** Where the user can leave the full screen by hand. */
    toggleFullScreen?(): void;
    /** Pixels beyond what the safe area tells. */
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
  /** Installs a package of the app. A browser has none. */
  ApkInstaller?: {
    /** Ends once the system's installer has been started. */
    install?(path: string): Promise<void>;
    canRequestPackageInstalls?(): Promise<boolean>;
    openInstallPermissionSettings?(): Promise<void>;
    sha256?(path: string): Promise<string>;
    /** Begins with "mismatch" or "unreadable" unless the package's signer is the app's own. */
    signerVerdict?(path: string): Promise<string>;
    addListener?(
      event: 'KinzoUpdateInstallResult',
      listener: (result?: { success: boolean; code?: number }) => void,
    ): Unsubscribe;
  };
  /** The app's own documents, which the installer can read. A browser has none. */
  KinzoDocuments?: {
    /** A path that ends in a slash. */
    folder: string;
    makeFolder(path: string): Promise<void>;
    /** 0 for a file that is not there. */
    size(path: string): Promise<number>;
    append(path: string, bytes: Uint8Array): Promise<void>;
    /** Nothing happens when it is not there. */
    delete(path: string): Promise<void>;
  };
  KinzoP2p?: P2pModule;
  KinzoServerDiscovery?: ServerDiscovery;
}

const isPage = typeof document !== 'undefined';

export const nativeModules: NativeModules = {
  KinzoAppIcon: pageIcon,
  ...(isPage && {
    KinzoDolbyVision: decoders,
    KinzoSystemUi: systemUi,
    KinzoImagePicker: imagePicker,
    KinzoP2p: p2p,
    KinzoServerDiscovery: serverDiscovery,
    KinzoTrailer: {
      getMode: () => 'youtube',
      openYouTube: (key) => openLink(videoSitePage(key)),
    },
  }),
  // A shell around the page may bring what a browser lacks.
  ...(globalThis as { kinzoNativeModules?: NativeModules }).kinzoNativeModules,
};
