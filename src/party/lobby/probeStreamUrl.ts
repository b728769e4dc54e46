import { type HttpHead, type HttpRequest, openHttp } from '#/platform/http';
import type { ProbeVerdict } from './lobbySelection';

const GIVE_UP_MS = 10_000;
const MEDIA = /video\/|audio\/|application\/(octet-stream|dash|mp4)|mpegurl|binary\//i;
const HTML = /text\/html|application\/xhtml/i;

/** Checks whether a URL responds with something that could be a video. Doesn't read the body. */
export async function probeStreamUrl(
  url: string,
  headers: Record<string, string> = {},
  open: (request: HttpRequest) => Promise<HttpHead & { close(): void }> = openHttp,
): Promise<ProbeVerdict> {
  if (!/^https?:/i.test(url)) return url ? 'ready' : 'unavailable';
  const signal = AbortSignal.timeout(GIVE_UP_MS);
  async function ask(request: Partial<HttpRequest>) {
    const result = await open({ url, headers, signal, ...request }).catch(() => null);
    result?.close();
    return result;
  }
  // HEAD gets no response from some servers, so half of the time is left for the GET. Others refuse HEAD, some with 403.
  let result = await ask({ method: 'HEAD', timeoutMs: GIVE_UP_MS / 2 });
  if (!result || result.status >= 400) result = await ask({ headers: { ...headers, Range: 'bytes=0-1023' } });
  if (!result || result.status < 200 || result.status > 299) return 'unavailable';
  const type = result.headers['content-type'];
  return !type || (MEDIA.test(type) && !HTML.test(type)) ? 'ready' : 'unavailable';
}
