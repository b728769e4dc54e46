const SLACK_S = 0.5;

/**
 * How far a film is loaded from a position on. Of a file that the browser plays by itself it knows the loaded bytes alone,
 * and takes every second to be of the same size: after a jump they may seem to lie minutes before or behind the position,
 * though the film plays on there. Then the nearest ones are those.
 */
export function bufferedUntil(
  buffered: Pick<TimeRanges, 'length' | 'start' | 'end'>,
  position: number,
  playsOn: boolean,
): number {
  const ranges = Array.from({ length: buffered.length }, (_, at) => ({
    from: buffered.start(at),
    to: buffered.end(at),
  }));
  const holding = ranges.find(({ from, to }) => from <= position + SLACK_S && to >= position);
  if (holding) return holding.to;
  const distances = ranges.map(({ from, to }) => Math.max(from - position, position - to));
  const nearest = ranges[distances.indexOf(Math.min(...distances))];
  return nearest && playsOn ? position + nearest.to - nearest.from : position;
}
