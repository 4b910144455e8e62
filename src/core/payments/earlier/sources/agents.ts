/** What an agent has paid to suppliers for the company. The agent's invoice lists it, and the supplier's own may come here as well. */
import type { DocumentRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { ownSaleFinder } from '#core/vat/company-identity';
import { aboutEuros } from '#shared/money';
import { namesNumber } from '#shared/papers/invoice-numbers';
import { areOfOneSupplier, type InvoiceFacts } from '#shared/papers/kinship';
import { text } from '#shared/values';
import type { Wanted } from '../owed';
import { isLikelyPayee } from '../same-invoice';
import { type Sent, sentFor } from '../sent';

/** Euros. A smaller sum is on the invoices of two suppliers by chance. */
const TELLING_SUM = 200;

type Listing = InvoiceFacts &
  Pick<DocumentRow, 'id' | 'managed_client_id' | 'parsed_json'> & {
    /** The description of the line that is of the sum. */
    words: string | null;
  };

export function paidByAgents(owed: Wanted): Sent[] {
  const { mcId, amount, currency, issued, invoiceNumber } = owed;
  const paper = owed.document ?? owed.paper;
  if (!paper || owed.isPay) return [];
  const scope = scopeSql(mcId, 'document.managed_client_id');
  // The search for the sum in the text spares parsing most readings.
  const listings = sql<Listing>(`
    SELECT document.id, document.managed_client_id, document_type, invoice_number, issue_date, document.total, currency,
      supplier_vat_id, vendor_name, parsed_json, line.value ->> 'description' AS words
    FROM parsed_invoices AS document,
      json_each(iif(instr(parsed_json, ?) AND json_valid(parsed_json), parsed_json, '{}'), '$.lineItems') AS line
    WHERE ${scope.sql} AND document_type = 'invoice' AND currency = ? AND issue_date >= ? AND document.total > ?
      AND line.type = 'object' AND line.value ->> 'total' = ?
  `).all(`${amount}`, ...scope.args, currency, issued, amount, amount);
  const isOwnSale = ownSaleFinder();
  return listings.flatMap((listing) => {
    const { id, vendor_name: beneficiaryName, issue_date: day, words } = listing;
    const says = { amount, currency, beneficiaryName, reference: words };
    const isTheirs = isLikelyPayee(owed, says) || areOfOneSupplier(paper, listing);
    if (isTheirs || isOwnSale({ ...listing, direction: null })) return [];
    const how = `by ${beneficiaryName ?? 'an agent'}, as billed`;
    const paid = { id: `listed ${id}`, standing: 'paid', amount, currency, day, how, says, left: amount } as const;
    const isNamed = namesNumber(text(words), invoiceNumber) || isLikelyPayee(owed, says, { narrative: words });
    const mayBe = isNamed || (amount >= aboutEuros(TELLING_SUM, currency) && sentFor(owed, paid, false).length > 0);
    return mayBe ? [{ ...paid, isElsewhere: true }] : [];
  });
}
