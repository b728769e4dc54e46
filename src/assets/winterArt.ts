/** Snow on top of a round avatar, 389 wide for a diameter of 360. */
export const snowCapArt =
  '<svg xmlns="http://www.w3.org/2000/svg" width="389" height="144" viewBox="0 0 389 144"><defs>' +
  '<linearGradient id="s" gradientUnits="userSpaceOnUse" x1="0" y1="20" x2="0" y2="140"><stop stop-color="#fff"/><stop offset="1" stop-color="#c6def1"/></linearGradient></defs>' +
  '<g fill="url(#s)"><path d="M30.9 132.5C48.9 66.5 102.5 6 198.5 6S342.1 68.5 358.1 132.5A208 208 0 0 0 30.9 132.5z"/>' +
  [
    [42.7, 114.4, 7],
    [61.1, 96.2, 13],
    [88.5, 77.4, 17],
    [124.1, 62.1, 22],
    [164.7, 49, 17],
    [201.8, 53.1, 24],
    [244.2, 53.8, 18],
    [278.2, 68.4, 21],
    [311.5, 84.2, 16],
    [335, 102.2, 11],
    [349.3, 119.1, 6],
  ]
    .map(([x, y, r]) => `<circle cx="${x}" cy="${y}" r="${r}"/>`)
    .join('') +
  '</g></svg>';

/** The n-th value of a Halton sequence, which fills 0 to 1 evenly without a visible pattern. */
function scatter(n: number, base: number): number {
  let value = 0;
  let share = 1;
  for (let rest = n; rest > 0; rest = Math.floor(rest / base)) {
    share /= base;
    value += share * (rest % base);
  }
  return value;
}

interface SnowLook {
  flakes: number;
  /** Radius of the smallest and of the largest flake. */
  sizes: [number, number];
  opacities: [number, number];
}

const LOOKS: Record<'mid' | 'near', SnowLook> = {
  mid: { flakes: 22, sizes: [1.4, 3], opacities: [0.35, 0.7] },
  near: { flakes: 18, sizes: [2.2, 5], opacities: [0.45, 0.9] },
};

/** A tile for each of `flips`, mirrored accordingly, so that the repetition isn't visible. */
export function snowArt(depth: 'mid' | 'near', tile: number, flips: readonly { flipX: boolean; flipY: boolean }[]) {
  const { flakes, sizes, opacities } = LOOKS[depth];
  const between = ([low, high]: [number, number], share: number) => (low + (high - low) * share).toFixed(2);
  const margin = sizes[1] + 1;
  const place = (share: number) => (margin + share * (tile - 2 * margin)).toFixed(1);
  const circles = Array.from({ length: flakes }, (_, index) => {
    const n = index + 1;
    const [x, y, size] = [scatter(n, 2), scatter(n, 3), scatter(n, 5)];
    // Small flakes are far away, so they are fainter too.
    const opacity = between(opacities, (size + scatter(n, 7)) / 2);
    return `<circle cx="${place(x)}" cy="${place(y)}" r="${between(sizes, size * size)}" opacity="${opacity}"/>`;
  }).join('');
  const tiles = flips.map(({ flipX, flipY }, row) => {
    const x = flipX ? tile : 0;
    const y = row * tile + (flipY ? tile : 0);
    return `<use href="#t" transform="translate(${x} ${y}) scale(${flipX ? -1 : 1} ${flipY ? -1 : 1})"/>`;
  });
  const height = tile * flips.length;
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${tile}" height="${height}" viewBox="0 0 ${tile} ${height}"><defs>` +
    '<radialGradient id="f"><stop offset=".25" stop-color="#fff"/><stop offset="1" stop-color="#e6f3ff" stop-opacity="0"/></radialGradient>' +
    `<g id="t" fill="url(#f)">${circles}</g></defs>${tiles.join('')}</svg>`
  );
}
