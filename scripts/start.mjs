// This file and prepare.mjs also run on old versions of Node, to report that these are too old. Everything else is
// loaded after that check.
import { checkEnvironment, endWithNpm, installPackages, installPrograms, surviveLostOutput } from './prepare.mjs';

checkEnvironment();
endWithNpm();
surviveLostOutput();
// Runs in parallel with the installation of npm packages and the build.
const programs = installPrograms(['ffmpeg']);
installPackages()
  .then(() => import('./run.mjs'))
  .then(({ run }) => run(programs));
