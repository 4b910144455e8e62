/** The rules of HTTP cookies, over plain records. */
import { createRequire } from 'node:module';
import { now } from '#shared/clock';
import { oneOf } from '#shared/values';
import type { Cookie, NewCookie } from './host';

let library: typeof import('tough-cookie') | undefined;

/** It brings a list of all public suffixes, and the window would wait for that at each launch. */
function rules(): typeof import('tough-cookie') {
  library ??= createRequire(import.meta.url)('tough-cookie') as typeof import('tough-cookie');
  return library;
}

export const SAME_SITE_VALUES = ['strict', 'lax', 'none'] as const;

/** Two cookies with one key are the same cookie. */
export function cookieKey(cookie: Cookie): string {
  return JSON.stringify([cookie.domain, cookie.path, cookie.name]);
}

export function isExpired(cookie: Cookie): boolean {
  return cookie.expiresAt !== null && cookie.expiresAt * 1000 <= now();
}

export function isSentTo(cookie: Cookie, url: URL): boolean {
  if (isExpired(cookie) || (cookie.secure && url.protocol !== 'https:')) return false;
  return fitsHost(cookie.domain, url.hostname) && rules().pathMatch(url.pathname, cookie.path);
}

function fitsHost(domain: string, hostname: string): boolean {
  return domain.startsWith('.') ? rules().domainMatch(hostname, domain.slice(1)) === true : domain === hostname;
}

export function completeCookie(url: URL, cookie: NewCookie): Cookie {
  return {
    name: cookie.name,
    value: cookie.value,
    domain: cookie.domain ?? url.hostname,
    path: cookie.path ?? rules().defaultPath(url.pathname),
    secure: cookie.secure ?? false,
    httpOnly: cookie.httpOnly ?? false,
    sameSite: cookie.sameSite ?? null,
    expiresAt: cookie.expiresAt ?? null,
  };
}

/** Null for a header that is malformed, or that names a domain for which the address may not speak. */
export function parseSetCookie(line: string, url: URL): Cookie | null {
  const header = rules().Cookie.parse(line);
  if (!header) return null;
  const domain = header.domain ? `.${header.domain}` : url.hostname;
  const isTopLevel = header.domain !== null && !rules().getPublicSuffix(header.domain, { ignoreError: true });
  if (!fitsHost(domain, url.hostname) || isTopLevel) return null;
  const expiry = header.expiryTime(new Date(now())) ?? Number.POSITIVE_INFINITY;
  return completeCookie(url, {
    name: header.key,
    value: header.value,
    domain,
    path: header.path ?? undefined,
    secure: header.secure,
    httpOnly: header.httpOnly,
    sameSite: oneOf(header.sameSite, SAME_SITE_VALUES),
    expiresAt: expiry === Number.POSITIVE_INFINITY ? null : Math.max(0, Math.floor(expiry / 1000)),
  });
}
