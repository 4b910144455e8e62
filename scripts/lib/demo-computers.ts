/** The computers of the demo, one for each person, each with its own folder and window. */
import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { STORAGE_KEY_BYTES } from '#host/secure-storage';
import type { DemoPersonName } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import { copyComputer, storageKeyOf } from '#testing/demo/copy';
import { LOCAL, ROOT } from './bundle';
import { sandboxEnv, spawnApp } from './run-app';

/** A demo as of another day is kept apart, so that no computer's time runs backwards. */
export const DEMO = join(LOCAL, process.env.AS_OF ? `demo-${process.env.AS_OF}` : 'demo');
const SAVED = join(DEMO, 'saved');
const COMPUTERS = join(DEMO, 'computers');
const LAST_WORDS_LENGTH = 2_000;
const SHARING_LIMIT_MS = 120_000;

function userDataOf(person: DemoPersonName): string {
  return join(COMPUTERS, person, 'user-data');
}

/** The demo holds nothing real, so a computer's key lies beside it and the keychain is left alone. */
function keyFileOf(person: DemoPersonName): string {
  return join(COMPUTERS, person, 'storage-key');
}

function writeKey(person: DemoPersonName, key: string): void {
  mkdirSync(join(COMPUTERS, person), { recursive: true });
  writeFileSync(keyFileOf(person), key, { mode: 0o600 });
}

export function hasComputer(person: DemoPersonName): boolean {
  return existsSync(keyFileOf(person));
}

export function logFileOf(person: DemoPersonName): string {
  return relative(ROOT, join(userDataOf(person), 'logs', 'main.log'));
}

/** Leaves the manager's computer as the only one. Its key is written last: a set-up that was cut short starts over. */
export function startOverWith(preparedComputer: string): void {
  rmSync(COMPUTERS, { recursive: true, force: true });
  copyComputer(preparedComputer, userDataOf('manager'));
  writeKey('manager', storageKeyOf(preparedComputer));
}

export class DemoComputers {
  readonly #build: string;
  readonly #sandbox: Sandbox;
  readonly #running = new Map<DemoPersonName, ChildProcess>();
  readonly #lastClosed = Promise.withResolvers<number>();
  #isOver = false;

  constructor(build: string, sandbox: Sandbox) {
    this.#build = build;
    this.#sandbox = sandbox;
  }

  /** The exit status of the last app to end. */
  get allClosed(): Promise<number> {
    return this.#lastClosed.promise;
  }

  isOpen(person: DemoPersonName): boolean {
    return this.#running.has(person);
  }

  /** The app's log would bury the codes in the terminal, so what it prints is shown only when it fails. */
  open(person: DemoPersonName): void {
    if (this.#isOver) return;
    if (!hasComputer(person)) writeKey(person, randomBytes(STORAGE_KEY_BYTES).toString('base64'));
    const storageKey = readFileSync(keyFileOf(person), 'utf8');
    const env = sandboxEnv(this.#sandbox, { userData: userDataOf(person), storageKey, as: person });
    mkdirSync(SAVED, { recursive: true });
    const own = { THISTLECOMB_LINKS: 'window', XDG_DOCUMENTS_DIR: SAVED, XDG_DOWNLOAD_DIR: SAVED };
    const app = spawnApp(this.#build, { ...env, ...own }, ['ignore', 'ignore', 'pipe', 'ipc']);
    this.#running.set(person, app);
    let lastWords = '';
    app.stderr?.on('data', (chunk) => {
      lastWords = `${lastWords}${chunk}`.slice(-LAST_WORDS_LENGTH);
    });
    app.on('exit', (status) => {
      if (status) console.error(`${lastWords}The ${person}'s app failed. Its log is ${logFileOf(person)}.`);
      this.#running.delete(person);
      this.#isOver = this.#running.size === 0;
      if (this.#isOver) this.#lastClosed.resolve(status ?? 1);
    });
  }

  /** Has every open computer send its newest work. One that closes meanwhile, or hangs, holds nobody up. */
  async shareAll(): Promise<void> {
    const signal = AbortSignal.timeout(SHARING_LIMIT_MS);
    const open = [...this.#running.values()].filter((app) => app.connected);
    for (const app of open) app.send('share');
    await Promise.allSettled(
      open.map((app) => Promise.race([once(app, 'message', { signal }), once(app, 'exit', { signal })])),
    );
  }

  quitAll(): void {
    for (const app of this.#running.values()) app.kill('SIGTERM');
  }
}
