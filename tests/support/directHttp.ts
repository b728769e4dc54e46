import type { HttpFunction } from '#/platform/http';

/** Asks without a companion. */
export const directHttp: HttpFunction = async ({ url, method = 'GET', headers = {}, body = null }) => {
  const answer = await fetch(url, { method, headers, body });
  const text = await answer.text();
  const received = { url, headers: Object.fromEntries(answer.headers), body: new TextEncoder().encode(text) };
  return { ...received, status: answer.status, text: () => text };
};
