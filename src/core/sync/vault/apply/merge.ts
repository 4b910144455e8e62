/** What one merge works with, and what it reports. */

import type { VaultContext } from '#core/network/vault/state';
import type { JsonRecord } from '#shared/values';
import { Maps } from '../maps';
import { parsePartName } from '../parts';
import type { ForeignRow } from '../shadow';
import type { TableSpec } from '../tables/specs';
import type { ClosedPay } from './closed-pay';

interface Tally {
  inserted: number;
  updated: number;
  deleted: number;
}

export interface WantedFile {
  sha256: string;
  area: string;
  dest: string;
}

export interface TouchedRecord {
  table: string;
  id: string;
  mc: number;
  record: string | null;
}

export interface ApplyReport extends Tally {
  /** Rows of which the local version, or the local deletion, stayed. */
  kept: number;
  /** Rows that both sides had changed. Each is also counted as updated or kept. */
  conflicts: number;
  /** Rows set aside. */
  foreign: number;
  unchanged: number;
  byTable: Record<string, Tally>;
  filesWanted: WantedFile[];
  /** Documents whose row or links changed. */
  touchedDocs: number[];
  touchedRecords: TouchedRecord[];
  touchedAnnotations: { table: 'records' | 'transaction_notes'; key: string }[];
}

export interface Merge {
  ctx: VaultContext;
  maps: Maps;
  report: ApplyReport;
  /** For each table, the keys of the rows that arrive together. */
  arriving: Map<string, Set<string>>;
  closedPay: ClosedPay;
  /** The employees who were written, whose accounts may have changed. */
  paidPeople: { before: JsonRecord; after: JsonRecord }[];
  /** The ids of the employees whom others deleted, and who stay because they had changed here. */
  stayingPeople: Set<unknown>;
  /** The ids of the contracts that others changed. */
  theirContracts: Set<unknown>;
  /** The months of pay that both sides have changed. */
  toCompute: Set<string>;
  /** The payslips from here that the others' closed pay lacks, by their keys. */
  leftOut: Map<string, JsonRecord>;
}

/** Where a row comes from and where it lands. */
export interface Origin {
  spec: TableSpec;
  part: string;
  bank: string | null;
  mcId: number;
}

export function startMerge(ctx: VaultContext): Merge {
  const report: ApplyReport = {
    inserted: 0,
    updated: 0,
    deleted: 0,
    kept: 0,
    conflicts: 0,
    foreign: 0,
    unchanged: 0,
    byTable: {},
    filesWanted: [],
    touchedDocs: [],
    touchedRecords: [],
    touchedAnnotations: [],
  };
  const closedPay = { here: new Set<string>(), there: new Set<string>() };
  return {
    ctx,
    maps: new Maps(ctx),
    report,
    arriving: new Map(),
    closedPay,
    paidPeople: [],
    stayingPeople: new Set(),
    theirContracts: new Set(),
    toCompute: new Set(),
    leftOut: new Map(),
  };
}

/** Null when the bank is not one of the company's on this device. */
export function originOf({ ctx, maps }: Merge, spec: TableSpec, part: string, bank: string | null): Origin | null {
  const mcId = bank === null ? ctx.primaryId : maps.clientOf(bank);
  return mcId === null ? null : { spec, part, bank, mcId };
}

export function originOfForeign(merge: Merge, spec: TableSpec, { part }: ForeignRow): Origin | null {
  return originOf(merge, spec, part, parsePartName(part)?.bank ?? null);
}

export function countWrite(report: ApplyReport, table: string, write: keyof Tally): void {
  report.byTable[table] ??= { inserted: 0, updated: 0, deleted: 0 };
  report.byTable[table][write] += 1;
  report[write] += 1;
}

export function wroteRows({ inserted, updated, deleted }: ApplyReport): boolean {
  return inserted + updated + deleted > 0;
}
