// Starts only the account backend, to be shared by several computers.
import { checkEnvironment, endWithNpm, installPackages, surviveLostOutput } from './prepare.mjs';

checkEnvironment();
endWithNpm();
surviveLostOutput();
installPackages()
  .then(() => import('tsx/esm/api'))
  .then(({ register }) => {
    register();
    return import('../backend/main.ts');
  });
