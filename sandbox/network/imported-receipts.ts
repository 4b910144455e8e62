/** Takes the receipts that an import sends, and tells which the company has already. */
import { docQzid } from '#shared/doc-qzid';
import { normInvoiceNo } from '#shared/papers/invoice-numbers';
import { isOneSupplier, mayBeOneSupplier } from '#shared/supplier-names';
import { isUuid, type JsonRecord, record, text } from '#shared/values';
import { hashHex } from './crypto';
import type { Network } from './network';
import type { phoneReceiptRoutes } from './phone-receipts';
import { refuse, requiredText } from './refusals';

interface HeldReceipt {
  id: string;
  /** Its number among the company's expenses, from 1. */
  expenseId: number;
  state: JsonRecord;
}

const NEEDED = ['docs.add', 'receipts.add'] as const;

/**
 * Two missing hashes would count as equal. That cannot happen on filing, because the sent hash has
 * by then been checked against the stored bytes.
 */
function isSameFile(one: JsonRecord, other: JsonRecord): boolean {
  return record(one.file).sha256 === record(other.file).sha256;
}

/**
 * Numbers are compared in their normal form, and an empty one matches nothing. Otherwise two
 * receipts of one supplier that lack a number would pass for the same.
 */
function isSameNumber(one: JsonRecord, other: JsonRecord): boolean {
  const [number, otherNumber] = [one, other].map(({ invoice_number }) => normInvoiceNo(invoice_number));
  return isOneSupplier(text(one.supplier_name), text(other.supplier_name)) && number !== '' && number === otherNumber;
}

/**
 * The total and the day must be exactly equal, which makes up for the looser comparison of the
 * suppliers.
 */
function isSimilar(one: JsonRecord, other: JsonRecord): boolean {
  const isSupplier = mayBeOneSupplier(text(one.supplier_name), text(other.supplier_name));
  return one.total === other.total && one.issue_date === other.issue_date && isSupplier;
}

function named({ id, expenseId }: HeldReceipt, rule: string) {
  return { receipt_id: id, object: `qz:rec:${id}`, expense_id: expenseId, rule };
}

export function importedReceiptRoutes(network: Network, phone: ReturnType<typeof phoneReceiptRoutes>): void {
  function heldBy(companyUid: string): HeldReceipt[] {
    const expenses = [...network.log.states(companyUid, 'rec.expense')];
    return expenses.map(([object, state], place) => ({
      id: object.slice('qz:rec:'.length),
      expenseId: place + 1,
      state,
    }));
  }

  /** The receipt that the sent one is: by its file, or by its supplier, number and total. */
  function mergedInto(sent: JsonRecord, held: readonly HeldReceipt[]): JsonRecord | null {
    // The file is tried over all held receipts before any number is, so the rule reported is
    // "file" even when both would fit.
    const twin = held.find(({ state }) => isSameFile(state, sent));
    const same = twin ?? held.find(({ state }) => isSameNumber(state, sent) && state.total === sent.total);
    if (!same) return null;
    const { id, state } = same;
    // A held receipt that names no document gets the id that follows from the hash of its file.
    const doc = text(state.doc) || docQzid(text(record(state.file).sha256));
    return { ...named(same, twin ? 'file' : 'number'), doc, link_object: `qz:rec:${hashHex(`link|${id}`)}` };
  }

  // Asked only after `mergedInto` found nothing, so a match by number here means that the totals
  // differ: the same supplier and number with 120 and 125 gives "number". With another number but
  // the same day and total it gives "fuzzy".
  function possibleDuplicate(sent: JsonRecord, held: readonly HeldReceipt[]): JsonRecord | null {
    const numbered = held.find(({ state }) => isSameNumber(state, sent));
    if (numbered) return named(numbered, 'number');
    const similar = held.find(({ state }) => isSimilar(state, sent));
    return similar ? named(similar, 'fuzzy') : null;
  }

  network.companyRoute('PUT', 'receipts/:id/file', NEEDED, ({ param, bytes }) => {
    if (!isUuid(param('id')) || bytes.length === 0) refuse(422, null, 'A receipt needs an id and a file.');
    // This has to come before the receipt itself, which looks its file up under the same id and is
    // refused without it.
    phone.files.set(param('id'), bytes);
    return Response.json({ message: 'OK', data: { sha256: hashHex(bytes) } }, { status: 201 });
  });

  network.companyRoute('POST', 'receipts', NEEDED, ({ company, person, body }) => {
    const id = requiredText(body, 'receipt_id');
    const bytes = phone.files.get(id) ?? refuse(422, null, 'The file is not here.');
    const file = record(body.file);
    if (hashHex(bytes) !== file.sha256) refuse(422, null, 'The file is not the one that was named.');
    const held = heldBy(company.uid);
    // A receipt that is sent again, because its answer was lost, is filed once.
    if (held.some((receipt) => receipt.id === id)) return { receipt_id: id };

    const merged = mergedInto(body, held);
    // A merged receipt ends here and is not filed; the answer points to the one already held.
    if (merged) return { receipt_id: id, merged_into: merged };
    // A mere likeness does not stop the filing, it is only reported. `held` was read before the
    // receipt is taken, so the receipt cannot be found as its own duplicate.
    const possible = possibleDuplicate(body, held);
    // The kind and the file come after the sent fields, so that the sender cannot set them.
    const receipt = { ...body, kind: 'varnholt.receipt', file: { ...file, url: phone.urlOf(id) } };
    phone.take(company.uid, receipt, person.uid);
    return { receipt_id: id, possible_duplicate_of: possible };
  });
}
