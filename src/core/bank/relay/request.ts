/** One request over a pool of tunnels, answered like the plain client's. */

import type { IncomingMessage } from 'node:http';
import https from 'node:https';
import { brotliDecompressSync, gunzipSync, inflateSync } from 'node:zlib';
import { LARGEST_TEXT_ANSWER, readAtMost } from '#core/base/guarded-fetch';
import { RELAY_USER_AGENT } from '#shared/addresses';
import { withTimeout } from '#shared/async';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { isKeyOf, parseJson } from '#shared/values';
import type { ApiAnswer } from '../api-connector/http';
import { WebbankError } from '../errors';
import { causeOf, RelayError } from './errors';
import type { TunnelAgent, TunnelRequest } from './tunnel';

const DEFAULT_TIMEOUT_MS = 30 * SECOND_MS;
/** What may be sent again when a kept tunnel turns out to be closed. A payment never is. */
const IDEMPOTENT = ['GET', 'HEAD', 'OPTIONS', 'DELETE'];
const CLOSED_CODES = ['ECONNRESET', 'EPIPE', 'ECONNABORTED'];

const DECODERS = { gzip: gunzipSync, 'x-gzip': gunzipSync, deflate: inflateSync, br: brotliDecompressSync };
/**
 * `readAtMost` limits the bytes as received. This limits them once unpacked, since a small
 * compressed body can grow far beyond that; zlib throws when it is exceeded.
 */
const BOUND = { maxOutputLength: LARGEST_TEXT_ANSWER };

export interface RelayInit {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** Covers every attempt. */
  timeoutMs?: number;
}

export interface RelayRoute {
  agent: TunnelAgent;
  /** Makes the next tunnel fetch a new pass. */
  dropPass(): void;
}

/**
 * `Headers` lower-cases the names, so a caller's `User-Agent` replaces the default instead of
 * standing beside it. The length is counted in bytes and comes last, so it wins over one the
 * caller gave. An empty string body still gets a length of 0; only an undefined one gets none.
 */
function requestHeaders({ headers = {}, body }: RelayInit): Record<string, string> {
  return {
    accept: '*/*',
    'user-agent': RELAY_USER_AGENT,
    ...Object.fromEntries(new Headers(headers)),
    ...(body !== undefined && { 'content-length': String(Buffer.byteLength(body)) }),
  };
}

async function readAnswer(response: IncomingMessage): Promise<ApiAnswer> {
  try {
    const bytes = await readAtMost(LARGEST_TEXT_ANSWER, response);
    const encoding = response.headers['content-encoding']?.toLowerCase();
    // An empty body may still name an encoding, as in the answer to a HEAD, and the decoders throw
    // on empty input. An encoding that is not listed leaves the bytes as they came.
    const text = (
      bytes.length > 0 && isKeyOf(encoding, DECODERS) ? DECODERS[encoding](bytes, BOUND) : bytes
    ).toString();
    // Keeps repeated headers apart: two `set-cookie` lines become two pairs.
    const pairs = Object.entries(response.headersDistinct).flatMap(([name, values = []]) =>
      values.map((value): [string, string] => [name, value]),
    );
    return { status: response.statusCode ?? 0, headers: new Headers(pairs), text, json: parseJson(text) };
  } catch (error) {
    // `complete` is false when the connection ended before the whole message had come, which tells
    // a broken transfer from a body that could not be read or unpacked.
    throw new RelayError(response.complete ? `answer ${causeOf(error)}` : 'the answer was cut off');
  }
}

/** "stale" when a kept tunnel had been closed meanwhile, and the request may be sent again. */
function sendOnce(url: URL, init: RelayInit, agent: TunnelAgent, deadline: number): Promise<ApiAnswer | 'stale'> {
  const method = init.method?.toUpperCase() ?? 'GET';
  // The agent hands `deadline` on to the opening of a tunnel, so the setup ends with the request's
  // own time.
  const options: TunnelRequest = { agent, method, headers: requestHeaders(init), deadline };
  const request = https.request(url, options);
  const outcome = new Promise<ApiAnswer | 'stale'>((resolve, reject) => {
    request.on('response', (response) => resolve(readAnswer(response)));
    request.on('error', (error) => {
      // All three must hold. A reset on a fresh tunnel is a real failure, and after a reset on a
      // kept one nobody knows whether the bank acted on a POST. Once a response has begun,
      // `outcome` is bound to `readAnswer` and can no longer become "stale".
      if (request.reusedSocket && IDEMPOTENT.includes(method) && CLOSED_CODES.includes(causeOf(error)))
        resolve('stale');
      else
        reject(error instanceof RelayError || error instanceof WebbankError ? error : new RelayError(causeOf(error)));
    });
  });
  request.end(init.body);
  // A second attempt gets only the time that is left, and at least 1 ms.
  return withTimeout(outcome, Math.max(1, deadline - now()), () => {
    // Destroying the request also closes its tunnel, so a late answer cannot reach the next
    // request in the pool.
    request.destroy();
    throw new RelayError(`no answer in ${Math.round((init.timeoutMs ?? DEFAULT_TIMEOUT_MS) / SECOND_MS)} s`);
  });
}

/** Tries once more after a closed tunnel, and once more after a refused pass. */
export async function relayHttp(address: string, init: RelayInit, route: RelayRoute): Promise<ApiAnswer> {
  const url = new URL(address);
  if (url.protocol !== 'https:') throw new RelayError(`${url.protocol} cannot go through the relay`);
  const deadline = now() + (init.timeoutMs ?? DEFAULT_TIMEOUT_MS);
  // Shared by both calls of `send` below, so one request replaces the pass at most once.
  let isPassNew = false;

  async function send(): Promise<ApiAnswer | 'stale'> {
    try {
      return await sendOnce(url, init, route.agent, deadline);
    } catch (error) {
      // A refused pass fails at the CONNECT, before the request reaches the bank, so even a POST
      // may be sent again here.
      if (isPassNew || !(error instanceof RelayError && error.kind === 'pass')) throw error;
      isPassNew = true;
      // Must come before the next `send`: the cached pass may still be within its `until` and
      // would be offered again.
      route.dropPass();
      return send();
    }
  }

  const first = await send();
  // The longest path has three attempts: a closed tunnel, a refused pass on the new one, then a
  // tunnel under a new pass. A second "stale" means that another kept tunnel was closed as well,
  // and it ends the request.
  const answer = first === 'stale' ? await send() : first;
  if (answer === 'stale') throw new RelayError('the tunnel closed');
  return answer;
}
