import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { Browser } from 'puppeteer-core';
import { findBrowser, NO_BROWSER } from './find-browser';
import { BrowserPipe } from './pipe';

/** No first-run pages, prompts, updates or calls home, and a covered window keeps drawing. */
const QUIET_ARGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--deny-permission-prompts',
  '--disable-background-networking',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-dev-shm-usage',
  '--disable-extensions',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,OverscrollHistoryNavigation',
  '--hide-crash-restore-bubble',
  // Keeps the bar that warns of unusual flags out of the window.
  '--test-type',
  // The profile holds no secrets, so the browser need not ask for the keychain.
  '--password-store=basic',
  '--use-mock-keychain',
];

/** A date field follows the page's `lang` instead of the browser's, so it puts the day first as the rest of the app does. */
const DAY_FIRST_ARG = '--enable-blink-features=LangAttributeAwareFormControlUI';

export interface BrowserCommand {
  executable: string;
  args: string[];
}

export function browserCommand(args: string[]): BrowserCommand {
  const executable = findBrowser();
  if (!executable) throw new Error(NO_BROWSER);
  // Chromium refuses to run its process sandbox as root.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  return { executable, args: [...QUIET_ARGS, DAY_FIRST_ARG, ...asRoot, ...args] };
}

export interface LaunchedBrowser {
  browser: Browser;
  /** Completes once the browser has written its profile and gone. */
  close(): Promise<void>;
}

/**
 * The browser is driven over a pipe: no port is open, and it ends when this process does, however that ends. It starts
 * before the library that drives it is loaded, since each takes a good part of the launch. A command that is not answered
 * within three minutes fails, unless `protocolTimeout` says otherwise; 0 waits for ever.
 */
export async function launchBrowser(
  { executable, args }: BrowserCommand,
  protocolTimeout?: number,
): Promise<LaunchedBrowser> {
  const browserProcess = spawn(executable, [...args, '--remote-debugging-pipe'], {
    // A Ctrl+C in the terminal is this process's to act on.
    detached: process.platform !== 'win32',
    windowsHide: true,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const [, , , toBrowser, fromBrowser] = browserProcess.stdio;
  const transport = new BrowserPipe(toBrowser as Writable, fromBrowser as Readable);
  const ended = once(browserProcess, 'exit');
  // Whoever waits for it hears of a failure too.
  ended.catch(() => {});
  const { connect } = await import('puppeteer-core');
  const endedEarly = ended.then(() => {
    throw new Error('The browser ended as soon as it had started.');
  });
  const browser = await Promise.race([connect({ transport, defaultViewport: null, protocolTimeout }), endedEarly]);
  return {
    browser,
    async close() {
      await browser.close();
      await ended;
    },
  };
}

const GONE =
  /closed|detached|not attached|No (target|session)|not found|Cannot find context|destroyed|Failed to find|Invalid InterceptionId/i;

/** For a command whose window, document or request may end while the command is on its way. */
export async function unlessGone<Value>(command: Promise<Value>): Promise<Value | null> {
  try {
    return await command;
  } catch (error) {
    if (error instanceof Error && GONE.test(error.message)) return null;
    throw error;
  }
}
