import type { HttpFunction } from '#/platform/http';

/** Sends requests directly, without a companion. */
export const directHttp: HttpFunction = async ({ url, method = 'GET', headers = {}, body = null }) => {
  const response = await fetch(url, { method, headers, body });
  const text = await response.text();
  const received = { url, headers: Object.fromEntries(response.headers), body: new TextEncoder().encode(text) };
  return { ...received, status: response.status, text: () => text };
};
