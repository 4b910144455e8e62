/** A result as it travels to the company's other devices. */
import { AI_OUT_MAX_BYTES } from '#core/sharing/outbox/hooks';
import { isPresent, isRecord, type JsonRecord } from '#shared/values';
import type { OnceTask } from './jobs';

/** The state of a sync-log entry of type `ai.read`. */
export type AiReadBody = {
  v: 1;
  task: OnceTask;
  subject: string;
  fp: string | null;
  /** The job's version. */
  tv: string;
  gen: number;
  model: string | null;
  at: string;
  usd: number;
  state: 'ok' | 'none';
  /** Absent when the result is too large. */
  out?: unknown;
  /** Stands in for an absent `out`. */
  ref?: unknown;
};

const RAW_KEYS = ['rawText', 'raw_text'];

function fits(value: unknown): boolean {
  return Buffer.byteLength(JSON.stringify(value)) <= AI_OUT_MAX_BYTES;
}

function isEmpty(value: unknown): boolean {
  return value === null || value === '' || (Array.isArray(value) && value.length === 0);
}

function withoutEmpties(members: JsonRecord): JsonRecord {
  const prune = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(prune);
    return isRecord(value) ? withoutEmpties(value) : value;
  };
  const kept = Object.entries(members).filter(([, value]) => !isEmpty(value));
  return Object.fromEntries(kept.map(([name, value]) => [name, prune(value)]));
}

function leanLines(reading: JsonRecord): JsonRecord {
  if (!Array.isArray(reading.lineItems)) return reading;
  const lineItems = reading.lineItems.map((line: unknown) => {
    if (!isRecord(line) || line.exempt !== false) return line;
    const { exempt: _exempt, ...rest } = line;
    return rest;
  });
  return { ...reading, lineItems };
}

/** As much of a result as an entry can carry; null when it is too large even without what can be spared. */
export function fitForEntry(task: OnceTask, out: unknown): { out: unknown } | null {
  if (!isPresent(out)) return null;
  if (fits(out)) return { out };
  if (!isRecord(out)) return null;
  const plain = Object.fromEntries(Object.entries(out).filter(([name]) => !RAW_KEYS.includes(name)));
  const shrunk = task === 'read.doc' ? leanLines(withoutEmpties(plain)) : plain;
  return fits(shrunk) ? { out: shrunk } : null;
}
