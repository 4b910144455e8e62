/**
 * Imports a Dext export in steps that the person watches: the preview and the scan only read, and the apply writes what
 * they chose.
 */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { StoredReading } from '#core/ai/reading/record';
import { perRun } from '#core/base/lifecycle';
import { assertRole } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { get } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { countBy, sumBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { isPresent, text } from '#shared/values';
import { heldReceipt } from './documents';
import { buildParsed, type ColumnIndex, cell, type DextExport, readExport } from './export';

/** A row with a receipt id. Its index counts only such rows, from 0. */
export interface WizardRow {
  index: number;
  receiptId: string;
  image: string;
  /** Null when it could not be read. */
  parsed: StoredReading | null;
}

export interface WizardSession {
  /** The company's primary managed client. */
  mcId: number;
  filePath: string;
  /** The file as it was previewed. */
  size: number;
  mtimeMs: number;
  rows: WizardRow[];
}

export interface DextPreview {
  token: string;
  fileName: string;
  rows: number;
  duplicates: number;
  missingImage: number;
  unreadable: number;
  /** The most frequent first. */
  currencies: { code: string; count: number }[];
  firstDate: string | null;
  lastDate: string | null;
  /** Without signs, and whatever the currencies: it only gives an idea of the size. */
  totalAbs: number;
}

const EXPIRED = 'That import session has expired — choose the CSV again.';
const CHANGED = 'The CSV changed on disk since it was scanned — scan it again.';

const sessions = perRun(() => new Map<string, WizardSession>());

/** The session, for a person who may still add documents: colleagues can share this Mac. */
export function sessionOf(token: string): WizardSession {
  const session = sessions().get(text(token));
  if (!session) throw new Error(EXPIRED);
  assertRole(session.mcId, 'docs.add');
  return session;
}

export async function assertUnchanged({ filePath, size, mtimeMs }: WizardSession): Promise<void> {
  const found = await stat(filePath).catch(() => null);
  if (found?.size !== size || found.mtimeMs !== mtimeMs) throw new Error(CHANGED);
}

/** No error for a token that names no session. */
export function dextCancel(token: string): void {
  sessions().delete(text(token));
}

function parsedOrNull(row: readonly string[], index: ColumnIndex): StoredReading | null {
  try {
    return buildParsed(row, index);
  } catch {
    return null;
  }
}

function rowsOf({ columns, rows }: DextExport): WizardRow[] {
  if (rows.length === 0) throw new Error('That CSV has no data rows.');
  if (!columns) throw new Error('That file is not a Dext export — it has no “Receipt ID” and “Image” columns.');
  return rows
    .filter((row) => cell(row, columns.receiptId))
    .map((row, index) => ({
      index,
      receiptId: cell(row, columns.receiptId),
      image: cell(row, columns.image),
      parsed: parsedOrNull(row, columns),
    }));
}

/** A company has one session: a new preview ends the one before. */
function keepSession(session: WizardSession): string {
  for (const [token, { mcId }] of sessions()) if (mcId === session.mcId) sessions().delete(token);
  const token = [session.mcId, session.mtimeMs, session.size, now()].join(':');
  sessions().set(token, session);
  return token;
}

export async function dextPreview(managedClientId: number, filePath: string): Promise<DextPreview> {
  if (!get(managedClientId)) throw new Error('Choose the company first.');
  const mcId = primaryOf(managedClientId);
  const rows = rowsOf(await readExport(filePath));
  const { size, mtimeMs } = await stat(filePath);
  const readings = rows.map(({ parsed }) => parsed).filter(isPresent);
  const currencies = [...countBy(readings.map(({ currency }) => currency?.toUpperCase() ?? '—'))];
  const dates = readings
    .map(({ issueDate }) => issueDate)
    .filter(isPresent)
    .sort();
  return {
    token: keepSession({ mcId, filePath, size, mtimeMs, rows }),
    fileName: basename(filePath) || 'export.csv',
    rows: rows.length,
    duplicates: rows.filter(({ receiptId }) => heldReceipt(mcId, receiptId) !== null).length,
    missingImage: rows.filter(({ image }) => !image).length,
    unreadable: rows.length - readings.length,
    currencies: currencies.sort(([, one], [, other]) => other - one).map(([code, count]) => ({ code, count })),
    firstDate: dates[0] ?? null,
    lastDate: dates.at(-1) ?? null,
    totalAbs: round2(sumBy(readings, ({ total }) => Math.abs(total ?? 0))),
  };
}
