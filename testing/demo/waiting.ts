/** What the demo's people have not finished: invoices to pay, receipts, and payments that others have to send or approve. */
import { companyBanks } from '#core/store/companies';
import { ACCOUNTS, CARDS } from '#sandbox/demo/books/accounts';
import { CREW_SUPPER } from '#sandbox/demo/books/stories';
import { TRADERS } from '#sandbox/demo/books/traders';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { DEMO_WISE_TOKEN } from '#sandbox/demo/wise';
import { invoicePdf, receiptPhoto } from '#sandbox/model/samples';
import { type SampleFacts, sampleReading } from '#sandbox/model/samples/reading';
import { found } from '#sandbox/wise/records';
import { addDays, localDay } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { pay } from '../fixtures/payments';
import { WISE_IBAN } from '../fixtures/wise';
import type { Visit } from './visit';

const YEARLY_AUDIT: PaymentDraft = {
  type: 'sepa',
  fromAccount: ACCOUNTS.management.main.number,
  amount: 1_684,
  currency: 'EUR',
  reference: 'Yearly audit, first half',
  beneficiaryName: TRADERS.auditor.name,
  beneficiaryIban: TRADERS.auditor.iban,
};

const AGENCY_FEE: PaymentDraft = {
  type: 'sepa',
  fromAccount: WISE_IBAN,
  amount: 742.5,
  currency: 'EUR',
  reference: 'Clearance in Split',
  beneficiaryName: TRADERS.agent.name,
  beneficiaryIban: TRADERS.agent.iban,
};

/** One that is late, one due tomorrow and one of a supplier whom Aurelia has never paid. */
export async function receiveInvoices({ bridge, file, mcIdOf }: Visit): Promise<void> {
  const daysAgo = (days: number) => addDays(localDay(), -days);
  // An invoice is due thirty days after its date.
  const invoices: SampleFacts[] = [
    { vendor: TRADERS.chandler, number: 'KM-5052', date: daysAgo(34), total: 1_327.5 },
    { vendor: TRADERS.marina, number: '2026-2209', date: daysAgo(29), total: 2_316 },
    { vendor: TRADERS.outfitter, number: 'CU-0871', date: daysAgo(21), total: 1_486.8 },
  ];
  for (const facts of invoices) {
    await bridge.invoiceParse(mcIdOf('aurelia'), file(`${facts.number}.pdf`, await invoicePdf(facts)));
  }
}

/** The captain's phone sends two receipts. The payment of one has not reached the bank yet. */
export async function sendCrewReceipts({ bridge, sandbox: { network } }: Visit): Promise<void> {
  const { total, daysAgo } = CREW_SUPPER;
  const slips: SampleFacts[] = [
    { vendor: TRADERS.konoba, total, number: '1187', date: addDays(localDay(), -daysAgo) },
    { vendor: TRADERS.taxi, total: 57.8, number: 'T-2093', date: localDay() },
  ];
  for (const facts of slips) {
    const slip: SampleFacts = { ...facts, type: 'receipt' };
    const { subtotal, vatAmount } = sampleReading(slip);
    const fields = {
      actor_label: DEMO_PEOPLE.captain.name,
      supplier_name: slip.vendor?.name,
      invoice_number: slip.number,
      issue_date: slip.date,
      subtotal,
      vat_amount: vatAmount,
      total: slip.total,
      currency: 'EUR',
      paid: { method: 'card', card_last4: CARDS.aurelia.captain.last4 },
    };
    const photo = { bytes: await receiptPhoto(slip), mime: 'image/jpeg' };
    network.phoneReceipts.sendToLog(DEMO_COMPANIES.aurelia.uid, DEMO_PEOPLE.captain, fields, photo);
  }
  await bridge.syncLogNow(null);
}

/** Meridian's owner approved a payment by mail. Nobody has sent it yet. */
export async function recordApproval({ bridge, file, mcIdOf }: Visit): Promise<void> {
  const asked = await bridge.paymentAskOwner(mcIdOf('management'), YEARLY_AUDIT, null);
  if (!asked.ok) throw new Error(`The owner was not asked: ${asked.error}`);
  const proof = file(
    'Approval.eml',
    Buffer.from('Subject: Re: Yearly audit, first half\r\n\r\nYes, please pay it.\r\n'),
  );
  const recorded = await bridge.paymentRecordApproval(asked.paymentId, proof, 'By mail, from the quay.');
  if (!recorded.ok) throw new Error(`The approval was not recorded: ${recorded.error}`);
}

/** Boreas has a payment prepared in Wise, which only its owner can approve there. */
export async function prepareInWise(visit: Visit): Promise<void> {
  const bank = companyBanks(visit.mcIdOf('boreas')).find(({ bank_kind }) => bank_kind === 'wise');
  const token = found(visit.sandbox.wise.tokens.get(DEMO_WISE_TOKEN));
  token.mayFund = false;
  const outcome = await pay(visit, visit, found(bank).id, AGENCY_FEE);
  token.mayFund = true;
  if (outcome.status !== 'awaiting_bank') throw new Error(`Nothing waits in Wise: ${JSON.stringify(outcome)}`);
}
