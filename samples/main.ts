import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { announce, portSetting, serve } from '../scripts/serve';
import { settingsFor } from './addresses';
import { endAll } from './films/ffmpeg';
import { createFilmStore } from './films/filmStore';
import { playable } from './library/playables';
import { PICTURES } from './pictures';
import { createSamples } from './samples';

const isTest = process.env.KINZO_TEST === '1';
const dataHome = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
const home = process.env.KINZO_HOME || join(dataHome, 'kinzo');
// Runs of tests have a new home each, and share the films that an earlier one made.
const folder = isTest ? join(tmpdir(), 'kinzo-sample-films') : join(home, 'films');
const films = createFilmStore({ folder, pictures: PICTURES });

const served = await serve(createSamples({ hasKnobs: isTest, films }), portSetting(4300));
announce({ address: served.address, settings: settingsFor(served.address) }, async () => {
  endAll();
  served.server.closeAllConnections();
});

/** What people are likely to play first is made while they still look around. */
const FIRST = ['tt9910025', 'tt9910001', 'tt9920001:1:1', 'tt9910010', 'tt9910004', 'tt9910018'];
if (!isTest) {
  const inAdvance = createFilmStore({ folder, pictures: PICTURES, isPatient: true });
  try {
    for (const id of FIRST) await inAdvance.film(playable(id, Date.now())!, 'mp4');
  } catch {
    // Whoever asks for a film hears why there is none.
  }
}
