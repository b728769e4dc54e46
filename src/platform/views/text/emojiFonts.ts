// The package's smaller files draw nothing in Chromium.
import file from '@fontsource/noto-color-emoji/files/noto-color-emoji-emoji-400-normal.woff2?url';
import ranges from '@fontsource/noto-color-emoji/unicode.json';

const { '[0]': flags, ...others } = ranges;

/**
 * Emoji for systems that lack them, and flags for Windows, which draws their letters: add-ons put both into most of
 * their texts. The browser fetches the file only when a text needs one and no font before it has that.
 */
for (const [family, unicodeRange] of [
  ['Kinzo Flags', flags],
  ['Kinzo Emoji', Object.values(others).join()],
] as const) {
  document.fonts.add(new FontFace(family, `url(${file})`, { unicodeRange, display: 'swap' }));
}
