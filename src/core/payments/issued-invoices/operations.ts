import type { Operations, Sender } from '#bridge/operations';
import { fetchIssuedInvoices } from '.';
import { type InvoiceQuery, searchNetworkInvoices } from './search';

export const issuedInvoiceOperations = {
  issuedInvoicesFetch: (_sender: Sender, id: number) => fetchIssuedInvoices(Number(id)),
  linksSearchInvoices: (_sender: Sender, id: number, query: InvoiceQuery) =>
    searchNetworkInvoices(Number(id), query ?? {}),
} satisfies Operations;
