/*
 * Keeps cookies in named jars and makes web requests that send and collect them. Changes pass
 * through put and drop, which update the map, rewrite the jar's file if it has one, and then tell
 * the listeners. A jar reads its file once, when constructed; afterwards memory is the source and
 * the file a copy. Two jars over one file would overwrite each other's cookies, so the map of jars
 * by name must stay the one way to get a lasting jar.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Cancel } from '#shared/clock';
import { completeCookie, cookieKey, isExpired, isSentTo, parseSetCookie } from './cookies';
import type { Cookie, NewCookie, Partition, SecureStorage } from './host';
import { Listeners } from './listeners';

const LASTING_PREFIX = 'persist:';
const MAX_REDIRECTS = 10;
const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);
const METHOD_KEEPING_STATUSES = new Set([307, 308]);

interface CookieFile {
  read(): Cookie[];
  write(cookies: Cookie[]): void;
}

/** Answers the one jar of each name. A lasting jar is a sealed file in the folder. */
export function createPartitions(folder: () => string, storage: SecureStorage): (name: string) => CookieJar {
  const jars = new Map<string, CookieJar>();
  return (name) => {
    let jar = jars.get(name);
    if (!jar) {
      // A name may hold anything, so it never becomes a path itself.
      const path = join(folder(), `${createHash('sha256').update(name).digest('hex')}.bin`);
      jar = new CookieJar(name.startsWith(LASTING_PREFIX) ? sealedFile(path, storage) : null);
      jars.set(name, jar);
    }
    return jar;
  };
}

/** Without secure storage nothing is written: the cookies then last for the run only. */
function sealedFile(path: string, storage: SecureStorage): CookieFile {
  return {
    read() {
      try {
        return JSON.parse(storage.decrypt(readFileSync(path)));
      } catch {
        // Absent, or sealed under another key. Either way the person signs in to the bank again.
        return [];
      }
    },
    write(cookies) {
      // Comes before the availability check, so that a jar can be emptied and its file removed
      // without a key.
      if (cookies.length === 0) return rmSync(path, { force: true });
      if (!storage.isAvailable()) return;
      mkdirSync(dirname(path), { recursive: true });
      // The rename swaps in the finished file in one step, so an interrupted write leaves the
      // previous cookies intact.
      writeFileSync(`${path}.tmp`, storage.encrypt(JSON.stringify(cookies)), { mode: 0o600 });
      renameSync(`${path}.tmp`, path);
    },
  };
}

export class CookieJar implements Partition {
  readonly #file: CookieFile | null;
  readonly #cookies: Map<string, Cookie>;
  readonly #changes = new Listeners<[Cookie, boolean]>();

  constructor(file: CookieFile | null) {
    this.#file = file;
    this.#cookies = new Map(file?.read().map((cookie) => [cookieKey(cookie), cookie]));
  }

  all(): Cookie[] {
    return [...this.#cookies.values()].filter((cookie) => !isExpired(cookie));
  }

  /**
   * An expired cookie is how a server deletes one, so it removes the stored cookie of the same key
   * instead of being kept.
   */
  put(cookie: Cookie): void {
    if (isExpired(cookie)) {
      this.drop(cookie);
      return;
    }
    this.#cookies.set(cookieKey(cookie), cookie);
    this.#file?.write(this.all());
    this.#changes.emit(cookie, false);
  }

  drop(cookie: Cookie): void {
    if (!this.#cookies.delete(cookieKey(cookie))) return;
    this.#file?.write(this.all());
    this.#changes.emit(cookie, true);
  }

  async cookies(url: string): Promise<Cookie[]> {
    const address = new URL(url);
    return this.all()
      .filter((cookie) => isSentTo(cookie, address))
      .sort((one, other) => other.path.length - one.path.length);
  }

  async setCookie(url: string, cookie: NewCookie): Promise<void> {
    this.put(completeCookie(new URL(url), cookie));
  }

  async removeCookie(url: string, name: string): Promise<void> {
    // Reaches what would be sent to this address: a secure cookie is not removed through its http
    // address.
    for (const cookie of await this.cookies(url)) {
      if (cookie.name === name) this.drop(cookie);
    }
  }

  async clear(): Promise<void> {
    for (const cookie of [...this.#cookies.values()]) this.drop(cookie);
    // A file that could not be read gives an empty jar with nothing to drop; this removes that
    // file too.
    this.#file?.write([]);
  }

  onCookieChanged(listener: (cookie: Cookie, removed: boolean) => void): Cancel {
    return this.#changes.add(listener);
  }

  /** Follows redirects itself, because each hop has its own cookies. */
  async fetch(url: string, init: RequestInit = {}): Promise<Response> {
    let address = new URL(url);
    let request = init;
    // Hop 0 is the first request, so ten redirects are followed and an eleventh throws.
    for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
      const response = await this.#fetchOnce(address, request);
      const location = response.headers.get('location');
      if (!location || !REDIRECT_STATUSES.has(response.status) || init.redirect === 'manual') return response;
      await response.body?.cancel();
      if (init.redirect === 'error') throw new Error('The request was redirected.');
      const next = new URL(location, address);
      // Must precede the body check below: a 302 answer to a POST loses its body here and may
      // change site, while a 307 keeps it and is refused there.
      if (!METHOD_KEEPING_STATUSES.has(response.status)) request = { ...request, method: 'GET', body: null };
      if (next.origin !== address.origin && request.body)
        throw new Error('The request was redirected to another site.');
      // A bank login carries the password in its headers, and those are for that site only.
      if (next.origin !== address.origin) request = { ...request, headers: {} };
      address = next;
    }
    throw new Error('The request was redirected too many times.');
  }

  async #fetchOnce(url: URL, init: RequestInit): Promise<Response> {
    const headers = new Headers(init.headers);
    const cookies = await this.cookies(url.href);
    if (cookies.length > 0) headers.set('cookie', cookies.map(({ name, value }) => `${name}=${value}`).join('; '));
    // Manual mode, whatever the caller asked for, hands the redirect response with its cookies and
    // location to the loop above.
    const response = await fetch(url, { ...init, headers, redirect: 'manual' });
    // Cookies are stored before the response is returned, so the next hop can already send them.
    for (const line of response.headers.getSetCookie()) {
      const cookie = parseSetCookie(line, url);
      if (cookie) this.put(cookie);
    }
    return response;
  }
}
