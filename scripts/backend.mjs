// Starts the account backend by itself, for several computers to share.
import { checkNode, installPackages } from './prepare.mjs';

checkNode();
installPackages()
  .then(() => import('tsx/esm/api'))
  .then(({ register }) => {
    register();
    return import('../backend/main.ts');
  });
