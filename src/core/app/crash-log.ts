/**
 * Turns what nobody caught into one log line, and the core keeps running. The line names the error and where it
 * came from but leaves out its message, which may hold a customer's data.
 */

import { randomHex } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { addNotice } from '#core/store/notices';
import { now } from '#shared/clock';
import { MINUTE_MS, utcDay } from '#shared/days';
import { errorCode } from '#shared/errors';
import { isPresent, record, textOrNull } from '#shared/values';

const MAX_LINES_PER_MINUTE = 20;
const MAX_NOTES_PER_LAUNCH = 3;
const MAX_FRAMES = 3;
const MAX_WORD_LENGTH = 40;

const KIND_WORDS = { uncaught: 'uncaught exception', rejection: 'unhandled rejection' };

type CrashKind = keyof typeof KIND_WORDS;

export interface Crash {
  id: string;
  kind: CrashKind;
  name: string;
  code: string | null;
  /** "file:line", the innermost first. */
  at: string[];
}

const counts = perRun(() => ({ windowStart: 0, lines: 0, notices: 0 }));

let installed = false;

export function installCrashLog(): void {
  if (installed) return;
  installed = true;
  process.on('uncaughtException', (thrown) => onCrash('uncaught', thrown));
  process.on('unhandledRejection', (thrown) => onCrash('rejection', thrown));
}

/** Null when no line was written. Never throws. */
export function onCrash(kind: CrashKind, thrown: unknown): Crash | null {
  try {
    if (!admitLine()) return null;
    const crash = describe(kind, thrown);
    log.error(crashLine(crash));
    raiseNotice(crash);
    return crash;
  } catch {
    return null;
  }
}

export function crashLine({ id, kind, name, code, at }: Crash): string {
  return `[crash] ${id} ${KIND_WORDS[kind]} ${name}${code ? ` code=${code}` : ''} at ${at.join(' < ') || 'unknown'}`;
}

function admitLine(): boolean {
  const count = counts();
  if (now() - count.windowStart > MINUTE_MS) {
    count.windowStart = now();
    count.lines = 0;
  }
  count.lines += 1;
  return count.lines <= MAX_LINES_PER_MINUTE;
}

function raiseNotice({ id, kind, name, code, at }: Crash): void {
  if (code === 'EPIPE' || counts().notices >= MAX_NOTES_PER_LAUNCH) return;
  try {
    addNotice('app.error.caught', { id, kind }, { onceKey: `crash:${kind}:${name}:${at[0] ?? '-'}:${utcDay()}` });
    counts().notices += 1;
  } catch {
    // The database may be what crashed. The line is written, which has to do.
  }
}

function describe(kind: CrashKind, thrown: unknown): Crash {
  const stackLines = textOrNull(record(thrown).stack)?.split('\n') ?? [];
  return {
    id: `crash-${randomHex(4)}`,
    kind,
    name:
      nameOf(thrown)
        .slice(0, MAX_WORD_LENGTH)
        .replace(/[^\w.$-]/g, '') || 'Error',
    code:
      errorCode(thrown)
        ?.replace(/[^\w.-]/g, '')
        .slice(0, MAX_WORD_LENGTH) || null,
    at: stackLines.map(frameOf).filter(isPresent).slice(0, MAX_FRAMES),
  };
}

function nameOf(thrown: unknown): string {
  if (typeof thrown !== 'object' || thrown === null) return typeof thrown;
  return textOrNull(record(thrown).name) || textOrNull(thrown.constructor?.name) || 'Error';
}

/** "file:line" for a line of a stack that points into our own code or a library. */
function frameOf(stackLine: string): string | null {
  const line = stackLine.trim();
  const [, path, lineNumber] =
    /^at .*?\((.*):(\d+):\d+\)$/.exec(line) ?? /^at (?:async )?(.*):(\d+):\d+$/.exec(line) ?? [];
  if (!path || path.startsWith('node:')) return null;
  const file = path.split(/[/\\]/).at(-1);
  return file ? `${file}:${lineNumber}` : null;
}
