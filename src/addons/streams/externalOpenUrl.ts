import { videoPageUrl } from '#/platform/links';
import type { AddonStream } from '../addonTypes';

/** The web page of a stream that can't be played in the app. */
export function externalOpenUrl({ url, externalUrl, ytId }: AddonStream): string | undefined {
  if (url) return undefined;
  const page = externalUrl?.trim();
  if (page && /^https?:\/\//i.test(page)) return page;
  const video = ytId?.trim() ?? '';
  return /^[\w-]{6,20}$/.test(video) ? videoPageUrl(video) : undefined;
}
