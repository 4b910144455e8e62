/** All that a prepared run holds, as the accountant will get it. */
import type { TxnVatClassification } from '#core/vat/bank-rows/record';
import type { Movements, ReturnDraft, ShownVatRun, VatRunSummary } from '#core/vat/runs/record';
import { banner } from '#pages/kit/banner';
import type { Child } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { bullets, muted } from '#pages/kit/text';
import { indexBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { FILED, VAT_TYPE_LABELS } from '#shared/vat-words';
import { scrollTable, subhead, titledTable } from '../parts';
import { typingTable } from '../profile/type-picker';
import { DASH, money } from '../words';
import { docLabel, movementsHead, ROUTE_LABEL, statusLine } from './words';

/**
 * Limits on the rows drawn. The headings of the document tables count the whole list, so 250
 * documents to check give "To check (250)" above 200 rows.
 */
const SHOWN = { documents: 200, flows: 100 };
const DIRECTION = { in: 'In', out: 'Out', none: DASH };

/**
 * The sign of netDue is carried by the words and not by the number: -120 gives "Net VAT
 * refundable" with 120 in the VAT column, and zero counts as payable. When otherFiling is set, its
 * wording from FILED joins the heading.
 */
function returnTable({ country, vatNumber, currency, lines, netDue, otherFiling }: ReturnDraft): Child {
  const title = `${country} VAT return — ${vatNumber ?? 'no registration'} (${currency})`;
  return titledTable(joinPresent([title, otherFiling && FILED[otherFiling]]), lines, [
    {
      title: 'Line',
      wrap: true,
      cell: ({ label }) => label,
      total: netDue >= 0 ? 'Net VAT payable' : 'Net VAT refundable',
    },
    { title: 'Net', numeric: true, cell: ({ net }) => money(net, currency) },
    { title: 'VAT', numeric: true, cell: ({ vat }) => money(vat, currency), total: money(Math.abs(netDue), currency) },
    { title: 'Documents', numeric: true, cell: ({ documents }) => String(documents.length) },
    { title: 'Law', wrap: true, cell: ({ cite }) => muted(cite) },
  ]);
}

/**
 * Every draft gets a table of its own, as country and currency belong to the draft; with no drafts
 * a sentence says so. Refund claims and EC sales pass their rows to titledTable even when there
 * are none.
 */
function filingTables({ returns, refunds, ecSales }: VatRunSummary): Child[] {
  return [
    ...returns.map(returnTable),
    returns.length === 0 && muted('Nothing goes to a VAT return in this period.'),
    titledTable('Refund claims', refunds, [
      { title: 'State', cell: ({ country }) => country },
      { title: 'Route', cell: ({ route }) => ROUTE_LABEL[route] },
      { title: 'VAT', numeric: true, cell: ({ vat, currency }) => money(vat, currency) },
      { title: 'Deadline', cell: ({ deadline }) => deadline ?? DASH },
      { title: 'Documents', numeric: true, cell: ({ documents }) => String(documents.length) },
      { title: 'Conditions', wrap: true, cell: ({ conditions }) => muted(conditions) },
    ]),
    titledTable('EC sales list (art. 262)', ecSales, [
      { title: 'Customer VAT', cell: ({ customerVat }) => customerVat },
      { title: 'State', cell: ({ country }) => country },
      { title: 'Goods / services', cell: ({ kind }) => kind },
      { title: 'Net', numeric: true, cell: ({ net, currency }) => money(net, currency) },
    ]),
  ];
}

function documentTables({ summary: { notRecoverable, review }, items }: ShownVatRun): Child[] {
  // Built once for both tables, so that naming a row is a lookup and not a search through the
  // documents.
  const documents = indexBy(items.documents, ({ invoiceId }) => invoiceId);
  // One column serves both tables because its cell asks for nothing but invoiceId, which both
  // kinds of row have.
  const named = {
    title: 'Document',
    wrap: true,
    width: 320,
    // An id that the run's documents lack still gets a name: docLabel falls back to "Document 41".
    cell: ({ invoiceId }: { invoiceId: number }) => docLabel(documents, invoiceId),
  };
  // The row types are given outright, so that the shared column, with its narrower parameter, has
  // no part in inferring them.
  return [
    titledTable<VatRunSummary['notRecoverable'][number]>(
      `VAT that cannot be recovered (${notRecoverable.length})`,
      notRecoverable.slice(0, SHOWN.documents),
      [
        named,
        { title: 'VAT', numeric: true, cell: ({ vat, currency }) => money(vat, currency) },
        { title: 'Why', wrap: true, cell: ({ reason }) => muted(reason) },
      ],
    ),
    titledTable<VatRunSummary['review'][number]>(`To check (${review.length})`, review.slice(0, SHOWN.documents), [
      named,
      { title: 'What to check', wrap: true, cell: ({ reasons }) => muted(reasons.join(' · ')) },
    ]),
  ];
}

/**
 * The first argument holds totals by type and by counterparty, while toType holds the single
 * movements that a person can type on the spot. An empty toType leaves out both its heading and
 * its table.
 */
function movementTables(movements: Movements, toType: TxnVatClassification[]): Child[] {
  // A counterparty with money in one direction gets a dash in the other column instead of a zero
  // amount.
  const flow = (amount: number, currency: string) => (amount === 0 ? DASH : money(amount, currency));
  return [
    stack(
      { gap: 1 },
      subhead(movementsHead(movements)),
      scrollTable('Bank movements', movements.byType, [
        { title: 'Type', cell: ({ type }) => VAT_TYPE_LABELS[type] },
        { title: 'In / out', cell: ({ direction }) => DIRECTION[direction] },
        { title: 'Movements', numeric: true, cell: ({ count }) => String(count) },
        { title: 'Amount', numeric: true, cell: ({ amount, currency }) => money(amount, currency) },
      ]),
    ),
    titledTable('Money outside VAT, by counterparty', movements.outsideFlows.slice(0, SHOWN.flows), [
      { title: 'Type', cell: ({ type }) => VAT_TYPE_LABELS[type] },
      { title: 'Counterparty', wrap: true, cell: ({ counterparty }) => counterparty },
      { title: 'In', numeric: true, cell: ({ inflow, currency }) => flow(inflow, currency) },
      { title: 'Out', numeric: true, cell: ({ outflow, currency }) => flow(outflow, currency) },
      { title: 'Movements', numeric: true, cell: ({ count }) => String(count) },
    ]),
    toType.length > 0 &&
      stack(
        { gap: 1 },
        subhead(`Movements to type or confirm (${toType.length})`),
        typingTable('Movements to type or confirm', toType),
      ),
  ];
}

/**
 * What is not ready comes first, then the counts, the filings, the documents and last the bank
 * movements. The groups are spread into one flat list, in which an entry is false where a block
 * has nothing to show.
 */
export function previewBlocks(preview: ShownVatRun): Child[] {
  // The summary holds the figures and reasons, the items hold the records behind them; the
  // document and movement tables need both.
  const { summary, items } = preview;
  const { gaps } = summary;
  return [
    gaps.length > 0
      ? banner({ tone: 'warn', title: `Not ready (${gaps.length})`, text: bullets(gaps) })
      : banner({ tone: 'ok', text: 'Everything the run needs is in place.' }),
    muted(statusLine(summary)),
    ...filingTables(summary),
    ...documentTables(preview),
    ...movementTables(summary.transactions, items.transactions),
  ];
}
