/** Sales invoices issued on the service, which their issuer and their client find by the reference of a payment. */
import { NETWORK_API_URL } from '#shared/addresses';
import { type JsonRecord, records, text } from '#shared/values';
import type { Network } from './network';
import { refuse } from './refusals';

/**
 * Keeps issued invoices with their PDFs and lets the two companies on an invoice find them. issue
 * stores one under a running id, the resolve route looks it up by reference, and its answer links
 * to the second route, which serves the PDF. Both routes read the same kept map and show an
 * invoice to its issuer and its client alone.
 */
export interface IssuedInvoice {
  number: string;
  issuerUid: string;
  clientUid: string;
  issueDate: string;
  total: number;
  currency: string;
  pdf: Uint8Array;
}

export function issuedInvoiceRoutes(network: Network) {
  const invoices = network.keep('network.issued-invoices', () => new Map<number, IssuedInvoice>());

  function isPartyTo({ issuerUid, clientUid }: IssuedInvoice, companyUid: string): boolean {
    return companyUid === issuerUid || companyUid === clientUid;
  }

  function resultOf(id: number, invoice: IssuedInvoice, companyUid: string): JsonRecord {
    return {
      invoice_id: id,
      invoice_number: invoice.number,
      pdf_url: `${NETWORK_API_URL}/quendrill/${companyUid}/invoices/resolved/${id}.pdf`,
      issuer: network.directory.company(invoice.issuerUid).name,
      client: network.directory.company(invoice.clientUid).name,
      issue_date: invoice.issueDate,
      currency: invoice.currency,
      total: invoice.total,
      status: 'sent',
    };
  }

  // The number is compared without regard to case, so inv-7 finds INV-7. A missing or null amount
  // or currency matches any invoice, while a given one must be equal. An item may give several
  // results or none.
  network.companyRoute('POST', 'invoices/resolve', 'docs.read', ({ company, body }) => ({
    results: records(body.items).flatMap(({ reference, amount, currency }) =>
      [...invoices]
        .filter(([, invoice]) => isPartyTo(invoice, company.uid))
        .filter(([, { number }]) => number.toUpperCase() === text(reference).toUpperCase())
        .filter(
          ([, invoice]) =>
            (amount ?? invoice.total) === invoice.total && (currency ?? invoice.currency) === invoice.currency,
        )
        .map(([id, invoice]) => ({ reference, ...resultOf(id, invoice, company.uid) })),
    ),
  }));

  network.companyRoute('GET', 'invoices/resolved/:file', 'docs.read', ({ company, param, query }) => {
    // parseInt stops at the first character that is no digit, so 12.pdf gives 12. A name without a
    // leading number gives NaN, which finds nothing and ends in the 404. Unlike above, the
    // reference must match in case too.
    const invoice = invoices.get(Number.parseInt(param('file'), 10));
    if (!invoice || !isPartyTo(invoice, company.uid) || query.reference !== invoice.number)
      refuse(404, null, 'No such invoice.');
    return new Response(new Uint8Array(invoice.pdf), { headers: { 'content-type': 'application/pdf' } });
  });

  return {
    /** Answers the invoice's id. */
    issue(invoice: IssuedInvoice): number {
      // The id is the size plus one: the first invoice is stored under 1, and the size, now 1, is
      // answered. This holds as long as nothing is removed from the map.
      invoices.set(invoices.size + 1, invoice);
      return invoices.size;
    },
  };
}
