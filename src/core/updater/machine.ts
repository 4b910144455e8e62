/** What installing an update needs of the operating system, as one table that can be replaced. */
import { execFileSync, spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { perRun } from '#core/base/lifecycle';
import { MINUTE_MS } from '#shared/days';
import { updaterLog } from './report';

export interface Machine {
  /** The path of the running program. */
  executable: string;
  home: string;
  /** Runs a tool to its end and answers its output. A failure carries the tool's error output as `stderr`. */
  run(tool: string, args: string[]): string;
  /** Starts a program that outlives the app. Throws when it cannot be started. */
  start(program: string, args: string[]): void;
}

const TOOL_TIMEOUT_MS = 5 * MINUTE_MS;

export const machine = perRun((): Machine => ({ executable: process.execPath, home: homedir(), run, start }));

export function setMachine(changes: Partial<Machine>): void {
  Object.assign(machine(), changes);
}

function run(tool: string, args: string[]): string {
  return execFileSync(tool, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'], timeout: TOOL_TIMEOUT_MS });
}

function start(program: string, args: string[]): void {
  const child = spawn(program, args, { detached: true, stdio: 'ignore', cwd: '/' });
  child.on('error', (error) => updaterLog().error(error));
  if (child.pid === undefined) throw new Error(`${program} could not be started.`);
  child.unref();
}
