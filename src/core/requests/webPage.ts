import type { HttpResponse } from '#/platform/http';

/**
 * Whether a response is an HTML page instead of data, as captive portals send it. Without a content type, the text
 * decides.
 */
export function isWebPage({ headers, text }: Pick<HttpResponse, 'headers'> & Partial<HttpResponse>): boolean {
  const type = headers['content-type'];
  return type ? /^text\/html\b/i.test(type) : /^\s*</.test(text?.() ?? '');
}
