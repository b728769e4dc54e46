// Starts the account backend by itself, for several computers to share.
import { checkStart, endWithNpm, installPackages } from './prepare.mjs';

checkStart();
endWithNpm();
installPackages()
  .then(() => import('tsx/esm/api'))
  .then(({ register }) => {
    register();
    return import('../backend/main.ts');
  });
