/** The built app in a real window, driven through the browser's debugging port. Set HEADED=1 to watch. */
import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, type ConnectOverCDPTransport, chromium, type Locator, type Page } from '@playwright/test';
import { NodeWebSocketTransport } from 'puppeteer-core/internal/node/NodeWebSocketTransport.js';
import type { BridgeOperations } from '#bridge/page-bridge';
import { BRIDGE_NAME } from '#bridge/wire';
import { readTextFile } from '#core/base/files';
import { PAGE_ORIGIN, pagePath } from '#host/chromium/page-files';
import type { Size } from '#host/host';
import { STORAGE_KEY_BYTES } from '#host/secure-storage';
import type { DemoPersonName } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import { sandboxEnv, spawnApp } from '../../scripts/lib/run-app';
import { copyComputer, storageKeyOf } from '../demo/copy';
import { Desktop } from './desktop';

export const SMALLEST_VIEW: Size = { width: 1200, height: 760 };
export const LARGEST_VIEW: Size = { width: 1680, height: 1050 };

/** Only ends what hangs. A busy machine may need minutes for a screen, and expectations wait as long. */
const WAIT_LIMIT_MS = 180_000;
const POLL_MS = 25;

export interface AppOptions {
  /** Whose computer it is: the manager's unless given. */
  as?: DemoPersonName;
  env?: Record<string, string>;
  /** The size of the main page. The smallest, unless given. */
  view?: Size;
  /** A prepared computer of the demo (`loadDemo`), on a copy of which the app starts. */
  computer?: string;
}

export interface StartOptions {
  /** Opens the main page with nothing but the bridge, for `openTab` to load the shell once, at its place. */
  withoutShell?: boolean;
}

interface Run {
  core: ChildProcess;
  exited: Promise<number | null>;
  /** Where the browser can be driven. */
  address?: string;
  browser?: Browser;
  page?: Page;
}

export class AppWindow {
  readonly sandbox: Sandbox;
  readonly desktop: Desktop;
  readonly userData: string;
  /** The key of its secure storage, in base64. */
  readonly storageKey: string;
  /** Calls operations from the main page, over the real bridge. */
  readonly bridge = this.operations<BridgeOperations>();
  readonly #build: string;
  readonly #options: AppOptions;
  readonly #folder = realpathSync(mkdtempSync(join(tmpdir(), 'thistlecomb-window-')));
  readonly #unpluggedFile = join(this.#folder, 'unplugged');
  readonly #pageErrors: string[] = [];
  #output = '';
  #run: Run | null = null;

  constructor(build: string, sandbox: Sandbox, options: AppOptions = {}) {
    this.#build = build;
    this.#options = options;
    this.sandbox = sandbox;
    this.desktop = new Desktop(join(this.#folder, 'desktop'));
    this.userData = join(this.#folder, 'user-data');
    const { computer } = options;
    this.storageKey = computer ? storageKeyOf(computer) : randomBytes(STORAGE_KEY_BYTES).toString('base64');
    if (computer) copyComputer(computer, this.userData);
  }

  /** The main window's page. It is a new one after `restart`. */
  get page(): Page {
    return started(this.#run?.page);
  }

  get browser(): Browser {
    return started(this.#run?.browser);
  }

  get core(): ChildProcess {
    return started(this.#run?.core);
  }

  /** The core's exit status; null when a signal ended it. */
  get exited(): Promise<number | null> {
    return started(this.#run?.exited);
  }

  /** All that the core has printed. */
  output(): string {
    return this.#output;
  }

  logText(): string {
    return readTextFile(join(this.userData, 'logs', 'main.log')) ?? '';
  }

  /** A path outside the app's own folder, to save to; with content, a file to pick or drop. */
  file(name: string, content?: string | Uint8Array): string {
    mkdirSync(join(this.#folder, 'files'), { recursive: true });
    const path = join(this.#folder, 'files', name);
    if (content !== undefined) writeFileSync(path, content);
    return path;
  }

  async start({ withoutShell = false }: StartOptions = {}): Promise<void> {
    const portFile = join(this.userData, 'browser', 'DevToolsActivePort');
    rmSync(portFile, { force: true });
    const core = spawnApp(this.#build, this.#env(withoutShell), ['ignore', 'pipe', 'pipe']);
    for (const stream of [core.stdout, core.stderr]) {
      stream?.on('data', (chunk) => {
        this.#output += chunk;
      });
    }
    const run: Run = { core, exited: once(core, 'exit').then(([status]) => status) };
    this.#run = run;

    run.address = await this.#waitFor('the browser', () => {
      const [, port, path] = /^(\d+)\n(\S+)$/.exec(readTextFile(portFile) ?? '') ?? [];
      return path && `ws://127.0.0.1:${port}${path}`;
    });
    await this.#takeOver(run);
  }

  /** Leaves the main page as `withoutShell` does: what a journey set, stored or scripted there is gone. */
  async clean(): Promise<void> {
    const run = started(this.#run ?? undefined);
    await this.page.goto(new URL('/icon.svg', PAGE_ORIGIN).href);
    await this.page.evaluate(() => {
      localStorage.clear();
      sessionStorage.clear();
    });
    // The size, the clock and the scripts of a page last as long as the connection that set them.
    await run.browser?.close();
    await this.#takeOver(run);
  }

  async #takeOver(run: Run): Promise<void> {
    run.page = undefined;
    run.browser = await connect(started(run.address));
    for (const context of run.browser.contexts()) {
      context.setDefaultTimeout(WAIT_LIMIT_MS);
      context.on('weberror', (failure) =>
        this.#notePageError(failure.page(), failure.error().stack ?? failure.error().message),
      );
      context.on('console', (message) => {
        if (message.text().includes('Content Security Policy')) this.#notePageError(message.page(), message.text());
      });
    }
    run.page = await this.window(PAGE_ORIGIN);
    for (const error of await run.page.pageErrors()) this.#notePageError(run.page, error.stack ?? error.message);
    await run.page.setViewportSize(this.#options.view ?? SMALLEST_VIEW);
  }

  /** Waits for the window whose address holds the text, such as a bank's host or "/import/", and until it has loaded. */
  window(address: string): Promise<Page> {
    return this.#waitFor(`a window at ${address}`, async () => {
      const page = this.windows().find((open) => open.url().includes(address));
      // The page is asked, because a window that loads while it is found may have told nobody of its load.
      return (await page?.evaluate(() => document.readyState).catch(() => null)) === 'complete' ? page : undefined;
    });
  }

  windows(): Page[] {
    return this.browser.contexts().flatMap((context) => context.pages());
  }

  /** Loads one of the app's pages anew in the main window. */
  async open(page: string, query: Record<string, string> = {}): Promise<void> {
    const url = new URL(pagePath(page), PAGE_ORIGIN);
    url.search = new URLSearchParams(query).toString();
    await this.page.goto(url.href);
  }

  /** Drops files from the disk on the middle of the element, as a person would. */
  async drop(target: Locator, ...files: string[]): Promise<void> {
    const box = await boxInView(target);
    const session = await target.page().context().newCDPSession(target.page());
    const drag = {
      x: box.x + box.width / 2,
      y: box.y + box.height / 2,
      data: { items: [], files, dragOperationsMask: 1 },
    };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', { type, ...drag });
  }

  /** The main page's bridge, under the type of the core that was built. */
  operations<Operations extends object>(): Operations {
    const call = (name: string | symbol, args: unknown[]) =>
      this.page.evaluate(({ bridge, member, values }) => Reflect.get(globalThis, bridge)[member](...values), {
        bridge: BRIDGE_NAME,
        member: String(name),
        values: args,
      });
    return new Proxy(Object.create(null), {
      get: (_, name) => (name === 'then' ? undefined : (...args: unknown[]) => call(name, args)),
    });
  }

  /** Quits the app as the system would at log-out. */
  async stop(): Promise<void> {
    if (!this.#run) return;
    const { core, exited, browser } = this.#run;
    core.kill('SIGTERM');
    const force = setTimeout(() => core.kill('SIGKILL'), WAIT_LIMIT_MS);
    await exited;
    clearTimeout(force);
    await browser?.close();
    this.#run = null;
  }

  /** Takes the computer's network away, or gives it back. Unlike a service that does not answer, the app knows of it. */
  setUnplugged(isUnplugged: boolean): void {
    this.sandbox.setOffline(isUnplugged);
    if (isUnplugged) writeFileSync(this.#unpluggedFile, '');
    else rmSync(this.#unpluggedFile, { force: true });
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.start();
  }

  /** Stops the app, removes its folders, and answers every page error and crash line of its life. */
  async dispose(): Promise<string[]> {
    await this.stop();
    const problems = this.problems();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
    return problems;
  }

  /** Every page error and crash line so far. */
  problems(): string[] {
    return [...new Set(this.#pageErrors), ...(this.logText().match(/\[crash\].*/g) ?? [])];
  }

  #env(withoutShell: boolean): Record<string, string> {
    const browserArgs = ['--remote-debugging-port=0'];
    return {
      ...sandboxEnv(this.sandbox, {
        userData: this.userData,
        storageKey: this.storageKey,
        browserArgs,
        as: this.#options.as,
      }),
      ...this.desktop.env,
      JOURNEY_UNPLUGGED_FILE: this.#unpluggedFile,
      JOURNEY_WITHOUT_SHELL: withoutShell ? '1' : '',
      THISTLECOMB_HEADLESS: process.env.HEADED ? '0' : '1',
      ...this.#options.env,
    };
  }

  #notePageError(page: Page | null, text: string): void {
    if (page?.url().startsWith(PAGE_ORIGIN)) this.#pageErrors.push(`page error: ${text}`);
  }

  async #waitFor<Found>(what: string, find: () => Found | undefined | Promise<Found | undefined>): Promise<Found> {
    const deadline = performance.now() + WAIT_LIMIT_MS;
    for (;;) {
      const found = await find();
      if (found !== undefined) return found;
      const hasFailed = this.core.exitCode !== null || (!this.#run?.page && this.logText().includes('[crash]'));
      if (hasFailed || performance.now() > deadline)
        throw new Error(`No sign of ${what}. The core said:\n${this.#output}`);
      await pause(POLL_MS);
    }
  }
}

/** By itself Playwright has the browser compress all that it says, which on one machine only takes both of them time. */
async function connect(address: string): Promise<Browser> {
  const socket = await NodeWebSocketTransport.create(address, {}, () => undefined);
  const transport: ConnectOverCDPTransport = {
    send: (message) => socket.send(JSON.stringify(message)),
    close: () => socket.close(),
  };
  socket.onmessage = (text) => transport.onmessage?.(JSON.parse(text));
  socket.onclose = () => transport.onclose?.();
  // Without its defaults Playwright leaves downloads, focus and colour scheme as the app has them.
  return chromium.connectOverCDP(transport, { noDefaults: true });
}

/** A screen that is still reading may draw the element anew between the two looks. */
async function boxInView(target: Locator) {
  for (;;) {
    await target.waitFor();
    await target.evaluate((element) => element.scrollIntoView({ block: 'nearest', behavior: 'instant' }));
    const box = await target.boundingBox();
    if (box) return box;
  }
}

function started<Part>(part: Part | undefined): Part {
  if (part === undefined) throw new Error('The app is not running.');
  return part;
}
