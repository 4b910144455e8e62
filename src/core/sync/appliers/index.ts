/** Which applier writes each type of entry into this Mac's tables. */
import type { LogEntry } from '#core/network/entry';
import { kindOfLogType } from '#shared/log-types';
import { type Applier, type EntryState, KEPT } from '../apply/result';
import { applyCategoryChoice, applyTxn } from './bank/transactions';
import { applyAccount, applyCard } from './bank/wallets';
import { applyDoc } from './documents';
import { applyReading } from './readings';
import { applyCashEntry, applyExpense, applyLink, applyPayment, recordApplier } from './records';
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
    'rec.company_rules': null,
    'cash.box': applyCashEntry,
    'cash.move': applyCashEntry,
    'cash.count': applyCashEntry,
    'vessel.position': applyPositions,
    // TODO(company): hand it to the company card, whose answer is the note, with KEPT put before it when missing (entityEntryArrived)
    entity: null,
    // TODO(budget): with a primary, a delete or `v` >= 2 goes to the plan; a first-format body of a higher revision to budget_plans (applyPlan, betaPlanOfBody, applyNetworkPlan)
    'rec.budget': null,
  };
}

/** The budget and provisioning write these types themselves. */
function budgetV2Targets(): Record<string, OwnerApply | null> {
  return {
    // TODO(budget): name each function in its row (applyLine, applyVersion, applyMove, applyPeriod, applyAlloc, applyReserve, applyApa)
    'rec.budget_line': null,
    'rec.budget_version': null,
    'rec.budget_move': null,
    'rec.period': null,
    'rec.alloc': null,
    'rec.reserve': null,
    'apa.charter': null,
    // TODO(provisioning): name each function in its row (applyItem, applyLocation, applySupplier, applyOrder, applyQuote, applyReceipt, applyStockMove, applyCount)
    'prov.item': null,
    'prov.location': null,
    'prov.supplier': null,
    'prov.order': null,
    'prov.quote': null,
    'prov.receipt': null,
    'prov.move': null,
    'prov.count': null,
  };
}

function budgetV2(apply: OwnerApply | null): Applier | null {
  if (!apply) return null;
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
  if (Object.hasOwn(routes, type)) return budgetV2(routes[type] ?? null);
  const kind = kindOfLogType(type);
  return kind ? recordApplier(kind) : null;
}
