/** Revolut's OAuth: codes, signed client assertions and tokens. */
import { randomBytes, verify, X509Certificate } from 'node:crypto';
import { HTTPException } from 'hono/http-exception';
import { REVOLUT_AUDIENCE } from '#shared/addresses';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { type JsonRecord, numberOr, parseJson, record, text } from '#shared/values';
import type { Client } from './records';

const CODE_LIFE_MS = 2 * MINUTE_MS;
const TOKEN_LIFE_SECONDS = 2399;
const ASSERTION_TYPE = 'urn:ietf:params:oauth:client-assertion-type:jwt-bearer';

/**
 * 24 random bytes give 32 base64url characters, so a token is 35 characters long with its prefix.
 * Codes, access tokens and refresh tokens are all made this way.
 */
const newToken = () => `oa_${randomBytes(24).toString('base64url')}`;
const decode = (part: string) => record(parseJson(Buffer.from(part, 'base64url').toString()));

function refuseGrant(status: 400 | 401, error: string, description: string): never {
  throw new HTTPException(status, { res: Response.json({ error, error_description: description }, { status }) });
}

/** The owner approves. Answers the address to which the consent page then goes. */
export function approve(client: Client): string {
  // A client holds one code at a time, so approving again voids the code before it.
  client.code = { value: newToken(), expiresAt: now() + CODE_LIFE_MS };
  return `${client.redirectUri}?code=${client.code.value}`;
}

function assertedClient(clients: Client[], form: JsonRecord, time: number): Client {
  // The claims are read before anything is verified, because `sub` tells which client's
  // certificate must check the signature. Missing parts become empty strings.
  const [header = '', claims = '', signature = ''] = text(form.client_assertion).split('.');
  const { iss, sub, aud, exp } = decode(claims);
  const client = clients.find(({ id }) => id === sub) ?? refuseGrant(401, 'invalid_client', 'The client is not known.');
  const { publicKey } = new X509Certificate(client.certificatePem);
  // The signature covers the header and claims exactly as sent, so they are verified as text and
  // not encoded again. `iss` must be the bare host name of the redirect address, without scheme or
  // path. `exp` is in seconds and `time` in milliseconds; an assertion whose `exp` equals the
  // present moment is refused.
  const isSound =
    form.client_assertion_type === ASSERTION_TYPE &&
    decode(header).alg === 'RS256' &&
    verify('sha256', Buffer.from(`${header}.${claims}`), publicKey, Buffer.from(signature, 'base64url')) &&
    iss === new URL(client.redirectUri).hostname &&
    aud === REVOLUT_AUDIENCE &&
    numberOr(exp, 0) * SECOND_MS > time;
  return isSound ? client : refuseGrant(401, 'unauthorized_client', 'The client assertion is not valid.');
}

/** Voids the access token before it. */
function newAccess(client: Client): JsonRecord {
  client.access = { token: newToken(), expiresAt: now() + TOKEN_LIFE_SECONDS * SECOND_MS };
  return { access_token: client.access.token, token_type: 'bearer', expires_in: TOKEN_LIFE_SECONDS };
}

export function grantToken(clients: Client[], form: JsonRecord, time: number): JsonRecord {
  const client = assertedClient(clients, form, time);
  if (form.grant_type === 'refresh_token') {
    // Before the first code exchange `refreshToken` is null, which no form value equals. A refresh
    // renews the access token and keeps the refresh token.
    if (form.refresh_token !== client.refreshToken)
      refuseGrant(400, 'invalid_grant', 'The refresh token is not valid.');
    return newAccess(client);
  }
  const { code } = client;
  // All checks come before any change, so a failed exchange leaves the code usable until it
  // expires.
  if (form.grant_type !== 'authorization_code' || !code || form.code !== code.value || code.expiresAt <= now()) {
    refuseGrant(400, 'invalid_grant', 'The authorisation code is not valid.');
  }
  // Clearing the code makes it work once. The new refresh token replaces the one from an earlier
  // consent.
  client.code = null;
  client.refreshToken = newToken();
  return { ...newAccess(client), refresh_token: client.refreshToken };
}

/**
 * The whole header must match, including the word Bearer and its single space. A token stops
 * working at the very millisecond of `expiresAt`.
 */
export function opens({ access }: Client, authorization: string | undefined): boolean {
  return access !== null && authorization === `Bearer ${access.token}` && access.expiresAt > now();
}
