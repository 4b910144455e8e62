/** The one road to Revolut's API: tokens, the request chain, and the relay when it is on. */
import { sign } from 'node:crypto';
import { REVOLUT_ADDRESSES, REVOLUT_AUDIENCE } from '#shared/addresses';
import { SingleFlights } from '#shared/async';
import { now, sleep } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { numberOr, record, textOrNull } from '#shared/values';
import { type ApiAnswer, apiError, assertAnswered, http, retryDelayMs } from '../api-connector/http';
import { RequestChain } from '../api-connector/request-chain';
import { WebbankError } from '../errors';
import { relayOn, sendViaRelay } from '../relay';
import { type RevolutSecrets, type RevolutSection, revolutSecrets, updateRevolutSection } from './secrets';

/**
 * Sends requests to Revolut's API and keeps them supplied with an access token. A call runs as one
 * task of the request chain, takes the stored token or refreshes it first, and goes out directly
 * or through the relay. Token requests prove the client with a freshly signed JWT and stay outside
 * the chain. The refresh token is the credential by which the chain knows a connection: when
 * Revolut refuses it, it is marked dead, and an accepted answer lifts the mark.
 */
const ASSERTION_TYPE = 'urn:ietf:params:oauth:client-assertion-type:jwt-bearer';
const ASSERTION_LIFE_SECONDS = 120;
const USUAL_TOKEN_LIFE_SECONDS = 2399;
const SHORTEST_TOKEN_LIFE_SECONDS = 60;
/**
 * A token counts as used up this long before its end, so it cannot run out on the way. One that
 * lives 2399 seconds is reused for about 2339.
 */
const REFRESH_MARGIN_MS = 60 * SECOND_MS;
/** Revolut allows a whole business about sixty requests a minute. */
const REQUEST_GAP_MS = SECOND_MS;
const USUAL_RETRY_SECONDS = 30;

type Method = 'GET' | 'POST' | 'DELETE';

interface Exchange {
  method: Method;
  headers: Record<string, string>;
  body?: string;
}

/**
 * `accessExpiresAt` is in milliseconds by this computer's clock. `refreshToken` is null when the
 * answer carries none, as a refresh may.
 */
interface Tokens {
  accessToken: string;
  accessExpiresAt: number;
  refreshToken: string | null;
}

/**
 * The environment variable replaces both addresses, whichever environment the secrets name.
 */
export function hosts({ environment }: RevolutSecrets): { api: string; consent: string } {
  const base = process.env.QUENDRILL_REVOLUT_API_BASE;
  return base ? { api: base, consent: `${base}/consent` } : REVOLUT_ADDRESSES[environment];
}

function clientAssertion({ issuer, clientId, privateKeyPem }: RevolutSection, time: number): string {
  // JWT times are whole seconds, not milliseconds: a time of 1,000,500 ms gives 1000 + 120 = 1120.
  const exp = Math.floor(time / SECOND_MS) + ASSERTION_LIFE_SECONDS;
  const header = { alg: 'RS256', typ: 'JWT' };
  const claims = { iss: issuer, sub: clientId, aud: REVOLUT_AUDIENCE, exp };
  // The signature covers exactly this text, so the same string must be signed and sent.
  // Serialising the parts a second time could change a byte and void it.
  const signed = [header, claims].map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.');
  return `${signed}.${sign('sha256', Buffer.from(signed), privateKeyPem).toString('base64url')}`;
}

/** With the relay on nothing goes direct, whatever becomes of the relay. */
function send(mcId: number, secrets: RevolutSecrets, path: string, exchange: Exchange): Promise<ApiAnswer> {
  const url = `${hosts(secrets).api}${path}`;
  return relayOn() ? sendViaRelay(mcId, secrets.environment, url, exchange) : http(url, exchange);
}

/** Outside the chain: neither spaced nor stopped by a dead credential, which it may be about to replace. */
export async function tokenRequest(
  mcId: number,
  secrets: RevolutSecrets,
  grant: Record<string, string>,
): Promise<Tokens> {
  // The expiry is inside the signed part, so each attempt needs an assertion of its own; the grant
  // stays the same.
  const ask = (time: number) => {
    const assertion = clientAssertion(secrets.revolut, time);
    const proof = { client_assertion_type: ASSERTION_TYPE, client_assertion: assertion };
    return send(mcId, secrets, '/auth/token', {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
      body: new URLSearchParams({ ...grant, ...proof }).toString(),
    });
  };
  let answer = await ask(now());
  // By a clock that is minutes behind, an assertion has expired when it arrives.
  const theirTime = Date.parse(answer.headers.get('Date') ?? '');
  // With a clock five minutes behind, the first assertion ended three minutes ago by Revolut's
  // time; the second, dated by the answer's own Date header, has its full two minutes. Without a
  // readable Date the difference is NaN, the comparison is false, and the first answer stands.
  if ([400, 401].includes(answer.status) && Math.abs(theirTime - now()) > MINUTE_MS) answer = await ask(theirTime);
  if (answer.status >= 400) throw apiError('Revolut authorisation', answer);
  const given = record(answer.json);
  const accessToken = textOrNull(given.access_token);
  if (!accessToken) throw new WebbankError('Revolut returned no access token.', 502, 'AUTH');
  // Counted from the arrival of the answer and later compared with the same clock, so an offset
  // from Revolut's clock does no harm. A stated life of 10 seconds is raised to 60.
  const seconds = Math.max(SHORTEST_TOKEN_LIFE_SECONDS, numberOr(given.expires_in, USUAL_TOKEN_LIFE_SECONDS));
  const refreshToken = textOrNull(given.refresh_token) || null;
  return { accessToken, accessExpiresAt: now() + seconds * SECOND_MS, refreshToken };
}

export class RevolutApi {
  /**
   * The credential is looked up through a function, so the chain can see a refresh token that was
   * stored after this object was made.
   */
  readonly chain = new RequestChain(REQUEST_GAP_MS, (mcId) => revolutSecrets(mcId)?.revolut.refreshToken);
  /** A refresh voids the previous access token, so two must never run at once. */
  readonly #refreshing = new SingleFlights<number, string>();

  get(mcId: number, path: string): Promise<unknown> {
    return this.call(mcId, 'GET', path);
  }

  /** Answers the parsed body; null when there is none. */
  call(mcId: number, method: Method, path: string, body?: object): Promise<unknown> {
    // The repeats and the wait after a 429 belong to the same chain task. It sends the request at
    // most three times: answers of 401, then 429, then 200 end well.
    return this.chain.run(mcId, async () => {
      const secrets = revolutSecrets(mcId);
      if (!secrets) throw new WebbankError('Revolut is not configured.', 401, 'NO_CLIENT');
      const sendOnce = async ({ force = false } = {}) => {
        const headers = {
          Authorization: `Bearer ${await this.#accessToken(mcId, force)}`,
          Accept: 'application/json',
          ...(body && { 'Content-Type': 'application/json' }),
        };
        return send(mcId, secrets, path, { method, headers, body: body && JSON.stringify(body) });
      };

      let answer = await sendOnce();
      // A token can be refused before its stated end, so the expiry check is overruled once.
      if (answer.status === 401) answer = await sendOnce({ force: true });
      if (answer.status === 429) {
        await sleep(retryDelayMs(answer, USUAL_RETRY_SECONDS));
        answer = await sendOnce();
      }
      return this.#bodyOf(mcId, secrets, answer);
    });
  }

  #bodyOf(mcId: number, { revolut }: RevolutSecrets, answer: ApiAnswer): unknown {
    if (answer.status === 401) {
      this.chain.markDead(mcId, revolut.refreshToken, 'Revolut rejected the access token — authorise again.');
      throw apiError('Revolut', answer, 'SESSION_DEAD');
    }
    assertAnswered('Revolut', answer);
    // Must stay behind the check above, as only an accepted answer shows that the credential
    // works.
    this.chain.clearDead(mcId);
    return answer.json;
  }

  #accessToken(mcId: number, force: boolean): Promise<string> {
    // The secrets are read inside the flight, so a caller that comes after a refresh finds the new
    // token instead of voiding it with another.
    return this.#refreshing.run(mcId, async () => {
      const secrets = revolutSecrets(mcId);
      if (!secrets?.revolut.refreshToken) {
        throw new WebbankError('Revolut is not authorised — connect first.', 401, 'SESSION_DEAD');
      }
      const { accessToken, accessExpiresAt, refreshToken } = secrets.revolut;
      // A missing expiry counts as 0, long past, and leads to a refresh.
      const isFresh = (accessExpiresAt ?? 0) - now() > REFRESH_MARGIN_MS;
      return accessToken && isFresh && !force ? accessToken : this.#refresh(mcId, secrets, refreshToken);
    });
  }

  async #refresh(mcId: number, secrets: RevolutSecrets, refreshToken: string): Promise<string> {
    try {
      const grant = { grant_type: 'refresh_token', refresh_token: refreshToken };
      const { accessToken, accessExpiresAt } = await tokenRequest(mcId, secrets, grant);
      // Saved before it is handed out, because the previous token is void by now. The stored
      // refresh token stays as it is.
      updateRevolutSection(mcId, { accessToken, accessExpiresAt });
      return accessToken;
    } catch (error) {
      // Only 400 and 401 condemn the refresh token. Other failures, such as the 502 for an answer
      // without a token, pass on unchanged and leave it unmarked, so a later call can try again.
      if (!(error instanceof WebbankError && [400, 401].includes(error.status))) throw error;
      const reason = 'Revolut access expired or was revoked — authorise again.';
      this.chain.markDead(mcId, refreshToken, reason);
      throw new WebbankError(reason, 401, 'SESSION_DEAD');
    }
  }
}
