/*
 * Exposes fetching and searching of issued invoices to the bridge, normalising the company id and
 * replacing a missing query with an empty one.
 */
import type { Operations, Sender } from '#bridge/operations';
import { idOf } from '#shared/values';
import { fetchIssuedInvoices } from '.';
import { type InvoiceQuery, searchNetworkInvoices } from './search';

export const issuedInvoiceOperations = {
  issuedInvoicesFetch: (_sender: Sender, id: number) => fetchIssuedInvoices(idOf(id)),
  linksSearchInvoices: (_sender: Sender, id: number, query: InvoiceQuery) =>
    searchNetworkInvoices(idOf(id), query ?? {}),
} satisfies Operations;
