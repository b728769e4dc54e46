import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { libraryAt, STILL_COUNT, seededNumber } from '../library/library';
import type { Playable } from '../library/playables';

export const SHOT_SECONDS = 12;
const WIDTH = 854;
const HEIGHT = 480;
const RATE = 24;
const SHOT_FRAMES = SHOT_SECONDS * RATE;

/** A shot of a film. Shots with the same name are identical, and are rendered only once. */
export interface Shot {
  name: string;
  inputs: string[];
  filter: string;
}

const FADES = `fade=t=in:d=0.6,fade=t=out:st=${SHOT_SECONDS - 0.6}:d=0.6`;

/** Pans and zooms slowly over a picture, which is enlarged first to keep the motion smooth. */
function travel(picture: string, name: string, path: number): Shot {
  const [zoom, x, y] = [
    ['1.02+0.0007*on', 'iw/2-iw/zoom/2', 'ih/2-ih/zoom/2'],
    ['1.25', `(iw-iw/zoom)*on/${SHOT_FRAMES}`, '(ih-ih/zoom)*0.6'],
    ['1.34-0.0009*on', 'iw/2-iw/zoom/2', '(ih-ih/zoom)*0.7'],
    ['1.25', `(iw-iw/zoom)*(1-on/${SHOT_FRAMES})`, '(ih-ih/zoom)*0.4'],
  ][path % 4]!;
  const move = `zoompan=z='${zoom}':x='${x}':y='${y}':d=${SHOT_FRAMES}:s=${WIDTH}x${HEIGHT}:fps=${RATE}`;
  return { name: `${name}-${path % 4}`, inputs: [picture], filter: `[0:v]scale=2560:1440,${move},${FADES}` };
}

/** An animated scene. */
function scene(clip: string, name: string): Shot {
  const scaled = `[0:v]scale=${WIDTH}:${HEIGHT}:flags=lanczos,framerate=fps=${RATE}`;
  return { name: `${name}-scene`, inputs: [clip], filter: `${scaled},${FADES}` };
}

function withLetters(shot: Shot, letters: string, name: string, dimmed: boolean): Shot {
  const fade = `fade=t=in:st=1:d=1.2:alpha=1,fade=t=out:st=${dimmed ? SHOT_SECONDS - 1.5 : 8}:d=1:alpha=1`;
  const size = dimmed ? `${WIDTH}:${HEIGHT}` : '400:-1';
  const ground = dimmed ? ',eq=brightness=-0.25:saturation=0.6' : '';
  return {
    name: `${shot.name}-${name}`,
    inputs: [...shot.inputs, letters],
    filter: `${shot.filter}${ground}[under];[1:v]scale=${size},format=yuva420p,loop=-1:1,fps=${RATE},${fade}[over];[under][over]overlay=(W-w)/2:(H-h)/2:shortest=1`,
  };
}

/** The shots of a film: an opening with its title, scenes of its own and of similar titles, and the credits. */
export function shotsOf(film: Playable, pictures: string): Shot[] {
  const { title, key } = film;
  const own = join(pictures, title.id);
  const ownClip = join(own, 'moving.mp4');
  const backdrop = join(own, 'backdrop.webp');
  const neighbours = libraryAt(Date.now())
    .filter((other) => existsSync(join(pictures, other.id, 'moving.mp4')))
    .filter((other) => other.id !== title.id)
    .sort((a, b) => Number(title.similar.includes(b.id)) - Number(title.similar.includes(a.id)))
    .slice(0, 4);
  const first = seededNumber(key, STILL_COUNT);
  const between = Math.round(film.seconds / SHOT_SECONDS) - 2;
  // Repeats a few shots, so that less must be rendered before playback starts.
  const shots = Array.from({ length: between }, (_, index): Shot => {
    const round = Math.floor(index / 3);
    const other = neighbours[(first + (round % 2)) % neighbours.length];
    if (index % 3 === 0 && existsSync(ownClip)) return scene(ownClip, title.id);
    if (index % 3 === 1 && other) return scene(join(pictures, other.id, 'moving.mp4'), other.id);
    const still = (first + (round % 4)) % STILL_COUNT;
    return travel(join(own, `still-${still}.webp`), `${title.id}-still-${still}`, still);
  });
  const opening = existsSync(ownClip) ? scene(ownClip, title.id) : travel(backdrop, `${title.id}-backdrop`, 0);
  return [
    withLetters(opening, join(own, 'logo.webp'), 'title', false),
    ...shots,
    withLetters(travel(backdrop, `${title.id}-backdrop`, 2), join(own, 'credits.webp'), 'credits', true),
  ];
}
