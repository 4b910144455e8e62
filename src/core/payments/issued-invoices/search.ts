/** Finds the network service's invoices by number, for the invoice picker of a transaction. */
import { uidOf } from '#core/network/company-calls';
import { isCredentialGap } from '#core/network/errors';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { round2 } from '#shared/money';
import { joinPresent } from '#shared/text';
import { clamp, isPositiveInteger, numberOr, text } from '#shared/values';
import { type IssuedInvoice, type LookupItem, lookUp } from './service';

/**
 * Longer input is cut to this length, not refused.
 */
const LONGEST_NUMBER = 120;
const USUAL_LIMIT = 30;
const HIGHEST_LIMIT = 100;

export interface InvoiceQuery {
  number: string;
  amount?: number | null;
  currency?: string | null;
  limit?: number;
}

/** In the shape of a back-office invoice, so that the picker treats both alike. */
export interface FoundInvoice {
  id: number;
  invoice_number: string;
  client_id: null;
  project_id: null;
  currency_id: null;
  issue_date: string | null;
  due_date: string | null;
  sub_total: number | null;
  total: number | null;
  status: string;
  note: string | null;
}

/**
 * Invoices without a positive whole id or with a blank number are dropped, since the picker's
 * shape requires both. The three null ids are the back office's own, which the service does not
 * supply.
 */
function resolvedToInvoices(invoices: IssuedInvoice[]): FoundInvoice[] {
  return invoices.flatMap(({ id, number, ...invoice }) => {
    if (!isPositiveInteger(id) || !number.trim()) return [];
    return {
      id,
      invoice_number: number.trim(),
      client_id: null,
      project_id: null,
      currency_id: null,
      issue_date: invoice.issueDate,
      due_date: invoice.dueDate,
      sub_total: invoice.subTotal,
      total: invoice.total,
      status: invoice.status ?? '',
      note: joinPresent([invoice.currency, invoice.issuer]) || null,
    };
  });
}

/**
 * Builds the one item to look up. Amount and currency are left out unless usable, so they never go
 * along as zero or as malformed text. An amount of -1200.499 with "eur" becomes 1200.5 with "EUR";
 * "euro" is omitted.
 */
function itemOf(query: Partial<InvoiceQuery>): LookupItem {
  const amount = Math.abs(numberOr(query.amount, 0));
  const currency = text(query.currency);
  return {
    reference: text(query.number).trim().slice(0, LONGEST_NUMBER),
    ...(amount > 0 && { amount: round2(amount) }),
    ...(/^[A-Za-z]{3}$/.test(currency) && { currency: currency.toUpperCase() }),
  };
}

/** Throws the sentence to show. */
export async function searchNetworkInvoices(mcId: number, query: Partial<InvoiceQuery>): Promise<FoundInvoice[]> {
  const item = itemOf(query);
  // An empty number finds nothing, without a request and before the uid is checked, so an empty
  // field brings up no error.
  if (!item.reference) return [];
  const uid = uidOf(mcId);
  if (!uid) throw new Error(`This company has no Tolvik UID yet — invoices on ${SERVICE_NAME} are found by it`);
  // Only a failed request lands in this catch. A missing sign-in gets its own sentence, because
  // the person can put that right; other failures carry a shortened cause.
  const { status, invoices } = await lookUp(mcId, uid, [item]).catch((error) => {
    if (isCredentialGap(error)) throw new Error(`Sign in to ${SERVICE_NAME} to find its invoices`);
    throw new Error(`${SERVICE_NAME} did not answer (${errorText(error, 160)})`);
  });
  // An answer with another status does not reject, so it has to be turned into an error here.
  if (status !== 200) throw new Error(`${SERVICE_NAME} did not answer (HTTP ${status})`);
  // The limit applies after unusable invoices are dropped. Without one it is 30; 0 is raised to 1
  // and 500 lowered to 100.
  return resolvedToInvoices(invoices).slice(0, clamp(numberOr(query.limit, USUAL_LIMIT), 1, HIGHEST_LIMIT));
}
