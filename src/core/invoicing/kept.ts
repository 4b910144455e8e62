/** What this Mac keeps of a company's invoices: the last read, the acts done here, and the keys of unfinished drafts. */
import { randomUUID } from 'node:crypto';
import { log } from '#core/base/log';
import { loadSession } from '#core/identity/session-store';
import { uidOf } from '#core/network/company-calls';
import { primaryOf } from '#core/store/companies';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import {
  type InvoiceJournalEntry,
  type InvoiceList,
  type InvoiceOrder,
  journalKey,
  type SalesInvoice,
} from '#shared/invoicing/records';
import { isRecord, isUuid, record } from '#shared/values';

const LONGEST_JOURNAL = 400;
const LONGEST_FORM_KIND = 120;

export interface Company {
  primary: number;
  uid: string;
}

/** Null for a company without a uid at the service. */
export function companyOf(mcId: number): Company | null {
  const primary = primaryOf(mcId);
  const uid = uidOf(primary)?.toLowerCase();
  return uid ? { primary, uid } : null;
}

function kept<Value>(what: string, uid: string, narrow: (stored: unknown) => Value | null) {
  const setting = jsonSetting(`inv:${what}:${uid}`, narrow);
  return {
    get: bestEffort(setting).get,
    set(value: Value): void {
      try {
        setting.set(value);
      } catch (error) {
        log.warn(`[invoices] not kept: ${errorText(error, 100)}`);
      }
    },
  };
}

function listIn<Item>(stored: unknown): Item[] | null {
  return Array.isArray(stored) ? stored : null;
}

export function keptList(uid: string) {
  return kept('list', uid, (stored) => {
    const { list, at } = record(stored);
    return isRecord(list) && typeof at === 'string' ? { list: list as unknown as InvoiceList, at } : null;
  });
}

export function keptDetails(uid: string) {
  return kept('details', uid, (stored) => (isRecord(stored) ? (stored as Record<string, SalesInvoice>) : null));
}

export function keptOrders(uid: string) {
  return kept('orders', uid, listIn<InvoiceOrder>);
}

function keptJournal(uid: string) {
  return kept('journal', uid, listIn<InvoiceJournalEntry>);
}

export function journal(uid: string): InvoiceJournalEntry[] {
  return keptJournal(uid).get() ?? [];
}

type Noted<Entry> = Entry extends unknown ? Omit<Entry, 'id' | 'number' | 'at' | 'by'> : never;

/** What was done to the invoice, now and by the signed-in person. A repeated act adds nothing. */
export function note(uid: string, { id, number }: SalesInvoice, done: Noted<InvoiceJournalEntry>, at = nowIso()): void {
  const entry = { id, number, at, by: loadSession()?.person.name ?? null, ...done } as InvoiceJournalEntry;
  const before = journal(uid);
  if (before.some((other) => journalKey(other) === journalKey(entry))) return;
  keptJournal(uid).set([...before, entry].slice(-LONGEST_JOURNAL));
}

/**
 * The key under which the service makes one invoice of all the tries at a form. It is kept until a try succeeds, so that
 * one whose answer was lost makes no second invoice.
 */
export function draftKey(uid: string, formKind: string) {
  const setting = jsonSetting(`inv:draftkey:${uid}:${formKind.slice(0, LONGEST_FORM_KIND)}`, (stored) =>
    isUuid(stored) ? stored : null,
  );
  return {
    isTaken: () => setting.get() !== null,
    take(): string {
      const key = setting.get() ?? randomUUID();
      setting.set(key);
      return key;
    },
    forget: setting.clear,
  };
}
