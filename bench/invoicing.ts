/** Drawing up the list and one invoice of a company with 1,000 of them, as every key in a sheet does. */
import { ctxOf, type InvoiceContext } from '#pages/invoicing/context';
import { detailScreen } from '#pages/invoicing/detail/screen';
import { listScreen } from '#pages/invoicing/list/screen';
import { range } from '#shared/collections';
import type { InvoiceFacts, InvoiceJournalEntry, SalesInvoice } from '#shared/invoicing/records';
import { invoicing, salesInvoice } from '#testing/fixtures/invoice-screens';
import { type Benchmark, type Figure, measure } from './frame/measure';

const FEW = 100;
const MANY = 1000;
const STATES = ['draft', 'sent', 'partial', 'overdue', 'paid', 'canceled'];
/** One drawing of a few invoices is too short to be measured. */
const DRAWINGS = 20;

interface Company {
  ctx: InvoiceContext;
  invoices: SalesInvoice[];
}

/** Each was created and sent on this Mac. */
function companyWith(count: number): Company {
  const invoices = range(count).map((id) => {
    // The states take turns by id, so the lists of 100 and of 1,000 have nearly the same mix: 0 is
    // a draft, 1 is sent, 6 is a draft again.
    const state = STATES[id % STATES.length];
    return salesInvoice({ id, number: `AUR-${String(id).padStart(4, '0')}`, state });
  });
  // Two entries for each invoice, so the journal grows with the list: 2,000 entries for 1,000
  // invoices.
  const journal = invoices.flatMap(({ id, number }): InvoiceJournalEntry[] =>
    (['created', 'sent'] as const).map((act) => ({
      id,
      number,
      act,
      at: '2026-10-05T07:00:00Z',
      by: 'Marco',
      note: null,
    })),
  );
  const facts: InvoiceFacts = { ...invoicing(), journal };
  return { ctx: ctxOf(facts, facts.now, false), invoices };
}

function drawList({ ctx, invoices }: Company): void {
  // Keyed by id, so every invoice in the list has its details at hand.
  const details = Object.fromEntries(invoices.map((invoice) => [invoice.id, invoice]));
  const list = { items: invoices, cursor: null, menu: [], kind: 'vessel' as const, next_number: 'AUR-1000' };
  listScreen(ctx, { list, details, orders: null, error: null, filter: 'all', selected: null });
}

function drawOne({ ctx, invoices }: Company): void {
  // One invoice is drawn, but all of them go along as its siblings, so the cost may still depend
  // on their number. An empty company draws nothing.
  const [invoice] = invoices;
  const form = { amount: '500', paid_on: '2026-10-20', method: 'bank', reference: '' };
  if (invoice) detailScreen(ctx, invoice, { kind: 'payment', form }, { siblings: invoices });
}

async function compare(name: string, draw: (company: Company) => void): Promise<Figure> {
  const timeWith = (count: number) => {
    // Built outside the measured function, so that the time covers the drawing alone.
    const company = companyWith(count);
    return measure(() => {
      for (let drawing = 0; drawing < DRAWINGS; drawing++) draw(company);
    });
  };
  // The result is dropped. This run warms up the code, which would otherwise make the floor too
  // slow and the limit too generous.
  await timeWith(FEW);
  const floor = { name: `with ${FEW}`, value: await timeWith(FEW) };
  // Ten times the invoices may take up to 15 times as long. Linear growth gives about 10 and
  // passes, quadratic growth would give about 100. With a floor of 4 ms the limit is 60 ms.
  return { name: `${name}, with ${MANY} invoices`, value: await timeWith(MANY), floor, target: { timesFloor: 15 } };
}

export const run: Benchmark = async () => [
  await compare('the list', drawList),
  await compare('one invoice with its sheet', drawOne),
];
