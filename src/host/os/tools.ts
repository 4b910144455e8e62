/** Runs the system's own programs. Arguments are passed as arguments, never through a shell. */
import { execFile, spawn } from 'node:child_process';
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { nextTurn } from '#shared/async';

/** Whose tools the desktop has: Apple's, or those of the free desktops (zenity, notify-send, xdg-open). */
export type Desktop = 'macos' | 'freedesktop';

export interface ToolResult {
  status: number;
  /** Standard output without its last line break. */
  output: string;
}

export function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export function findTool(name: string): string | null {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, name)).find(isExecutable) ?? null;
}

const running = new Set<AbortController>();

/** Waits for the tool to end. Rejects only when it could not be run. */
export async function runTool(name: string, args: string[]): Promise<ToolResult> {
  const controller = new AbortController();
  running.add(controller);
  // Starting a program holds up a large process, so that it gets a turn of its own.
  await nextTurn();
  return new Promise((resolve, reject) => {
    execFile(name, args, { signal: controller.signal }, (error, stdout) => {
      running.delete(controller);
      const status = error ? error.code : 0;
      if (typeof status === 'number') resolve({ status, output: stdout.replace(/\n$/, '') });
      else if (!controller.signal.aborted) reject(new Error(`${name} could not be run.`, { cause: error }));
    });
  });
}

/** Takes down the dialogs that still wait for an answer, as the app ends. Their callers never hear back. */
export function endRunningTools(): void {
  for (const controller of running) controller.abort();
}

/** Starts a program that may outlive the app, and resolves once it runs. */
export function startTool(name: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(name, args, { detached: true, stdio: 'ignore' });
    child.once('error', (cause) => reject(new Error(`${name} could not be run.`, { cause })));
    child.once('spawn', resolve);
    child.unref();
  });
}
