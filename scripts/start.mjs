// This file and prepare.mjs run on any Node, to say so when it is too old. What needs a newer one is loaded after that.
import { checkStart, endWithNpm, installPackages, installPrograms } from './prepare.mjs';

checkStart();
endWithNpm();
// Debian's packages come in while npm installs its own and the page is built.
const programs = installPrograms(['ffmpeg']);
installPackages()
  .then(() => import('./run.mjs'))
  .then(({ run }) => run(programs));
