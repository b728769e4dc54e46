interface Launch {
  /** Where the companion's own addresses begin. */
  device: string;
  settings: Record<string, string>;
}

function readLaunch(): Launch {
  const element = typeof document === 'undefined' ? null : document.getElementById('launch');
  return element?.textContent ? (JSON.parse(element.textContent) as Launch) : { device: '/device', settings: {} };
}

const launch = readLaunch();

/** An address of the companion, for example `deviceAddress('/http')`. */
export function deviceAddress(path: string): string {
  return launch.device + path;
}

/** A setting that was given when Kinzo was started, such as "API_BASE_URL". */
export function launchSetting(name: string): string | undefined {
  return launch.settings[name];
}
