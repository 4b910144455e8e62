/**
 * The demo, ready to copy: a person's signed-in computer with the sandbox's state that goes with it.
 * It is prepared once for all the runs of a checkout, and anew when any code behind it changes or it has aged.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { readTextFile } from '#core/base/files';
import { addonEnv } from '#sandbox/addon/env';
import type { DemoPersonName } from '#sandbox/demo/people';
import { now } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { errorCode } from '#shared/errors';
import { LOCAL, ROOT, scriptIn } from '../../scripts/lib/bundle';
import { identityOf } from '../../scripts/lib/run-app';
import { leadMs } from '../as-of';
import type { Preparation } from './prepare-process';

export interface PreparedDemo {
  /** The folder that plays the computer. Never run the app on it: see `copyComputer`. */
  computer: string;
  /** For `sandbox.restore`. */
  stateFile: string;
}

const CACHE = join(LOCAL, 'prepared');
/** A bank's session and its lease last half an hour, which began up to eight minutes earlier: see `HEAD_START_MS`. */
const FRESH_MINUTES = 18;
const KEPT_MS = 30 * MINUTE_MS;
/** The skipped waits add up, and must not carry a visit into the future. The manager's ends before the others begin. */
const HEAD_START_MS = { manager: 8 * MINUTE_MS, others: 2 * MINUTE_MS };
const PREPARE_LIMIT_MS = 5 * MINUTE_MS;
const POLL_MS = 100;

/** The script holds all of the core, the stand-ins and the demo's data, and nothing of the pages. */
function keyOf(script: string): string {
  const hash = createHash('sha256').update(`${Intl.DateTimeFormat().resolvedOptions().timeZone} ${leadMs()}`);
  for (const file of [script, join(ROOT, 'package-lock.json')]) hash.update(readFileSync(file));
  return hash.digest('hex').slice(0, 16);
}

/** By script. It is large, and stays as it is for as long as its build. */
const keys = new Map<string, string>();

function cacheFolder(script: string): string {
  const key = getOrCreate(keys, script, () => keyOf(script));
  const minute = Math.floor(Date.now() / MINUTE_MS);
  mkdirSync(CACHE, { recursive: true });
  const names = readdirSync(CACHE).sort();
  for (const path of names.map((name) => join(CACHE, name))) {
    const changedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (Date.now() - changedAt > KEPT_MS) rmSync(path, { recursive: true, force: true, maxRetries: 3 });
  }
  const fresh = names.find((name) => name.endsWith(key) && minute - Number.parseInt(name, 10) < FRESH_MINUTES);
  const folder = join(CACHE, fresh ?? `${minute}-${key}`);
  mkdirSync(folder, { recursive: true });
  return folder;
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** A lock whose process has ended is removed, to be taken at the next try. */
function takeLock(lock: string): boolean {
  try {
    writeFileSync(lock, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    const holder = Number(readTextFile(lock));
    if (holder && !isRunning(holder)) rmSync(lock, { force: true });
    return false;
  }
}

async function prepare(script: string, preparation: Preparation): Promise<void> {
  rmSync(preparation.folder, { recursive: true, force: true });
  mkdirSync(preparation.folder);
  const child = spawn(process.execPath, [script, JSON.stringify(preparation)], {
    env: { ...process.env, ...addonEnv(preparation.folder), ...identityOf(preparation.as) },
    stdio: ['ignore', 'ignore', 'pipe'],
    timeout: PREPARE_LIMIT_MS,
  });
  const [said, [status]] = await Promise.all([text(child.stderr), once(child, 'exit')]);
  if (status !== 0) throw new Error(`The demo could not be prepared in ${preparation.folder}.\n${said}`);
  process.stderr.write(said);
}

/** The state file is written last and whole, so it also says that the computer is ready. */
async function demoIn(cache: string, script: string, as: DemoPersonName): Promise<PreparedDemo> {
  const [folder, stateFile, lock] = [join(cache, as), join(cache, `${as}.sandbox`), join(cache, `${as}.lock`)];
  const earlier = as === 'manager' ? undefined : await demoIn(cache, script, 'manager');
  while (!existsSync(stateFile)) {
    if (!takeLock(lock)) {
      await pause(POLL_MS);
      continue;
    }
    try {
      const startsAt = now() - HEAD_START_MS[earlier ? 'others' : 'manager'];
      const preparation = { as, folder, stateFile, earlierState: earlier?.stateFile, startsAt };
      if (!existsSync(stateFile)) await prepare(script, preparation);
    } finally {
      rmSync(lock, { force: true });
    }
  }
  return { computer: folder, stateFile };
}

export async function preparedDemo(build: string, as: DemoPersonName = 'manager'): Promise<PreparedDemo> {
  // It lies with the build, so that every test of one run has the same demo.
  const script = await scriptIn(build, 'testing/demo/prepare-process.ts');
  return demoIn(cacheFolder(script), script, as);
}
