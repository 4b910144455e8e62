/** How every request to the model vendor is addressed and signed. */
import { AI_API_URL } from '#shared/addresses';

export const API_VERSION = '2023-06-01';

export const MESSAGES_URL = `${AI_API_URL}/v1/messages`;
export const MODELS_URL = `${AI_API_URL}/v1/models`;
export const TOKEN_URL = `${AI_API_URL}/v1/oauth/token`;

export type AiCredential =
  { kind: 'key'; key: string } | { kind: 'bearer'; token: string; company: string; purpose: string };

/** A key, or a federated token. */
export type RequestCredential = string | { bearer: string };

/**
 * The result tells the two forms apart by type alone, a string for a key and an object for a
 * token; the token's company and purpose are dropped here.
 */
export function asCredential(credential: AiCredential): RequestCredential {
  return credential.kind === 'key' ? credential.key : { bearer: credential.token };
}

/**
 * Sets one header, never both: 'k' goes out as x-api-key, { bearer: 't' } as "authorization:
 * Bearer t".
 */
function credentialHeaders(credential: RequestCredential): Record<string, string> {
  return typeof credential === 'string'
    ? { 'x-api-key': credential }
    : { authorization: `Bearer ${credential.bearer}` };
}

export function vendorHeaders(credential: RequestCredential): Record<string, string> {
  return { 'anthropic-version': API_VERSION, ...credentialHeaders(credential) };
}
