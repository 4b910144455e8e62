/** TLS to the relay, a CONNECT under a pass, and inside it TLS with the bank, so that the relay sees no token. */
import type { ClientRequest } from 'node:http';
import https from 'node:https';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import tls from 'node:tls';
import { RELAY_HOST } from '#shared/addresses';
import { after, now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { clamp } from '#shared/values';
import { causeOf, RelayError } from './errors';

const RELAY_ENDPOINT = { host: RELAY_HOST, port: 443 };
const TUNNEL_SETUP_MS = 20 * SECOND_MS;
const IDLE_MS = 15 * SECOND_MS;
const MAX_TUNNEL_MS = 10 * MINUTE_MS;
const MAX_CONNECT_ANSWER = 16_384;

const TLS_OPTIONS = { minVersion: 'TLSv1.2', ALPNProtocols: ['http/1.1'] } satisfies tls.ConnectionOptions;

interface Tunnel {
  /** The connection with the bank. */
  inner: tls.TLSSocket;
  /** The connection with the relay, which carries it. */
  outer: Socket;
  bornAt: number;
}

export interface TunnelRequest extends https.RequestOptions {
  /** No tunnel is waited for beyond this time. */
  deadline?: number;
}

/** Through the default agent, so that a machine which must use a proxy reaches the relay through it. */
function askForTunnel(target: string, pass: string): ClientRequest {
  return https.request({
    ...RELAY_ENDPOINT,
    ...TLS_OPTIONS,
    servername: RELAY_ENDPOINT.host,
    method: 'CONNECT',
    path: target,
    headers: { Host: target, 'Proxy-Authorization': `Bearer ${pass}` },
    setDefaultHeaders: false,
    maxHeaderSize: MAX_CONNECT_ANSWER,
  });
}

function connectFailure(error: Error): RelayError {
  const cause = causeOf(error);
  if (cause.startsWith('HPE_')) return new RelayError('unreadable CONNECT answer');
  return new RelayError(cause === 'ECONNRESET' ? 'relay closed the connection' : `relay ${cause}`);
}

async function openTunnel(host: string, port: number, pass: string, setupMs: number): Promise<Tunnel> {
  const { promise, resolve, reject } = Promise.withResolvers<Tunnel>();
  const request = askForTunnel(`${host}:${port}`, pass);
  const opened: { destroy(): void }[] = [request];
  const cancelTimer = after(setupMs, () => reject(new RelayError('no tunnel in time')));

  request.on('error', (error) => reject(connectFailure(error)));
  request.on('connect', ({ statusCode }, outer, earlyBytes) => {
    opened.push(outer);
    outer.on('error', (error) => reject(connectFailure(error)));
    if (statusCode !== 200) {
      return reject(new RelayError(`CONNECT ${statusCode}`, statusCode === 407 ? 'pass' : 'unreachable'));
    }
    if (earlyBytes.length > 0) outer.unshift(earlyBytes);
    const inner = tls.connect({ ...TLS_OPTIONS, socket: outer, servername: host });
    inner.on('secureConnect', () => resolve({ inner, outer, bornAt: now() }));
    inner.on('error', (error) => reject(new RelayError(`revolut tls ${causeOf(error)}`)));
    inner.on('close', () => outer.destroy());
    outer.on('close', () => {
      reject(new RelayError('relay closed the connection'));
      inner.destroy();
    });
  });
  request.end();

  try {
    return await promise;
  } catch (error) {
    for (const each of opened) each.destroy();
    throw error;
  } finally {
    cancelTimer();
  }
}

/** A pool of tunnels that are all opened under the passes of one source. */
export class TunnelAgent extends https.Agent {
  readonly #tunnels = new WeakMap<Duplex, Tunnel>();
  readonly #pass: () => Promise<string>;

  constructor(pass: () => Promise<string>) {
    super({
      keepAlive: true,
      keepAliveMsecs: SECOND_MS,
      maxSockets: 4,
      maxFreeSockets: 2,
      timeout: IDLE_MS,
      scheduling: 'lifo',
    });
    this.#pass = pass;
  }

  async #open({ host, port, deadline = Number.POSITIVE_INFINITY }: TunnelRequest): Promise<Duplex> {
    const pass = await this.#pass();
    const tunnel = await openTunnel(host ?? '', Number(port), pass, clamp(deadline - now(), 1, TUNNEL_SETUP_MS));
    this.#tunnels.set(tunnel.inner, tunnel);
    return tunnel.inner;
  }

  override createConnection(options: TunnelRequest, done: (error: Error | null, socket: Duplex) => void): undefined {
    // With an error the pool takes no socket, which the platform's type does not say.
    this.#open(options).then(
      (socket) => done(null, socket),
      (error) => Reflect.apply(done, undefined, [error]),
    );
  }

  override keepSocketAlive(socket: Duplex) {
    const tunnel = this.#tunnels.get(socket);
    if (!tunnel || now() - tunnel.bornAt > MAX_TUNNEL_MS) return false;
    tunnel.outer.unref();
    return super.keepSocketAlive(socket);
  }

  override reuseSocket(socket: Duplex, request: ClientRequest): void {
    this.#tunnels.get(socket)?.outer.ref();
    super.reuseSocket(socket, request);
  }
}
