/*
 * Checks that the registry of log types agrees with the app's rules for saving and deleting
 * records, and that kinds map to log types and back.
 */
import { expect, test } from 'vitest';
import { recordWriteAbility } from './abilities';
import { kindOfLogType, logTypeOfKind, SYNC_TYPES, syncType, writeAbilities } from './log-types';

test('the registry knows its 64 types and nothing that an object merely inherits', () => {
  expect(Object.keys(SYNC_TYPES)).toHaveLength(64);
  // Every object inherits `constructor`, so a plain look-up would give a function instead of null.
  expect(syncType('constructor')).toBeNull();
});

test('the types that the app deletes carry tombstones', () => {
  const deleted = [
    'account',
    'card',
    'rec.category',
    'rec.note',
    'rec.link',
    'rec.budget_line',
    'rec.alloc',
    'prov.order',
  ];
  // The filter keeps the offenders, so a failure names each type that has no tombstone or is not
  // registered.
  expect(deleted.filter((type) => !syncType(type)?.tombstone)).toEqual([]);
});

test('whoever may save a record may also share it', () => {
  const kinds = [
    'payment',
    'beneficiary',
    'approval',
    'payroll_run',
    'payroll_employee',
    'crew_profile',
    'crew_certificate',
    'dashboard_layout',
    'account_profile',
    'relation',
    'vessel_particulars',
    'asset',
    'link',
    'expense',
    'upload',
    'vat_decision',
    'supplier_rule',
  ];
  for (const kind of kinds) {
    const rules = syncType(logTypeOfKind(kind));
    expect(rules && writeAbilities(rules), kind).toContain(recordWriteAbility(kind));
    expect(kindOfLogType(logTypeOfKind(kind))).toBe(kind);
  }
  // A bare prefix leaves an empty kind, and `txn` has no prefix at all.
  expect([kindOfLogType('rec.'), kindOfLogType('txn')]).toEqual([null, null]);
});
