import { videoSitePage } from '#/platform/links';
import type { AddonStream } from '../addonTypes';

/** The page outside the app for a stream that has nothing to play in it. */
export function externalOpenUrl({ url, externalUrl, ytId }: AddonStream): string | undefined {
  if (url) return undefined;
  const page = externalUrl?.trim();
  if (page && /^https?:\/\//i.test(page)) return page;
  const video = ytId?.trim() ?? '';
  return /^[\w-]{6,20}$/.test(video) ? videoSitePage(video) : undefined;
}
