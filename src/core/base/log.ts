/** The core's log: `logs/main.log` in the user-data directory. Writing to it never throws. */
import { appendFileSync, existsSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { nowIso } from '#shared/clock';
import { ensureDir, userDataPath } from './files';
import { host } from './host';

export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

export type Logger = Record<LogLevel, (...values: unknown[]) => void>;

interface LogOptions {
  userDataDir?: () => string;
  /** A packaged app writes no copy to the console. */
  packaged?: boolean;
}

const MAX_FILE_BYTES = 5 * 1024 * 1024;

const BEARER_TOKEN = /Bearer\s+[A-Za-z0-9._~+/=-]{8,}/g;
const IBAN = /\b[A-Z]{2}\d{2}[A-Z0-9]{11,30}\b/g;
const SECRET_WORDS = 'passphrase|token|secret|api[_-]?key';
const LABELLED_SECRET = new RegExp(String.raw`(${SECRET_WORDS})\s*[:=]\s*\S+`, 'gi');
// Objects are logged as JSON, and a JSON text inside one has its quotes escaped. A text cut short lacks the last quote.
const JSON_SECRET = new RegExp(String.raw`(${SECRET_WORDS})(\\*")\s*:\s*\2(?:\\.|[^\\])*?(?:\2|$)`, 'gi');

let options: LogOptions = {};
let file: { path: string; size: number } | null = null;

export const log: Logger = createLogger(writeLine);

/** A logger that turns its values into one scrubbed text for `write`. */
export function createLogger(write: (level: LogLevel, text: string) => void): Logger {
  function at(level: LogLevel): Logger[LogLevel] {
    return (...values) => {
      try {
        write(level, scrub(values.map(valueText).join(' ')));
      } catch {
        // There is nowhere left to report it. The line is lost and the next one tries again.
      }
    };
  }
  return { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error') };
}

/** Lets the log run without a host, or overrules what the host says. */
export function configureLog(next: LogOptions): void {
  options = next;
  file = null;
}

/** The folder of the logs, made when missing; null when it is not known or cannot be made. */
export function logsDir(): string | null {
  try {
    return ensureDir(logsPath());
  } catch {
    return null;
  }
}

/** Begins it anew: it names suppliers and files of the companies that were here. */
export function forgetLog(): void {
  const path = join(logsPath(), 'main.log');
  for (const old of [path, `${path}.1`, `${path}.2`]) rmSync(old, { force: true });
  file = null;
}

/** Hides bearer tokens, IBANs and the values of secrets. */
export function scrub(text: string): string {
  return text
    .replace(BEARER_TOKEN, 'Bearer ***')
    .replace(IBAN, (iban) => `${iban.slice(0, 4)}…${iban.slice(-3)}`)
    .replace(JSON_SECRET, '$1$2:$2***$2')
    .replace(LABELLED_SECRET, '$1=***');
}

function logsToConsole(): boolean {
  return !(options.packaged ?? host().app.isPackaged);
}

function logsPath(): string {
  return options.userDataDir ? join(options.userDataDir(), 'logs') : userDataPath('logs');
}

function valueText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return value.stack || value.message;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

function writeLine(level: LogLevel, text: string): void {
  if (logsToConsole()) console[level](text);
  const path = join(logsPath(), 'main.log');
  if (file?.path !== path) {
    if (!logsDir()) return;
    file = { path, size: statSync(path, { throwIfNoEntry: false })?.size ?? 0 };
  }
  const line = `${nowIso()} ${level.padEnd(5)} ${text}\n`;
  const size = Buffer.byteLength(line);
  if (file.size + size > MAX_FILE_BYTES) {
    file.size = 0;
    rotate(path);
  }
  appendFileSync(path, line);
  file.size += size;
}

function rotate(path: string): void {
  rmSync(`${path}.2`, { force: true });
  if (existsSync(`${path}.1`)) renameSync(`${path}.1`, `${path}.2`);
  if (existsSync(path)) renameSync(path, `${path}.1`);
}
