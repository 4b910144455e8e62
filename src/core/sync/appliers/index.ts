/** Which applier writes each type of entry into this Mac's tables. */
import { signals } from '#core/base/signals';
import {
  applyAlloc,
  applyApa,
  applyBudget,
  applyLine,
  applyMove,
  applyPeriod,
  applyReserve,
  applyVersion,
} from '#core/budget/store/appliers';
import { entityEntryArrived } from '#core/company/card/store/log-entries';
import type { LogEntry } from '#core/network/entry';
import {
  applyCount,
  applyItem,
  applyLocation,
  applyOrder,
  applyQuote,
  applyReceipt,
  applyStockMove,
  applySupplier,
} from '#core/provisioning/store/appliers';
import { kindOfLogType } from '#shared/log-types';
import { type Applier, type EntryState, KEPT } from '../apply/result';
import { applyCategoryChoice, applyTxn } from './bank/transactions';
import { applyAccount, applyCard } from './bank/wallets';
import { applyDoc } from './documents';
import { applyReading } from './readings';
import { applyCashEntry, applyExpense, applyLink, applyPayment, payrollApplier, recordApplier } from './records';
import { crewApplier } from './records/crew';
import { applyNote } from './records/notes';
import { applyPositions } from './records/positions';

type OwnerApply = (primaryId: number, entry: LogEntry, state: EntryState) => unknown;

/** Null: the type has no table here, and its body is kept as the object's state. */
function appliers(): Record<string, Applier | null> {
  return {
    txn: applyTxn,
    account: applyAccount,
    card: applyCard,
    'rec.category': applyCategoryChoice,
    doc: applyDoc,
    'ai.read': applyReading,
    pay: applyPayment,
    'rec.note': applyNote,
    'rec.expense': applyExpense,
    'rec.link': applyLink,
    'rec.crew_certificate': crewApplier('crew_certificate'),
    'rec.crew_profile': crewApplier('crew_profile'),
    'rec.payroll_person': payrollApplier('payroll_employee'),
    'rec.payroll_run': payrollApplier('payroll_run'),
    'rec.company_rules': null,
    'cash.box': applyCashEntry,
    'cash.move': applyCashEntry,
    'cash.count': applyCashEntry,
    'vessel.position': applyPositions,
    stmt: applySigned,
    entity: (...given) => KEPT + entityEntryArrived(...given),
  };
}

/** The log tells of a signed paper, such as a VAT run that was kept, and the vault brings it. */
function applySigned({ primaryId }: Parameters<Applier>[0]): string {
  if (primaryId !== null) signals().rowAwaited(primaryId);
  return `${KEPT}the vault brings its row`;
}

/** The budget and provisioning write these types themselves. */
function budgetV2Targets(): Record<string, OwnerApply> {
  return {
    'rec.budget': applyBudget,
    'rec.budget_line': applyLine,
    'rec.budget_version': applyVersion,
    'rec.budget_move': applyMove,
    'rec.period': applyPeriod,
    'rec.alloc': applyAlloc,
    'rec.reserve': applyReserve,
    'apa.charter': applyApa,
    'prov.item': applyItem,
    'prov.location': applyLocation,
    'prov.supplier': applySupplier,
    'prov.order': applyOrder,
    'prov.quote': applyQuote,
    'prov.receipt': applyReceipt,
    'prov.move': applyStockMove,
    'prov.count': applyCount,
  };
}

function budgetV2(apply: OwnerApply): Applier {
  return ({ primaryId }, entry, state) => {
    if (primaryId === null) return `${KEPT}the company is not on this Mac`;
    apply(primaryId, entry, state);
    return null;
  };
}

/** A `rec.` type that neither table names is an ordinary record of its kind. */
export function targetFor(type: string): Applier | null {
  const listed = appliers();
  if (Object.hasOwn(listed, type)) return listed[type] ?? null;
  const routes = budgetV2Targets();
  const own = Object.hasOwn(routes, type) && routes[type];
  if (own) return budgetV2(own);
  const kind = kindOfLogType(type);
  return kind ? recordApplier(kind) : null;
}
