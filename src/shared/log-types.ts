/** The registry of sync-log types: who may write each, and how two entries of one object are reconciled. */

import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { type NeededAbility, ROLES, type Role, roleDefaults } from './abilities';

/** `self` (about the writer themselves) and `server` (written by the service) are markers, not abilities. */
export type Writer = NeededAbility | 'self' | 'server';

export type ConflictRule = 'append' | 'lww' | 'immutable' | 'state-machine' | 'bank-wins';

export interface SyncType {
  /** Any one of these may write the type. */
  write: readonly Writer[];
  conflict: ConflictRule;
  /** `derived`: a result that several devices may compute, so another device's version is as good as ours. */
  truth?: 'derived';
  /** Deletes may be shared. Without it a delete is never queued. */
  tombstone?: true;
  body?: 'none';
  /** For a state machine: its states in order, and those that nothing follows. */
  states?: readonly string[];
  terminal?: readonly string[];
}

function latestWins(...write: Writer[]): SyncType {
  return { write, conflict: 'lww', tombstone: true };
}

function appended(...write: Writer[]): SyncType {
  return { write, conflict: 'append' };
}

function immutable(...write: Writer[]): SyncType {
  return { write, conflict: 'immutable' };
}

const BANK_FACT: SyncType = { write: ['bank.hold'], conflict: 'bank-wins', tombstone: true };
const DERIVED: SyncType = { write: ['docs.add', 'bank.hold', 'server'], conflict: 'immutable', truth: 'derived' };

/** A look-up can be repeated later with another answer, so the newest stands. */
const LOOKUP: SyncType = { ...DERIVED, conflict: 'lww' };

export const SYNC_TYPES: Readonly<Record<string, SyncType>> = {
  entity: { write: ['people.admin', 'server'], conflict: 'lww' },
  person: { write: ['self', 'server'], conflict: 'lww' },
  device: latestWins('self', 'server'),
  bank: { ...BANK_FACT, write: ['bank.hold', 'server'] },
  account: BANK_FACT,
  card: BANK_FACT,
  txn: BANK_FACT,
  doc: immutable('docs.add', 'receipts.add', 'server'),
  stmt: immutable('txn.read', 'server'),
  pay: {
    write: ['payments.draft', 'payments.execute', 'payments.approve', 'server'],
    conflict: 'state-machine',
    states: ['draft', 'approved', 'sent', 'posted', 'failed', 'cancelled'],
    terminal: ['failed', 'cancelled'],
  },
  vessel: latestWins('people.admin', 'server'),
  'vessel.position': { write: ['member', 'server'], conflict: 'append', truth: 'derived' },
  'lookup.vies': LOOKUP,
  'lookup.place': LOOKUP,
  'ai.read': DERIVED,

  'rec.note': latestWins('docs.add', 'txn.read'),
  'rec.category': latestWins('docs.add'),
  'rec.approval': latestWins('payments.approve', 'server'),
  'rec.link': latestWins('docs.add', 'server'),
  'rec.vat_decision': latestWins('docs.add'),
  'rec.supplier_rule': latestWins('docs.add'),
  'rec.budget': latestWins('budget.edit', 'server'),
  'rec.expense': latestWins('receipts.add', 'docs.add', 'server'),
  'rec.crew_profile': latestWins('payroll.run', 'self'),
  'rec.crew_certificate': latestWins('payroll.run', 'self'),
  'rec.account_profile': latestWins('people.admin'),
  'rec.relation': latestWins('people.admin'),
  'rec.vessel_particulars': latestWins('people.admin'),
  'rec.asset': latestWins('people.admin'),
  'rec.dashboard_layout': latestWins('member'),
  'rec.upload': latestWins('docs.add', 'server'),
  'rec.payroll_run': latestWins('payroll.run'),
  'rec.payroll_person': latestWins('payroll.run'),
  'rec.beneficiary': latestWins('payments.draft'),
  'rec.company_rules': latestWins('server'),
  'rec.membership': latestWins('server'),

  bill: latestWins('server'),
  'cash.box': latestWins('cash.keep', 'server'),
  'cash.move': appended('cash.keep', 'server'),
  'cash.count': appended('cash.keep', 'server'),
  'rec.payreq': latestWins('payments.request', 'server'),

  'rec.budget_line': latestWins('budget.edit', 'server'),
  'rec.budget_version': latestWins('budget.edit', 'budget.approve', 'server'),
  'rec.budget_move': latestWins('budget.edit', 'budget.approve', 'server'),
  'rec.period': latestWins('budget.edit', 'apa.close', 'server'),
  'apa.charter': latestWins('apa.close', 'budget.edit', 'server'),
  'apa.statement': immutable('apa.close', 'server'),
  'rec.alloc': latestWins('budget.edit', 'docs.add', 'server'),
  'rec.reserve': latestWins('budget.edit', 'server'),
  'rec.cashcall': latestWins('budget.edit', 'cash.keep', 'server'),
  'rec.assumptions': latestWins('budget.edit', 'maint.edit', 'server'),
  'rec.equipment': latestWins('maint.edit', 'server'),
  'rec.meter': latestWins('maint.edit', 'server'),
  'rec.maint': latestWins('maint.edit', 'server'),
  'prov.item': latestWins('prov.manage', 'prov.request', 'server'),
  'prov.location': latestWins('prov.manage', 'server'),
  'prov.supplier': latestWins('prov.manage', 'prov.request', 'server'),
  'prov.order': latestWins('prov.request', 'prov.receive', 'purchases.approve', 'server'),
  'prov.quote': { write: ['prov.request', 'server'], conflict: 'lww' },
  'prov.receipt': immutable('prov.receive', 'server'),
  'prov.move': appended('prov.receive', 'server'),
  'prov.count': appended('prov.receive', 'server'),
  'prov.prefs': latestWins('prov.prefs', 'server'),
  'prov.allergens': latestWins('prov.prefs', 'server'),
};

export const REGISTRY_VERSION = 6;

/** Compared with the service's. Any change to the table above changes it. */
export const REGISTRY_SHA256: string = bytesToHex(sha256(utf8ToBytes(JSON.stringify(SYNC_TYPES))));

export function syncType(type: string): SyncType | null {
  return Object.hasOwn(SYNC_TYPES, type) ? (SYNC_TYPES[type] ?? null) : null;
}

/** The writers of a type that a person can hold. */
export function writeAbilities(rules: SyncType): NeededAbility[] {
  return rules.write.filter((writer) => writer !== 'self' && writer !== 'server');
}

/** By their default rights. `own` are those for whom it counts that people may write a type about themselves. */
function writingRoles({ write }: SyncType, own: readonly Role[]): Role[] {
  return ROLES.filter((role) => {
    const held = ['member', ...(own.includes(role) ? ['self'] : []), ...roleDefaults(role)];
    return write.some((writer) => held.includes(writer));
  });
}

/**
 * Whether an object may pass from one type to another. Who may write an entry is judged by its type alone, so an object
 * must never pass to a type that further people may write.
 */
export function mayBecome(held: string, type: string): boolean {
  const [from, to] = [syncType(held), syncType(type)];
  if (held === type || !from || !to) return true;
  // Ids name these types, and of some more is judged than who may write them: a note must not pass for a payment's terms.
  if (typeOfObject(`qz:${held}:`)) return false;
  const before = writingRoles(from, []);
  return writingRoles(to, ROLES).every((role) => before.includes(role));
}

/** More changes than any object sees. */
const LONGEST_LEAP = 100_000_000;

/** Whether a revision lies so far ahead that, before long, an object could have no further one. */
export function leapsTooFar(rev: number, from: number): boolean {
  return !Number.isSafeInteger(rev) || rev - from > LONGEST_LEAP;
}

/** The type that an object's id names, as in "qz:pay:…". Most ids name none. */
export function typeOfObject(object: string): string | null {
  const [, named = ''] = /^qz:([a-z]+):/.exec(object) ?? [];
  return syncType(named) && named;
}

/** The record kinds that do not travel as `rec.<kind>`. */
const KIND_TYPES = new Map([
  ['payment', 'pay'],
  ['payroll_employee', 'rec.payroll_person'],
]);
const TYPE_KINDS = new Map([...KIND_TYPES].map(([kind, type]) => [type, kind]));
const RECORD_PREFIX = 'rec.';

export function logTypeOfKind(kind: string): string {
  return KIND_TYPES.get(kind) ?? `${RECORD_PREFIX}${kind}`;
}

export function kindOfLogType(type: string): string | null {
  const listed = TYPE_KINDS.get(type);
  if (listed) return listed;
  return type.startsWith(RECORD_PREFIX) ? type.slice(RECORD_PREFIX.length) || null : null;
}
