/** The one road to Wise's API: the token, the request chain and Strong Customer Authentication. Never the relay. */
import { sign } from 'node:crypto';
import { WISE_API_URLS } from '#shared/addresses';
import { sleep } from '#shared/clock';
import { type ApiAnswer, apiError, assertAnswered, http, retryDelayMs } from '../api-connector/http';
import { RequestChain } from '../api-connector/request-chain';
import { WebbankError } from '../errors';
import { type WiseSecrets, wiseSecrets } from './secrets';

/**
 * Least pause handed to the request chain, in milliseconds.
 */
const REQUEST_GAP_MS = 150;
const USUAL_RETRY_SECONDS = 5;
/**
 * Wise sends the challenge under this name, and the signed retry returns it under the same one.
 */
const CHALLENGE_HEADER = 'x-2fa-approval';
const SCA_REQUIRED =
  'Wise requires Strong Customer Authentication for this request. Add the SCA private key (Wise → API tokens → Manage public keys) or use the Wise app for it.';
const SCA_REJECTED =
  'Wise rejected the SCA signature — check the public key is registered under "Manage public keys" for this token, or complete this action in the Wise app.';

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH';

interface ReadOptions {
  headers?: Record<string, string>;
  /** False for what a good token may still be denied, so that a 401 does not end the connection. */
  latch401?: boolean;
}

interface WiseRequest extends ReadOptions {
  method: Method;
  path: string;
  body?: object;
}

/** Days, both included. */
export interface Period {
  from: string;
  to: string;
}

/** A period's first and last moment, as Wise's queries take them. */
export function momentsOf({ from, to }: Period): [start: string, end: string] {
  // Both ends are in UTC, and the last day counts up to its final millisecond.
  return [`${from}T00:00:00.000Z`, `${to}T23:59:59.999Z`];
}

/**
 * Sends one request, without judging the answer. Later headers replace earlier ones, so a caller
 * may override the defaults, and the proof of a signed retry overrides both.
 */
function send(secrets: WiseSecrets, request: WiseRequest, proof: Record<string, string> = {}): Promise<ApiAnswer> {
  const { method, path, body } = request;
  // An empty variable counts as unset, and the address then follows the environment stored with
  // the token.
  const base = process.env.QUENDRILL_WISE_API_BASE || WISE_API_URLS[secrets.environment];
  const headers = {
    Authorization: `Bearer ${secrets.wise.apiToken}`,
    Accept: 'application/json',
    ...(body && { 'Content-Type': method === 'PATCH' ? 'application/merge-patch+json' : 'application/json' }),
    ...request.headers,
    ...proof,
  };
  return http(`${base}${path}`, { method, headers, body: body && JSON.stringify(body) });
}

/**
 * Repeats the whole request with the challenge and its RSA or EC signature in base64, as the key
 * decides. A second 403 means that the signature was not accepted; any other answer goes back to
 * the caller, a 401 included.
 */
async function sendSigned(secrets: WiseSecrets, request: WiseRequest, challenge: string): Promise<ApiAnswer> {
  const key = secrets.wise.scaPrivateKeyPem;
  // Without a key nothing more is sent, and the code tells this case from a rejected signature.
  if (!key) throw new WebbankError(SCA_REQUIRED, 403, 'SCA_REQUIRED');
  const signature = sign('sha256', Buffer.from(challenge), key).toString('base64');
  const answer = await send(secrets, request, { [CHALLENGE_HEADER]: challenge, 'X-Signature': signature });
  if (answer.status === 403) throw new WebbankError(SCA_REJECTED, 403, 'SCA_REJECTED');
  return answer;
}

/** Waits out one rate limit and answers one challenge. */
async function exchange(secrets: WiseSecrets, request: WiseRequest): Promise<ApiAnswer> {
  let answer = await send(secrets, request);
  if (answer.status === 429) {
    await sleep(retryDelayMs(answer, USUAL_RETRY_SECONDS));
    // Only one retry is made: a second 429 is passed on as the answer.
    answer = await send(secrets, request);
  }
  // A 403 without the header is a plain denial and goes back unsigned.
  const challenge = answer.status === 403 && answer.headers.get(CHALLENGE_HEADER);
  return challenge ? sendSigned(secrets, request, challenge) : answer;
}

/**
 * Every request goes through `#request` and so through one chain, which keeps the gap and
 * remembers tokens that Wise has rejected.
 */
export class WiseApi {
  readonly chain = new RequestChain(REQUEST_GAP_MS, (mcId) => wiseSecrets(mcId)?.wise.apiToken);

  get(mcId: number, path: string): Promise<unknown> {
    return this.call(mcId, 'GET', path);
  }

  /** Answers the parsed body; null when there is none. */
  async call(mcId: number, method: Method, path: string, body?: object, headers?: ReadOptions['headers']) {
    return (await this.#request(mcId, { method, path, body, headers })).json;
  }

  /**
   * The way for callers that need the status or must tolerate a 401. `call` has no such option, so
   * a 401 there always ends the connection.
   */
  async getWithStatus(mcId: number, path: string, options: ReadOptions = {}) {
    const { status, json } = await this.#request(mcId, { method: 'GET', path, ...options });
    return { status, body: json };
  }

  #request(mcId: number, request: WiseRequest): Promise<ApiAnswer> {
    // The wait after a rate limit, the retry and the signed repeat all belong to this one task.
    return this.chain.run(mcId, async () => {
      // The secrets are read when the task runs, so a token replaced while the request was queued
      // is the one used.
      const secrets = wiseSecrets(mcId);
      if (!secrets) throw new WebbankError('Wise is not configured.', 401, 'NO_CLIENT');
      const answer = await exchange(secrets, request);
      // Only an explicit false spares the connection; leaving the option out does not.
      if (answer.status === 401 && request.latch401 !== false) {
        const reason = 'Wise rejected the API token — reconnect with a new token.';
        // The token that was actually sent is named, so that the mark falls on it and not on a
        // newer one.
        this.chain.markDead(mcId, secrets.wise.apiToken, reason);
        throw apiError('Wise', answer, 'SESSION_DEAD');
      }
      assertAnswered('Wise', answer);
      return answer;
    });
  }
}
