// Starts only the account backend, to be shared by several computers.
import { checkStart, endWithNpm, installPackages } from './prepare.mjs';

checkStart();
endWithNpm();
installPackages()
  .then(() => import('tsx/esm/api'))
  .then(({ register }) => {
    register();
    return import('../backend/main.ts');
  });
