import { makeFilms } from './hosts/films';
import { makeOddFilms } from './hosts/videoOddFilms';

/** Before the workers: each would else make the films for itself, beside busy browsers, and take minutes over it. */
export default async function beforeJourneys(): Promise<void> {
  await makeFilms();
  await makeOddFilms();
}
