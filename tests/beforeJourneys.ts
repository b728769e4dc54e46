import { makeFilms } from './hosts/films';
import { makeOddFilms } from './hosts/videoOddFilms';

/**
 * Makes the test films once, before the workers start. Otherwise each worker would make its own, which takes minutes.
 */
export default async function beforeJourneys(): Promise<void> {
  await makeFilms();
  await makeOddFilms();
}
