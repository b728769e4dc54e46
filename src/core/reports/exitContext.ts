const KNOWN_TOKEN =
  /^(?:(?:pss|rss)=\d{1,7}MB|imp=(?:foreground|visible|service|cached|other)|anrlock=(?:blocked|waiting|runnable|native|other)|sig=\d{1,3}|screens=[\w>-]{1,100})$/;

/** What the device noted when the app ended, reduced to tokens that name nobody and nothing. */
export function cleanExitContext(text: string | null | undefined): string | undefined {
  const tokens = (text ?? '').split(/\s+/).filter((token) => KNOWN_TOKEN.test(token));
  return tokens.slice(0, 7).join(' ') || undefined;
}
