const PLAYLIST_TYPE = /mpegurl|dash\+xml/i;
const PLAYLIST_NAME = /\.(m3u8|mpd)$/i;
/** Of all addresses that are led, each with the one that it is sought from: a few letters can stand for a long one. */
const MAX_LED_LETTERS = 64 * 1024 * 1024;

export function isPlaylist(contentType: string | undefined, path: string): boolean {
  return PLAYLIST_TYPE.test(contentType ?? '') || PLAYLIST_NAME.test(path);
}

/** By the first words of the text. */
export function isPlaylistText(text: string): boolean {
  return text.trimStart().startsWith('#EXTM3U') || /<MPD[\s>]/.test(text);
}

/**
 * Leads the parts that a playlist names through the companion. Relative addresses find their way by themselves,
 * because a part's address here ends like its real one; only those with a host, or from a host's root, are changed.
 */
export function ownAddresses(playlist: string, host: string, own: (address: string) => string): string {
  const isHls = playlist.trimStart().startsWith('#EXTM3U');
  let letters = 0;
  const lead = (text: string) => {
    const plain = text.replaceAll('&amp;', '&');
    // ffmpeg would open a raw connection for some of the other kinds.
    if (/^[a-z0-9+.-]+:/i.test(plain) && !/^(https?|data):/i.test(plain)) return 'refused';
    // A path that climbs above its host's root ends there, and not among the companion's own addresses.
    const isRooted = /^(https?:\/)?\//i.test(plain) || (isHls && plain.startsWith('../'));
    const led = isRooted ? own(new URL(plain, host).href) : plain;
    if (isRooted) letters += host.length + led.length;
    if (letters > MAX_LED_LETTERS) throw new Error('The playlist is too large');
    return plain === text ? led : led.replaceAll('&', '&amp;');
  };
  if (isHls) {
    return playlist
      .split('\n')
      .map((line) =>
        line.startsWith('#')
          ? line.replace(/URI="([^"]+)"/g, (_all, address: string) => `URI="${lead(address)}"`)
          : lead(line.trimEnd()),
      )
      .join('\n');
  }
  return playlist
    .replace(
      /(<(?:BaseURL|Location)[^<>]*>)([^<]+)(<\/)/g,
      (_all, open, address: string, close) => open + lead(address.trim()) + close,
    )
    .replace(
      /\b(media|initialization|sourceURL|index)="([^"]+)"/g,
      (_all, name: string, address: string) => `${name}="${lead(address)}"`,
    );
}
