import { readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openDataFolder } from '../server/dataFolder';
import { notifyReady, portSetting, serve } from '../server/serve';
import { popularTitles } from './addons/cinemeta';
import { settingsFor } from './addresses';
import { killFfmpeg } from './films/ffmpeg';
import { filmInputHash } from './films/filmInputHash';
import { createFilmStore } from './films/filmStore';
import { playable } from './library/playables';
import { PICTURES_FOLDER } from './pictures';
import { createSamples } from './samples';
import { startSampleServers } from './servers/servers';

const isTest = process.env.KINZO_TEST === '1';
const home = openDataFolder();
// Each test run has a new data folder, but uses the films of earlier runs.
const made = isTest ? join(tmpdir(), 'kinzo-sample-films') : join(home, 'films');
const current = filmInputHash();
const folder = join(made, current);
const films = createFilmStore({ folder, pictures: PICTURES_FOLDER });

const servers = await startSampleServers({ films, home: isTest ? undefined : home });
const served = await serve(createSamples({ hasTestControls: isTest, films, servers }), portSetting(4300));
const settings = settingsFor(served.address);
// If the user has set another metadata add-on, its own resources apply.
if (process.env.CINEMETA_BASE_URL) delete settings.CINEMETA_RESOURCES;
notifyReady({ address: served.address, settings, discoveryPort: servers.discoveryPort }, async () => {
  killFfmpeg();
  servers.stop();
  served.server.closeAllConnections();
});

if (!isTest) {
  const outdated = (await readdir(made).catch(() => [])).filter((name) => name !== current);
  await Promise.all(outdated.map((name) => rm(join(made, name), { recursive: true, force: true })));

  // Renders in advance the films that users are likely to play first.
  const first = [...popularTitles('movie').slice(0, 6), ...popularTitles('series').slice(0, 2)];
  const inAdvance = createFilmStore({ folder, pictures: PICTURES_FOLDER, isPatient: true });
  try {
    for (const { id, type } of first) {
      const film = playable(type === 'movie' ? id : `${id}:1:1`, Date.now());
      if (film) await inAdvance.film(film, 'mp4');
    }
  } catch {
    // Ignored: a request for the film will report the error.
  }
}
