/** A proxy on loopback that forwards nothing: it ends every tunnel itself and answers for the host. */
import { once } from 'node:events';
import http from 'node:http';
import https from 'node:https';
import type { Duplex } from 'node:stream';
import { TLSSocket } from 'node:tls';
import { getRequestListener } from '@hono/node-server';
import type { Authority } from './certificates';

/** Null cuts the connection without an answer. */
type Answerer = (request: Request, isRelayed: boolean) => Promise<Response | null>;

/** The status with which a host answers a CONNECT that is sent to it. */
type Admitter = (host: string, target: string, authorization: string) => number;

export interface ProxyServer {
  url: string;
  close(): Promise<void>;
}

/** Chromium calls these of its own accord. They are turned away, and say nothing about the app. */
const BROWSER_OWN_HOSTS = /(^|\.)(google|googleapis|gstatic|gvt\d)\.com(:\d+)?$/;

export async function startProxy(authority: Authority, answer: Answerer, admit: Admitter): Promise<ProxyServer> {
  const listener = (isRelayed: boolean) =>
    getRequestListener(
      async (request, { outgoing }) => {
        const response = BROWSER_OWN_HOSTS.test(new URL(request.url).host) ? null : await answer(request, isRelayed);
        if (!response) outgoing.destroy();
        return response ?? new Response(null);
      },
      // A core in the same process must keep the platform's own Request and Response.
      { overrideGlobalObjects: false },
    );
  const anyHost: https.ServerOptions = {
    SNICallback: (host, done) => void authority.contextFor(host).then((context) => done(null, context), done),
  };
  const plain = http.createServer({ noDelay: true }, listener(false));
  const secure = https.createServer(anyHost, listener(false));
  const relayed = https.createServer(anyHost, listener(true));
  // Closing an idle connection races with the client's next request on it.
  for (const server of [plain, secure, relayed]) server.keepAliveTimeout = 0;

  secure.on('connect', ({ url: target = '', headers }, socket) => {
    socket.on('error', () => socket.destroy());
    const host = (socket instanceof TLSSocket && socket.servername) || '';
    const status = admit(host, target, headers['proxy-authorization'] ?? '');
    socket.write(`HTTP/1.1 ${status} ${http.STATUS_CODES[status]}\r\n\r\n`);
    if (status === 200) relayed.emit('connection', socket);
    else socket.end();
  });

  const sockets = new Set<Duplex>();
  plain.on('connection', (socket) => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  });
  plain.on('connect', ({ url: target = '' }, socket) => {
    socket.on('error', () => socket.destroy());
    if (BROWSER_OWN_HOSTS.test(target)) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
    (target.endsWith(':80') ? plain : secure).emit('connection', socket);
  });

  await once(plain.listen(0, '127.0.0.1'), 'listening');
  const address = plain.address();
  if (typeof address !== 'object' || !address) throw new Error('The sandbox got no port.');
  return {
    url: `http://127.0.0.1:${address.port}`,
    async close() {
      const closed = once(plain.close(), 'close');
      for (const socket of sockets) socket.destroy();
      await closed;
    },
  };
}
