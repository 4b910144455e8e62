/** A company with something of everything, and the arguments that name it. */

import { join } from 'node:path';
import { ensureDir } from '#core/base/files';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { type JsonRecord, record } from '#shared/values';
import { setUpPaymentKey } from '../addon';
import { connectBank } from '../fixtures/bank';
import { addDocument } from '../fixtures/documents';
import { FUEL_PAYMENT } from '../fixtures/payments';
import { EUR_ACCOUNT, portalRows } from '../fixtures/portal';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '../fixtures/revolut';
import { connectWise, registerScaKey, WISE_IBAN } from '../fixtures/wise';
import { type SignedInCore, startSignedIn } from '../sign-in';

export interface JunkWorld {
  core: SignedInCore;
  /** A sound argument for each name that a handler gives a parameter. */
  sound: JsonRecord;
}

export async function startJunkWorld(): Promise<JunkWorld> {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, clock, host, mcId, sandbox } = core;
  await setUpPaymentKey(core);
  const { holder } = await connectBank(core, { rows: portalRows(3) });
  const { transfers: transactions } = await bridge.bankStoredTransactions(mcId);
  const transferId = String(transactions[0]?.id);
  const [invoiceId, finalId] = [addDocument(mcId), addDocument(mcId)];
  await bridge.docLinksCreate(invoiceId, transferId);
  const [link] = await bridge.docLinksForTransfer(mcId, transferId);
  const note = await bridge.notesAdd(mcId, transferId, 'Berth for June');
  await clock.run(bridge.paymentAskOwner(mcId, FUEL_PAYMENT));
  const [payment] = await bridge.paymentList(mcId);
  const pdf = await invoicePdf({ number: 'KM-1', total: 100 });
  const bill = sandbox.network.bills.receive(DEMO_COMPANIES.aurelia.uid, 'KM-1.pdf', pdf, { channel: 'upload' });
  await clock.run(bridge.syncLogNow(null));
  if (!link || !payment) throw new Error('The company lacks its link or its payment.');

  const chosen = ensureDir(join(host.app.path('downloads'), 'chosen'));
  host.dialogs.chooseFolder = async () => chosen;
  host.dialogs.saveFile = async () => join(chosen, 'saved');
  // Hundreds of pages are made here, and the browser takes a third of a second for each.
  host.printToPdf = async () => pdf;

  const period = { from: '2026-06-01', to: '2026-06-30' };
  const statement = { managedClientId: mcId, format: 'csv', ...period, rangeLabel: 'June', transactions };
  const sound = {
    ...period,
    id: mcId,
    ids: [mcId],
    transferId,
    transactions,
    invoiceId,
    documentId: invoiceId,
    proformaId: invoiceId,
    finalId,
    linkId: link.id,
    noteId: record(note).id,
    paymentId: payment.id,
    draft: FUEL_PAYMENT,
    bill: bill.id,
    cardId: holder.state.cards[0]?.id,
    accountNumber: EUR_ACCOUNT.number,
    fromAccount: EUR_ACCOUNT.number,
    otp: PORTAL_CODE,
    change: { digest_hour: 9, muted_managed_client_ids: [] },
    request: statement,
    input: { ...statement, req: statement },
  };
  return { core, sound };
}

/** The same with a colleague's seat and the person's own account. */
export async function withPeople({ core, sound }: JunkWorld): Promise<JunkWorld> {
  await core.bridge.personalCall('open', 'EUR');
  const [personalId] = Object.keys((await core.bridge.personalState()).byMc).map(Number);
  if (!personalId) throw new Error('The personal account was not opened.');
  const seat = core.sandbox.network.directory.membership(DEMO_PEOPLE.crew, DEMO_COMPANIES.aurelia);
  const more = {
    personalId,
    companyUid: seat.companyUid,
    membershipUid: seat.uid,
    personUid: seat.personUid,
    address: 'nina@example.com',
    invited: { email: 'nina@example.com', role: 'crew', title: 'Deckhand' },
    seat: { role: 'crew', title: 'Deckhand', status: 'active', switches: [] },
  };
  return { core, sound: { ...sound, ...more } };
}

/** Each connects a bank with one card payment, and answers its managed client and its account. */
const API_BANKS = {
  async revolut(core: SignedInCore) {
    const { business, euros } = addCompanyBusiness(core);
    const card = business.addCard('Callum', 'Reid', '7730', euros);
    business.addTransaction({
      type: 'card_payment',
      card,
      legs: [{ account_id: euros.id, amount: -9, currency: 'EUR' }],
    });
    return { id: await connectRevolut(core, core.mcId, business), account: REVOLUT_IBAN };
  },
  async wise(core: SignedInCore) {
    const profile = core.sandbox.wise.addProfile(DEMO_COMPANIES.aurelia.name);
    const euros = profile.addBalance({ currency: 'EUR', value: 10_000, iban: WISE_IBAN });
    profile.addCard('Callum Reid', '7730');
    profile.addEntry(euros, { type: 'CARD', amount: -9, partner: 'Bakery' });
    const { secret, token } = core.sandbox.wise.addToken([profile]);
    const keys = { apiToken: secret, scaPrivateKeyPem: registerScaKey(token) };
    return { id: await connectWise(core, core.mcId, profile, keys), account: WISE_IBAN };
  },
};

/** The same, but its sound arguments name a further bank of the company. */
export async function withApiBank({ core, sound }: JunkWorld, kind: keyof typeof API_BANKS): Promise<JunkWorld> {
  const { id, account } = await API_BANKS[kind](core);
  const [card] = await core.clock.run(core.bridge.bankCards(id));
  const [transfer] = (await core.bridge.bankStoredTransactions(id)).transfers;
  if (!card || !transfer) throw new Error('The bank lacks its card or its payment.');
  const more = { id, cardId: card.id, transferId: String(transfer.id), accountNumber: account, fromAccount: account };
  return { core, sound: { ...sound, ...more, draft: { ...FUEL_PAYMENT, fromAccount: account } } };
}
