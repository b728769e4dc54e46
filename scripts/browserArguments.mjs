/** Pages of the browser's own interface, which cost two seconds of CPU time per window. */
const WINDOW_PAGES = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'InitialWebUI',
  'WebUIReloadButton',
  'PreloadTopChromeWebUI',
];

/** A process that Chromium starts in advance for the next site, at half a second of CPU time per page. */
const SPARE_PROCESS = 'SpareRendererForSitePerProcess';

/** Features that Playwright disables. Repeated here, since Chromium only applies the last "--disable-features". */
const PLAYWRIGHT_DEFAULTS = [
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

/** Chromium argument for journeys and benchmarks. */
export const DISABLE_FEATURES_FLAG = `--disable-features=${[...WINDOW_PAGES, SPARE_PROCESS, ...PLAYWRIGHT_DEFAULTS].join(',')}`;
