/** The purchase invoices that still have to be paid. */

import type { Steps } from '#core/base/steps';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { billsOfDocuments } from '#core/payments/bills/filing/papers';
import { documentsGivenBack } from '#core/payments/bills/money-back';
import { paidForDocuments } from '#core/payments/earlier/certain';
import { restToPay, stillOwed } from '#core/payments/earlier/rest';
import { primaryOf } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { guardedSteps } from '#core/store/guarded';
import { ownSaleFinder } from '#core/vat/company-identity';
import { unique } from '#shared/collections';
import { addDays } from '#shared/days';

export type OpenInvoice = Pick<
  DocumentRow,
  'id' | 'vendor_name' | 'invoice_number' | 'parsed_at' | 'vision_parsed_at'
> & { due_date: string; total: number; currency: string };

/** Bills are paid in To Pay, which files their documents here. An export says what was paid without a transfer. */
const IS_TO_PAY = `
  coalesce(nullif(document_type, ''), 'invoice') = 'invoice' AND total > 0 AND currency <> ''
  AND coalesce(iif(json_valid(parsed_json), parsed_json ->> '$.import.paid_with', NULL), '') NOT IN ('cash', 'own', 'card')
  AND NOT EXISTS (
    SELECT 1 FROM vat_determinations AS vat WHERE vat.invoice_id = document.id
      AND iif(json_valid(vat.body), vat.body ->> 'direction', NULL) = 'sale'
  )`;

const OF_NO_BILL = `coalesce(source, '') NOT IN ('network_invoice', 'bill') AND id NOT IN (SELECT value FROM json_each(?))`;

const LOOKED_AT_TOGETHER = 200;

/** By the day on which they fall due, each with what is still owed of it as its total. */
export function* openInvoices(
  ids: readonly number[],
  { from, to, atMost = Number.POSITIVE_INFINITY }: { from: string; to?: string; atMost?: number },
): Steps<OpenInvoice[]> {
  const until = to ? addDays(to, 1) : '~';
  const query = `
    SELECT id, vendor_name, invoice_number, parsed_at, vision_parsed_at, substr(due_date, 1, 10) AS due_date, total, currency
    FROM parsed_invoices AS document
    WHERE managed_client_id IN (${placeholders(ids)}) AND due_date >= ? AND due_date < ? AND ${IS_TO_PAY}
      AND (${OF_NO_BILL} OR id IN (SELECT value FROM json_each(?)))
    ORDER BY document.due_date, id LIMIT ? OFFSET ?`;
  const open: OpenInvoice[] = [];
  const isOwnSale = ownSaleFinder();
  const read = function* () {
    const companies = unique(ids.map(primaryOf));
    // A bill whose money came back is no longer paid.
    const givenBack = new Map(companies.flatMap((id) => [...documentsGivenBack(id)]));
    const returned = JSON.stringify([...givenBack.keys()]);
    const ofBills = JSON.stringify(companies.flatMap((id) => [...billsOfDocuments(id).keys()]));
    for (let offset = 0; open.length < atMost; offset += LOOKED_AT_TOGETHER) {
      const due = sql<OpenInvoice>(query).all(...ids, from, until, ofBills, returned, LOOKED_AT_TOGETHER, offset);
      const paid = paidForDocuments(due.map(({ id }) => id));
      for (const each of due) {
        const { id, total, currency } = each;
        const payments = paid.get(id) ?? [];
        const again = givenBack.get(id);
        // Where payments for all of it wait or are under way, nobody has to make another.
        const document = (again || restToPay(total, currency, payments) > 0) && documentRow(id);
        // What a colleague has just issued has no VAT answer here yet.
        if (!document || isOwnSale({ ...document, direction: null })) continue;
        const owed = again ?? { amount: stillOwed(total, currency, payments), currency };
        open.push({ ...each, total: owed.amount, currency: owed.currency });
      }
      if (due.length < LOOKED_AT_TOGETHER) break;
      yield;
    }
    return open.slice(0, atMost);
  };
  return (yield* guardedSteps('the invoices to pay', read)) ?? [];
}
