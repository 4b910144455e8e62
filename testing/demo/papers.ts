/** Brings the demo's invoices and receipts into the app, has them read, and links them to their payments. */
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { demoPaperwork, type Paperwork } from '#sandbox/demo/banks';
import { invoicePdf, receiptPhoto } from '#sandbox/model/samples';
import { type SampleFacts, sampleReading } from '#sandbox/model/samples/reading';
import { mapConcurrently } from '#shared/async';
import type { CompanyTransaction } from '#shared/bank-records';
import { stripAccents } from '#shared/text';
import type { Visit } from './visit';

const AT_ONCE = 8;
/** A bank may take its fee together with the amount. */
const LARGEST_FEE = 5;

async function readPaper({ bridge, file }: Visit, mcId: number, facts: SampleFacts): Promise<number> {
  const name = stripAccents(`${facts.vendor?.name.split(' ', 2).join(' ')} ${facts.number}`);
  const path =
    facts.type === 'receipt'
      ? file(`${name}.jpg`, await receiptPhoto(facts))
      : file(`${name}.pdf`, await invoicePdf(facts));
  return (await bridge.invoiceParse(mcId, path)).id;
}

function isPaymentOf({ transferId, isElsewhere, papers: [paper] }: Paperwork, txn: CompanyTransaction): boolean {
  if (!isElsewhere) return String(txn.id) === transferId;
  const fee = -txn.amount - (paper?.total ?? 0);
  return txn.date === paper?.date && fee >= 0 && fee < LARGEST_FEE;
}

async function link({ bridge }: Visit, id: number, facts: SampleFacts, txn: CompanyTransaction): Promise<void> {
  const { total, currency } = sampleReading(facts);
  // Only an invoice documents a payment, and a credit note is the invoice of its refund.
  const role = facts.type === 'credit_note' ? 'invoice' : null;
  // Matching leaves a link with a stated share alone. It would redo any other that is not plain and exact.
  const isPlain = !role && total === Math.abs(txn.amount);
  const share = isPlain ? {} : { allocatedAmount: total, allocatedCurrency: currency };
  const linked = await bridge.docLinksCreate(id, String(txn.id), { by: 'auto', txnMc: txn.bankMc, role, ...share });
  if (!linked.ok) throw new Error(`${facts.number} was not linked: ${linked.error}`);
}

async function fileOne(visit: Visit, paperwork: Paperwork, ledger: CompanyTransaction[]): Promise<void> {
  const { company, transferId, isElsewhere, papers, note } = paperwork;
  const mcId = visit.mcIdOf(company);
  const txn = ledger.find((each) => isPaymentOf(paperwork, each));
  if (!txn && (transferId || isElsewhere)) throw new Error(`${papers[0]?.number ?? transferId} has no payment.`);
  if (txn && note) await visit.bridge.notesAdd(txn.bankMc, String(txn.id), note);

  let proForma: number | null = null;
  for (const facts of papers) {
    const id = await readPaper(visit, mcId, facts);
    if (proForma) await visit.bridge.docLinksSupersede(proForma, id);
    if (txn) await link(visit, id, facts, txn);
    proForma = id;
  }
}

export async function filePapers(visit: Visit): Promise<void> {
  for (const [company, own] of Map.groupBy(demoPaperwork(visit.sandbox), (paperwork) => paperwork.company)) {
    const ledger = allStoredCompany(visit.mcIdOf(company));
    await mapConcurrently(own, AT_ONCE, (paperwork) => fileOne(visit, paperwork, ledger));
  }
}
