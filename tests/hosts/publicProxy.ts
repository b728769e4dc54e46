import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, request } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A loopback address that the backend doesn't recognise as its own. */
const ADDRESS = '127.0.0.2';

/** A reverse proxy in front of a shared backend. Forwards the host name without its port, and the client's address. */
export async function startPublicProxy(port: () => number) {
  const forward = ({ method, url, headers, socket }: IncomingMessage) => {
    const forwardedHeaders: IncomingHttpHeaders = {
      ...headers,
      host: ADDRESS,
      'x-forwarded-for': socket.remoteAddress,
    };
    return request({ host: '127.0.0.1', port: port(), method, path: url, headers: forwardedHeaders });
  };
  const server = createServer((received, response) => {
    const forwarded = received.pipe(forward(received));
    forwarded.on('response', (upstream) =>
      upstream.pipe(response.writeHead(upstream.statusCode ?? 502, upstream.headers)),
    );
    forwarded.on('error', () => response.writeHead(502).end());
  });
  server.on('upgrade', (received, near) => {
    const forwarded = forward(received).end();
    forwarded.on('upgrade', ({ rawHeaders }, far) => {
      const lines = rawHeaders.flatMap((name, index) => (index % 2 ? [] : [`${name}: ${rawHeaders[index + 1]}`]));
      near.write(['HTTP/1.1 101 Switching Protocols', ...lines, '', ''].join('\r\n'));
      near.on('error', () => far.destroy()).pipe(far);
      far.on('error', () => near.destroy()).pipe(near);
    });
    for (const event of ['response', 'error']) forwarded.on(event, () => near.destroy());
  });
  await once(server.listen(0, ADDRESS), 'listening');
  return {
    address: `http://${ADDRESS}:${(server.address() as AddressInfo).port}`,
    end() {
      server.close();
      server.closeAllConnections();
    },
  };
}
