/** The address bar's own pages, which cost two seconds of CPU for every window that nobody sees. */
const WINDOW_PAGES = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'InitialWebUI',
  'WebUIReloadButton',
  'PreloadTopChromeWebUI',
];

/** Chromium starts it beside every page, for the next site that somebody opens there, and half a second of CPU is gone. */
const SPARE_PROCESS = 'SpareRendererForSitePerProcess';

/** Chromium reads only the last such list, so this repeats what Playwright switches off. */
const PLAYWRIGHTS_OWN = [
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
];

/** For the Chromium of the journeys and the bench. */
export const DISABLED_FEATURES = `--disable-features=${[...WINDOW_PAGES, SPARE_PROCESS, ...PLAYWRIGHTS_OWN].join(',')}`;
