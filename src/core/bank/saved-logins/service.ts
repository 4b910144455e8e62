/** The network service's side of saved logins: its routes, answer codes and words. */

import { isExpiredSignIn } from '#core/network/answers';
import { type Answer, type HttpMethod, personCall } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { SERVICE_NAME } from '#shared/addresses';
import { connectionUidOf } from '../ownership/standing';

/**
 * Compared with the `code` of an answer, which tells apart cases that the HTTP status alone
 * doesn't.
 */
export const LOGIN_CODES = {
  proofNeeded: 2212,
  noSealingKey: 2282,
  notForThisConnection: 2283,
  noneSaved: 2284,
  reenter: 2285,
  tooManyReleases: 2286,
  notOffered: 2287,
  notForThisApp: 2289,
} as const;

/**
 * `uid` is the company and `conn` its bank connection; together they form the route of a login.
 */
export interface Connection {
  uid: string;
  conn: string;
}

/**
 * Null when either id is unknown, so holders of a Connection needn't check its parts.
 */
export function connectionFor(mcId: number): Connection | null {
  const uid = uidOf(mcId)?.toLowerCase();
  const conn = uid && connectionUidOf(mcId);
  return uid && conn ? { uid, conn } : null;
}

/** Null when the service could not be reached. */
export function callLogin(
  { uid, conn }: Connection,
  method: HttpMethod,
  path: 'login' | 'login/release' | 'login/refused',
  body?: unknown,
): Promise<Answer | null> {
  // A rejected call becomes null, while an answer with an error status comes back as an Answer.
  // Callers must check both.
  return personCall(method, companyUrl(uid, `connections/${conn}/${path}`), uid, body).catch(() => null);
}

/**
 * The order decides the words. The codes for too many releases and for this app are read before
 * 404 and 503, so they keep their own text under those statuses.
 */
export function sayHttp({ status, code, message }: Answer): string {
  if (code === LOGIN_CODES.tooManyReleases)
    return 'The saved login was used too many times this hour — type it, or try again later.';
  if (code === LOGIN_CODES.notForThisApp) return 'This app does not hold bank logins.';
  if (code === LOGIN_CODES.notOffered || status === 503 || status === 404)
    return `${SERVICE_NAME} does not keep bank logins yet.`;
  if (code === LOGIN_CODES.notForThisConnection)
    return `${SERVICE_NAME} does not keep a login for this bank connection.`;
  if (code === LOGIN_CODES.noSealingKey) return 'This Mac could not take the saved login — type it instead.';
  if (isExpiredSignIn({ status, code })) return message;
  // Cut to 120 characters, so a long service message can't flood the dialog.
  if (message) return `${SERVICE_NAME} said: ${message.slice(0, 120)}`;
  return `${SERVICE_NAME} did not answer as expected (HTTP ${status}).`;
}
