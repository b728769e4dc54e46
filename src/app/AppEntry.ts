import { mountRoot } from '#/platform/root';
import { App } from './App';

mountRoot(App);
