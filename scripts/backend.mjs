// Starts the account backend by itself, for several computers to share.
import { checkStart, installPackages } from './prepare.mjs';

checkStart();
installPackages()
  .then(() => import('tsx/esm/api'))
  .then(({ register }) => {
    register();
    return import('../backend/main.ts');
  });
