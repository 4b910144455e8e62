/** Finds the passkey add-on, loads it at most once in a run, and remembers why it did not load. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { errorText } from '#shared/errors';
import { isRecord } from '#shared/values';
import { host } from './host';
import { perRun } from './lifecycle';
import type { PasskeyAddon } from './passkey-addon';

const REQUIRED_OPERATIONS = ['available', 'assert', 'register'];

type Load = { addon: PasskeyAddon; problem: null } | { addon: null; problem: string };

const loaded = perRun(load);

export function nativePasskeys(): PasskeyAddon | null {
  return loaded().addon;
}

/** Null when the add-on loaded. */
export function nativeLoadProblem(): string | null {
  return loaded().problem;
}

/** Where the add-on is; when it is nowhere, where it was looked for first. */
export function addonPath(): string {
  const ownFolder = import.meta.dirname;
  const entryScript = process.argv[1];
  const first = entryBeside(entryScript ? dirname(entryScript) : ownFolder);
  return [first, entryBeside(ownFolder), entryBeside(dirname(ownFolder))].find(existsSync) ?? first;
}

/** Native code cannot be loaded from inside a packed archive, so packaging leaves it in the archive's unpacked twin. */
function entryBeside(codeFolder: string): string {
  return join(codeFolder, '..', 'native', 'native.cjs').replace(/\.asar(?=[/\\])/, '.asar.unpacked');
}

function load(): Load {
  const { isPackaged, platform } = host().app;
  // Keys held in software approve without a finger, so an installed app never takes such an add-on.
  const softwareAddon = isPackaged ? undefined : process.env.TOLVIK_SOFTWARE_ADDON;
  if (softwareAddon) return loadFrom(softwareAddon);
  return platform === 'darwin' ? loadFrom(addonPath()) : refused('not macOS');
}

function loadFrom(path: string): Load {
  if (!existsSync(path)) return refused('not in this build');
  try {
    const addon: unknown = createRequire(import.meta.url)(path);
    if (!isPasskeyAddon(addon)) return refused('the addon is not the passkey addon');
    const problem = addon.loadProblem?.();
    return problem ? refused(problem) : { addon, problem: null };
  } catch (error) {
    return refused(`did not load: ${errorText(error, 160)}`);
  }
}

function isPasskeyAddon(value: unknown): value is PasskeyAddon {
  return isRecord(value) && REQUIRED_OPERATIONS.every((name) => typeof value[name] === 'function');
}

function refused(problem: string): Load {
  return { addon: null, problem };
}
