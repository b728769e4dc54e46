// The logo in a theme's colours: a K whose arms are a projector's beam. Each exported function returns a complete SVG.

export interface BrandColors {
  primary: string;
  secondary: string;
  /** The lightest of the three colours. */
  focus: string;
  background0: string;
  surface2: string;
}

interface BrandOptions {
  /** Candy-cane stem and snow. */
  winter?: boolean;
}

const svg = (width: number, height: number, content: string): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${content}</svg>`;

const gradient = (id: string, from: [number, number], to: [number, number], stops: [string, number?][]): string =>
  `<linearGradient id="${id}" gradientUnits="userSpaceOnUse" x1="${from[0]}" y1="${from[1]}" x2="${to[0]}" y2="${to[1]}">${stops
    .map(
      ([color, opacity = 1], index) =>
        `<stop offset="${index / (stops.length - 1)}" stop-color="${color}" stop-opacity="${opacity}"/>`,
    )
    .join('')}</linearGradient>`;

const CANDY_STRIPES =
  '<pattern id="candy" width="16" height="16" patternUnits="userSpaceOnUse" patternTransform="rotate(-32)">' +
  '<rect width="16" height="16" fill="#fff4f2"/><rect width="16" height="9" fill="#e53935"/></pattern>';

/** Snow on the stem and on the upper arm. */
const SNOW =
  '<g fill="#fff"><path d="M14.2 24.6c-1.6-8.4 3.4-14.9 10.4-14.9s12 6.5 10.3 14.9c-.5 2.6-3.5 2.5-4.3.2-.5-1.5-2.2-1.5-2.7 0-.9 3.6-5.1 3.6-6 .1-.5-1.5-2.5-1.5-3-.1-.9 2.6-4.2 2.4-4.7-.2z"/>' +
  '<path d="M66.5 20.7c2.7-6 8.6-10.5 14.5-9.7 5.4.7 8.9 5.4 8.3 10.3-.3 2.3-3.3 2.4-3.9.2-.5-1.7-2.3-1.7-2.9-.1-1.2 3.2-5.1 2.8-5.8-.2-.4-1.6-2.3-1.7-2.9-.2-1.1 3-8.6 3.5-7.3-.3z"/></g>';

/** Returns the SVG elements of the K, for a `viewBox` of 100 by 100. */
function mark({ primary, secondary, focus }: BrandColors, { winter = false }: BrandOptions): string {
  return (
    `<defs>${gradient('stem', [24.5, 12], [24.5, 88], [[focus], [primary], [primary]])}` +
    gradient('up', [46, 50], [82, 18], winter ? [['#c62828'], [primary]] : [[primary], [focus]]) +
    // In winter this arm begins in green, since a gradient from red to green would be brown in the middle.
    gradient('down', [46, 50], [82, 82], winter ? [['#2e9b63'], [secondary]] : [[primary], [secondary]]) +
    gradient('light', [50, 50], [87, 50], [[focus], [focus, 0.5], [primary, 0]]) +
    `${winter ? CANDY_STRIPES : ''}</defs>` +
    '<path d="M46 50 87 14v72z" fill="url(#light)"/>' +
    '<path d="M46.5 50 80 20.5" stroke="url(#up)" stroke-width="17" stroke-linecap="round"/>' +
    '<path d="M46.5 50 80 79.5" stroke="url(#down)" stroke-width="17" stroke-linecap="round"/>' +
    `<rect x="16" y="12" width="17" height="76" rx="8.5" fill="url(#${winter ? 'candy' : 'stem'})"/>` +
    (winter ? SNOW : '')
  );
}

export function markArt(colors: BrandColors, options: BrandOptions = {}): string {
  return svg(100, 100, mark(colors, options));
}

/** The logo with the name, 2.8 times as wide as high. */
export function wordmarkArt(colors: BrandColors, options: BrandOptions = {}): string {
  const letters = 'M108 45.5v36M129 81.5v-36M129 61a15.5 15.5 0 0 1 31 0v20.5M178 45.5h27l-27 36h27';
  return svg(
    280,
    100,
    `${mark(colors, options)}<g fill="none" stroke="#eeeeef" stroke-width="13" stroke-linecap="round" stroke-linejoin="round">` +
      `<path d="${letters}"/><circle cx="241.5" cy="63.5" r="18"/></g><circle cx="108" cy="25.5" r="8" fill="${colors.primary}"/>`,
  );
}

/** The app icon with square corners, which the caller rounds. */
export function appIconArt(colors: BrandColors, options: BrandOptions = {}): string {
  return svg(
    160,
    160,
    `<defs>${gradient('field', [0, 0], [160, 160], [[colors.surface2], [colors.background0]])}` +
      `<radialGradient id="glow"><stop stop-color="${colors.primary}" stop-opacity=".42"/><stop offset="1" stop-color="${colors.primary}" stop-opacity="0"/></radialGradient></defs>` +
      '<rect width="160" height="160" fill="url(#field)"/><circle cx="84" cy="80" r="84" fill="url(#glow)"/>' +
      `<g transform="translate(20 22.5) scale(1.15)">${mark(colors, options)}</g>`,
  );
}

/** The launch screen's logo, in a glow that ends before the edge. */
export function launchArt(colors: BrandColors, options: BrandOptions = {}): string {
  return svg(
    245,
    245,
    `<defs><radialGradient id="glow"><stop stop-color="${colors.primary}" stop-opacity=".3"/><stop offset=".55" stop-color="${colors.secondary}" stop-opacity=".1"/><stop offset="1" stop-color="${colors.secondary}" stop-opacity="0"/></radialGradient></defs>` +
      '<circle cx="122.5" cy="122.5" r="122.5" fill="url(#glow)"/>' +
      `<g transform="translate(59 61.5) scale(1.22)">${mark(colors, options)}</g>`,
  );
}
