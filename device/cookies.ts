import type { IncomingMessage } from 'node:http';

/** Hosts delete a cookie by sending it with an expiry in the past. */
const isDeleted = (cookie: string) =>
  /;\s*max-age=[0-]/i.test(cookie) || Date.parse(/;\s*expires=([^;]+)/i.exec(cookie)?.[1] ?? '') < Date.now();

const isRefusal = ({ statusCode }: IncomingMessage) => statusCode === 401 || statusCode === 403;

/**
 * Cookies of one film, or of one request and its redirects. Each is only sent to the origin that has set it, and only
 * once that origin requires it: many hosts process the requests of a session one after the other, which would delay
 * every seek.
 */
export class Cookies {
  /** `name=value` by origin and name. */
  private readonly pairs = new Map<string, Map<string, string>>();
  /**
   * Origins that have refused a request without cookies, or redirected it to the same URL. They get no further one, since
   * some hosts ban clients for repeated refusals.
   */
  readonly requiredBy = new Set<string>();

  /** `send` sends a request to `origin` with the given "cookie" header, or without one. */
  async request(origin: string, send: (cookie?: string) => Promise<IncomingMessage>): Promise<IncomingMessage> {
    const isRequired = this.requiredBy.has(origin);
    const cookie = [...(this.pairs.get(origin)?.values() ?? [])].join('; ');
    let response = await send(isRequired ? cookie : undefined);
    if (cookie && !isRequired && isRefusal(response)) {
      this.requiredBy.add(origin);
      response.destroy();
      response = await send(cookie);
    }
    this.store(origin, response.headers['set-cookie'] ?? []);
    return response;
  }

  private store(origin: string, cookies: string[]): void {
    const pairs = this.pairs.get(origin) ?? new Map<string, string>();
    for (const cookie of cookies) {
      const [pair = ''] = cookie.split(';');
      const [name = ''] = pair.split('=');
      if (isDeleted(cookie)) pairs.delete(name);
      else pairs.set(name, pair);
    }
    this.pairs.set(origin, pairs);
  }
}
