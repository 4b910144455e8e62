/** How the updater speaks: in a log of its own, which the install script shares, and in boxes for the person. */
import { appendFileSync } from 'node:fs';
import { background } from '#core/base/background';
import { userDataPath } from '#core/base/files';
import { host } from '#core/base/host';
import { createLogger, type Logger } from '#core/base/log';
import { nowIso } from '#shared/clock';
import { appDisplayName } from '#shared/edition';

export function updaterLogPath(): string {
  return userDataPath('updater.log');
}

export function updaterLog(): Logger {
  return createLogger((level, text) => {
    const line = `${nowIso()} [${level}] ${text}`;
    console[level](`[updater] ${line}`);
    appendFileSync(updaterLogPath(), `${line}\n`);
  });
}

/** Answers the index of the button pressed. */
export function ask(message: string, detail: string | undefined, buttons: string[]): Promise<number> {
  const { dialogs, windows } = host();
  return dialogs.message({ title: appDisplayName(), message, detail, buttons, parent: windows.all()[0] });
}

export function note(message: string, detail?: string): void {
  background('[updater] note', () => ask(message, detail, ['OK']));
}
