import { isDeepStrictEqual } from 'node:util';
import type { CDPSession, Protocol } from 'puppeteer-core';
import { type Cancel, every } from '#shared/clock';
import { oneOf } from '#shared/values';
import { cookieKey, SAME_SITE_VALUES } from '../cookies';
import type { Cookie } from '../host';
import type { CookieJar } from '../partitions';
import { unlessGone } from './launch';

/** The browser tells nobody when a cookie changes. */
const READ_EVERY_MS = 250;
const SAME_SITE_NAMES = { strict: 'Strict', lax: 'Lax', none: 'None' } as const;
const LONG_AGO = 1;

function fromBrowser(cookie: Protocol.Network.Cookie): Cookie {
  const { name, value, domain, path, secure, httpOnly } = cookie;
  const sameSite = oneOf(cookie.sameSite?.toLowerCase(), SAME_SITE_VALUES);
  return {
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    sameSite,
    expiresAt: cookie.session ? null : Math.floor(cookie.expires),
  };
}

function toBrowser(cookie: Cookie): Protocol.Network.CookieParam {
  const { name, value, domain, path, secure, httpOnly, sameSite, expiresAt } = cookie;
  // The browser drops a cookie that is open to every site without being secure.
  const keepsSameSite = sameSite !== null && (secure || sameSite !== 'none');
  return {
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    sameSite: keepsSameSite ? SAME_SITE_NAMES[sameSite] : undefined,
    expires: expiresAt ?? undefined,
  };
}

/**
 * A partition while it has a window: a browser context, which lives in memory only, whose cookies are kept equal to
 * the jar's. So the browser never writes a bank's cookie to disk.
 */
export class WebSession {
  readonly id: string;
  readonly #root: CDPSession;
  readonly #jar: CookieJar;
  /** The browser's cookies as last read. Only what differs from them is news from the page. */
  #seen = new Map<string, Cookie>();
  #isCopyingBack = false;
  /** Reads and writes take turns, or a read could bring back a cookie that the core has just replaced. */
  #turn: Promise<unknown> = Promise.resolve();
  readonly #watches: Cancel[];

  static async open(root: CDPSession, jar: CookieJar): Promise<WebSession> {
    const { browserContextId } = await root.send('Target.createBrowserContext');
    const session = new WebSession(root, jar, browserContextId);
    await session.#inTurn(() => session.#write(jar.all()));
    return session;
  }

  private constructor(root: CDPSession, jar: CookieJar, id: string) {
    this.id = id;
    this.#root = root;
    this.#jar = jar;
    this.#watches = [
      every(READ_EVERY_MS, () => this.copyBack()),
      jar.onCookieChanged((cookie, removed) => {
        if (!this.#isCopyingBack)
          void this.#inTurn(() => this.#write([removed ? { ...cookie, expiresAt: LONG_AGO } : cookie]));
      }),
    ];
  }

  /** Brings what the pages did to their cookies into the jar. */
  copyBack(): Promise<unknown> {
    return this.#inTurn(async () => {
      const before = this.#seen;
      this.#seen = await this.#read();
      this.#isCopyingBack = true;
      try {
        for (const [key, cookie] of before) if (!this.#seen.has(key)) this.#jar.drop(cookie);
        for (const [key, cookie] of this.#seen) if (!isDeepStrictEqual(before.get(key), cookie)) this.#jar.put(cookie);
      } finally {
        this.#isCopyingBack = false;
      }
    });
  }

  /** Also closes every window that is left in the context. */
  async close(): Promise<void> {
    for (const cancel of this.#watches) cancel();
    await this.copyBack();
    await unlessGone(this.#root.send('Target.disposeBrowserContext', { browserContextId: this.id }));
  }

  async #read(): Promise<Map<string, Cookie>> {
    const { cookies } = await this.#root.send('Storage.getCookies', { browserContextId: this.id });
    const own = cookies.filter((cookie) => !cookie.partitionKey).map(fromBrowser);
    return new Map(own.map((cookie) => [cookieKey(cookie), cookie]));
  }

  async #write(cookies: Cookie[]): Promise<void> {
    await this.#root.send('Storage.setCookies', { browserContextId: this.id, cookies: cookies.map(toBrowser) });
    const stored = await this.#read();
    for (const key of cookies.map(cookieKey)) {
      const cookie = stored.get(key);
      if (cookie) this.#seen.set(key, cookie);
      else this.#seen.delete(key);
    }
  }

  #inTurn(task: () => Promise<void>): Promise<unknown> {
    const run = () => unlessGone(task());
    this.#turn = this.#turn.then(run, run);
    return this.#turn;
  }
}

/** The web sessions that have a window. Windows of one partition share theirs. */
export class WebSessions {
  readonly #partition: (name: string) => CookieJar;
  readonly #open = new Map<string, { session: Promise<WebSession>; windows: number }>();

  constructor(partition: (name: string) => CookieJar) {
    this.#partition = partition;
  }

  join(root: CDPSession, name: string): Promise<WebSession> {
    const entry = this.#open.get(name) ?? { session: WebSession.open(root, this.#partition(name)), windows: 0 };
    entry.windows++;
    this.#open.set(name, entry);
    return entry.session;
  }

  async leave(name: string): Promise<void> {
    const entry = this.#open.get(name);
    if (!entry || --entry.windows > 0) return;
    this.#open.delete(name);
    await (await entry.session).close();
  }

  async copyBack(): Promise<void> {
    await Promise.all([...this.#open.values()].map(async ({ session }) => (await session).copyBack()));
  }
}
