import type { HttpHead } from '#/platform/http';

/** A page in the place of what was asked for comes from a network that wants a login, or from another site there. */
export const isWebPage = ({ headers }: Pick<HttpHead, 'headers'>): boolean =>
  /^text\/html\b/i.test(headers['content-type'] ?? '');
