/** What the service keeps of sales invoices. */
import type { InvoiceAct, InvoiceClient, InvoiceLine, InvoicePayment, InvoiceSource } from '#shared/invoicing/records';
import type { Network } from '../network';

export interface Invoice {
  id: number;
  companyUid: string;
  /** The form that made it. However often that is sent, it makes one invoice. */
  draftKey: string | null;
  number: string;
  currency: string;
  issueDate: string;
  dueDate: string;
  client: InvoiceClient;
  source: (InvoiceSource & { period?: string; bills?: string[] }) | null;
  lines: InvoiceLine[];
  note: string | null;
  payments: InvoicePayment[];
  created: InvoiceAct;
  sent: InvoiceAct | null;
  cancelled: boolean;
  /** The payment request that collects it. */
  request: string | null;
  updatedAt: string;
}

export type NewInvoice = Pick<Invoice, 'client' | 'currency' | 'issueDate' | 'dueDate' | 'source' | 'lines' | 'note'>;

export function invoicingState(network: Network) {
  return network.keep('network.invoicing', () => ({
    invoices: new Map<number, Invoice>(),
    /** By company. */
    clients: new Map<string, InvoiceClient[]>(),
    lastNumbers: new Map<string, number>(),
    /** The companies that sell to yachts. */
    suppliers: new Set<string>(),
    lastId: 0,
  }));
}

function standing(network: Network, companyUid: string): Invoice[] {
  const invoices = [...invoicingState(network).invoices.values()];
  return invoices.filter((invoice) => invoice.companyUid === companyUid && !invoice.cancelled);
}

/** The owner's weeks aboard that the company has invoiced. */
export function invoicedPeriods(network: Network, companyUid: string): Set<string | undefined> {
  return new Set(standing(network, companyUid).map(({ source }) => source?.period));
}

/** The invoice with which the company has passed a bill on, as the bill's row names it. */
export function reinvoicedAs(network: Network, { companyUid, id }: { companyUid: string; id: string }) {
  const invoice = standing(network, companyUid).find(({ source }) => source?.bills?.includes(id));
  return invoice ? { invoice: String(invoice.id), number: invoice.number } : null;
}
