// The package's smaller font files render nothing in Chromium.
import file from '@fontsource/noto-color-emoji/files/noto-color-emoji-emoji-400-normal.woff2?url';
import ranges from '@fontsource/noto-color-emoji/unicode.json';

const { '[0]': flags, ...others } = ranges;

/**
 * Emoji for systems without them, and flags for Windows, which shows letters instead. Most texts of add-ons contain
 * both. The browser downloads the file only when a text needs a character that no earlier font has.
 */
for (const [family, unicodeRange] of [
  ['Kinzo Flags', flags],
  ['Kinzo Emoji', Object.values(others).join()],
] as const) {
  document.fonts.add(new FontFace(family, `url(${file})`, { unicodeRange, display: 'swap' }));
}
