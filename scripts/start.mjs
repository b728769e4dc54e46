// This file and prepare.mjs run on any Node, to say so when it is too old. What needs a newer one is loaded after that.
import { checkNode, installPackages } from './prepare.mjs';

checkNode();
installPackages();
import('./run.mjs');
