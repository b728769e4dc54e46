const KNOWN_TOKEN =
  /^(?:(?:pss|rss)=\d{1,7}MB|imp=(?:foreground|visible|service|cached|other)|anrlock=(?:blocked|waiting|runnable|native|other)|sig=\d{1,3}|screens=[\w>-]{1,100})$/;

/** Filters the device's record of how the app ended. Keeps only known tokens, which contain nothing personal. */
export function cleanExitContext(text: string | null | undefined): string | undefined {
  const tokens = (text ?? '').split(/\s+/).filter((token) => KNOWN_TOKEN.test(token));
  return tokens.slice(0, 7).join(' ') || undefined;
}
