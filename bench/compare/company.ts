/** The papers and payments of a company's purchases: which payment is matched to an invoice, and how often does it count for VAT? */
import { consolidateNow } from '#core/documents/consolidate';
import { listLinksForInvoice } from '#core/documents/links/lists';
import { autoReconcile } from '#core/reconcile/auto';
import { sql } from '#core/store/db';
import { assessCompany } from '#core/vat/assess';
import { ensureFiscalCheck } from '#core/vat/fiscal-validity/pass';
import { saveVatProfile } from '#core/vat/profile';
import { glanceVatRun } from '#core/vat/runs';
import { setClock, systemClock } from '#shared/clock';
import { range } from '#shared/collections';
import { addDays, dayStart } from '#shared/days';
import { runCore } from '#testing/core-run';
import { addPayment } from '#testing/fixtures/documents';
import { addLocalBank } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { Random } from '#testing/simulation/random';
import { type Pair, pairsOfSuppliers } from '../frame/names';
import type { Answer, Answers } from './answer';

const OF_EACH = 3;
const TODAY = '2026-07-20';
const QUARTER = ['2026-04-01', '2026-06-30'] as const;
const TABLES = ['document_links', 'document_decisions', 'parsed_invoices', 'bank_transactions', 'vat_determinations'];

interface Invoice {
  vendor: { name: string; countryCode: string; vatId: string };
  documentType?: 'invoice' | 'receipt' | 'proforma';
  invoiceNumber: string | null;
  issueDate: string;
  net: number;
}

interface Paper {
  of(invoice: Invoice): Partial<Invoice>;
  /** The papers after it are of this one. */
  isCorrection?: boolean;
  /** It is for something else, and counts as well. */
  isOther?: boolean;
}

/** What else comes of a purchase. */
const PAPERS: Record<string, Paper | null> = {
  '': null,
  'its till’s slip': { of: () => ({ documentType: 'receipt', invoiceNumber: null }) },
  'its till’s slip with a number': { of: () => ({ documentType: 'receipt', invoiceNumber: 'T3-0917' }) },
  'a misread scan': {
    of: ({ invoiceNumber }) => ({
      invoiceNumber: `${invoiceNumber}`.replace(/\d(?=\D*$)/, (digit) => `${(Number(digit) + 3) % 10}`),
    }),
  },
  'another scan': { of: () => ({}) },
  'a correction of the next day': {
    of: ({ issueDate, net }) => ({ issueDate: addDays(issueDate, 1), net: net - 5 }),
    isCorrection: true,
  },
  'a correction marked “-R”': {
    of: ({ invoiceNumber, net }) => ({ invoiceNumber: `${invoiceNumber}-R`, net: net - 5 }),
    isCorrection: true,
  },
  'extras, numbered “-1”': {
    of: ({ invoiceNumber, issueDate, net }) => ({
      invoiceNumber: `${invoiceNumber}-1`,
      issueDate: addDays(issueDate, 6),
      net: Math.round(net / 7),
    }),
    isOther: true,
  },
  'its pro forma': {
    of: ({ invoiceNumber, issueDate }) => ({
      documentType: 'proforma',
      invoiceNumber: `P-${invoiceNumber}`,
      issueDate: addDays(issueDate, -8),
    }),
  },
};

/** Answers its id. */
function file(mcId: number, invoice: Invoice): number {
  const id = addReadInvoice(mcId, { ...invoice, line: 'Repairs', rate: 18 });
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total', currency = 'EUR' WHERE id = ?").run(id);
  return id;
}

const totalOf = ({ net }: Invoice) => Math.round(net * 118) / 100;

function invoiceOf(name: string, random: Random): Invoice {
  return {
    vendor: { name, countryCode: 'MT', vatId: 'MT15121333' },
    invoiceNumber: random.of(['896/26', 'K-40017', '118', 'F26-00412']),
    issueDate: `2026-05-${10 + random.below(15)}`,
    // A slip of more than 100 euros is no tax invoice.
    net: 30 + random.below(50),
  };
}

function forget(): void {
  for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
}

/** The bank calls the supplier otherwise. Somebody else got as much a little later. */
async function matchOf(mcId: number, { one, other, madeOf }: Pair): Promise<Answer> {
  forget();
  const invoice = invoiceOf(one, new Random(madeOf.length));
  const id = file(mcId, invoice);
  const pay = (key: string, partnerName: string, days: number) =>
    addPayment(mcId, key, totalOf(invoice), { partnerName, narrative: null, date: addDays(invoice.issueDate, days) });
  pay('its own', other, 5);
  pay('another’s', 'Levant Laundry', 9);
  await autoReconcile(mcId);
  return {
    question: 'which payment is matched to the invoice?',
    madeOf,
    input: `an invoice from “${one}”, and payments to “${other}” and “Levant Laundry”`,
    says: listLinksForInvoice(id)[0]?.transferId ?? 'none',
    right: 'its own',
  };
}

async function vatOf(mcId: number, papers: readonly string[], isPaid: boolean, seed: number): Promise<Answer> {
  forget();
  const first = invoiceOf('Sliema Rigging Ltd', new Random(seed));
  file(mcId, first);
  let [stands, purchases] = [first, 1];
  for (const paper of papers) {
    const { of, isCorrection, isOther } = PAPERS[paper] ?? {};
    const next = { ...stands, ...of?.(stands) };
    if (of) file(mcId, next);
    if (isCorrection) stands = next;
    if (isOther) purchases++;
  }
  if (isPaid) {
    const date = addDays(stands.issueDate, 9);
    addPayment(mcId, 'its own', totalOf(stands), { partnerName: stands.vendor.name, narrative: null, date });
  }
  await consolidateNow();
  await autoReconcile(mcId);
  await ensureFiscalCheck(mcId);
  await assessCompany(mcId);
  const { returns } = await glanceVatRun(mcId, ...QUARTER);
  const counted = returns.flatMap(({ lines }) => lines.flatMap(({ documents }) => documents));
  return {
    question: 'of how many papers is the VAT deducted?',
    madeOf: [...papers, isPaid ? 'paid' : ''].filter(Boolean),
    input: `${first.invoiceNumber} of ${first.issueDate} over ${totalOf(first)}`,
    says: `${counted.length}`,
    right: `${purchases}`,
  };
}

export const answers: Answers = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    setClock({ ...systemClock, now: () => dayStart(TODAY) });
    const mcId = addLocalBank(CHARTER_COMPANY.name);
    saveVatProfile(mcId, MALTESE_CHARTER, null);
    const all: Answer[] = [];
    for (const pair of pairsOfSuppliers(OF_EACH)) if (pair.areOne) all.push(await matchOf(mcId, pair));
    for (const one of Object.keys(PAPERS)) {
      for (const other of Object.keys(PAPERS)) {
        for (const isPaid of [false, true]) {
          for (const seed of range(OF_EACH)) all.push(await vatOf(mcId, [one, other], isPaid, seed));
        }
      }
    }
    return all;
  } finally {
    setClock(systemClock);
    await core.stop();
  }
};
