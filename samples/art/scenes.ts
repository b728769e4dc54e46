import type { Frame, Layer } from './sceneRenderer';
import { filmScenes } from './scenesOfFilms';
import { seriesScenes } from './scenesOfSeries';

/** The layers of a title's picture, from back to front. */
export type Scene = (frame: Frame) => Layer[];

export const SCENES: Record<string, Scene> = { ...filmScenes, ...seriesScenes };
