const SLACK_S = 0.5;

/**
 * How far a film is buffered from `position` on. For a plain file, browsers only estimate `buffered` from the loaded
 * bytes, as if every second had the same size. After a seek, the loaded range may therefore seem to be minutes away
 * from `position`. If the film can continue (`playsOn`), the nearest range is assumed to start at `position`.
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
