import type { HttpResponse } from '#/platform/http';

/**
 * A page in the place of what was asked for comes from a network that wants a login, or from another site there. Where the
 * answer does not name its type, its text tells.
 */
export function isWebPage({ headers, text }: Pick<HttpResponse, 'headers'> & Partial<HttpResponse>): boolean {
  const type = headers['content-type'];
  return type ? /^text\/html\b/i.test(type) : /^\s*</.test(text?.() ?? '');
}
