import { openDataFolder } from '../server/dataFolder';
import { notifyReady, portSetting, serve } from '../server/serve';
import { SETTING_NAMES } from '../src/platform/settingNames';
import { createCompanion } from './companion';

const EXTRA_PORTS = 6;

/** Settings from the start script, such as the URLs of local services. Environment variables override them. */
const settings: Record<string, string> = JSON.parse(process.env.KINZO_LAUNCH_SETTINGS ?? '{}');
for (const name of SETTING_NAMES) {
  const given = process.env[name];
  // Removes trailing slashes, since the app appends paths to these URLs.
  if (given) settings[name] = name.endsWith('_BASE_URL') ? given.replace(/\/+$/, '') : given;
}

const companion = createCompanion({
  home: openDataFolder(),
  downloads: process.env.KINZO_DOWNLOADS,
  dist: process.env.KINZO_LIVE ? (await import('./vitePage')).serveVitePage : (process.env.KINZO_DIST ?? 'dist'),
  settings,
});
const page = await serve(companion.app, portSetting(4100));
const servers = [page.server];
companion.addresses.push(page.address);
for (let extra = 1; extra <= EXTRA_PORTS; extra++) {
  // Uses the ports after the page's, so that an open page still reaches them after a restart.
  const served = await serve(companion.app, page.port + extra);
  servers.push(served.server);
  companion.addresses.push(served.address);
}
// The torrent engine throws on some malformed data from peers, in callbacks that can't be wrapped. This must not end
// films, downloads and the page. The message isn't logged, since it may contain a URL.
process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
  const frames = error?.stack?.split('\n').filter((line) => /^\s+at /.test(line)) ?? [];
  console.error([`The companion goes on after a fault: ${error?.code ?? error?.name}`, ...frames].join('\n'));
});
notifyReady({ address: page.address }, async () => {
  for (const server of servers) server.closeAllConnections();
  await companion.stop();
});
