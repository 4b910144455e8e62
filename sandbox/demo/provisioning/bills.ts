/** Bills that wait in To Pay, one for each way in which a bill can belong to an order, or to none. */

import type { Bill, NewBill } from '#sandbox/network/bills/bills';
import { addDays } from '#shared/days';
import { record, text } from '#shared/values';
import { DEMO_COMPANIES } from '../people';
import type { VendorName } from './catalogue';
import { daysAgo, type Goods, timeOn, type Yacht } from './yacht';

/**
 * Whatever is given beyond these three fields goes to the new bill as it is, and replaces a
 * default of the same name, such as the source.
 */
interface NewInvoice extends Partial<NewBill> {
  number: string;
  /**
   * In cents, so 6_200 stands for 62.00.
   */
  minor: number;
  currency?: string;
}

/**
 * Takes the payee from the stored supplier, so that a bill names the same account as the vendor of
 * its order. The vendors must be in the books before any bill is made.
 */
function payeeOf(yacht: Yacht, vendor: VendorName): NonNullable<NewBill['payee']> {
  const { name, iban, country } = record(yacht.as('captain').find('prov.supplier', yacht.vendor(vendor))?.body);
  return { name: text(name), iban: text(iban), country: text(country) };
}

/** Read, and waiting for a decision. */
function arrive(yacht: Yacht, { number, minor, currency = 'EUR', ...more }: NewInvoice): Bill {
  const books = yacht.as('captain');
  const issue_date = books.today();
  // A bill issued on 5 March falls due on 4 April.
  const dates = { issue_date, due: addDays(issue_date, 30) };
  const money = { amount: String(minor), currency, invoice_number: number, ...dates };
  const bill = yacht.network.bills.create(
    books.company.uid,
    { source: { channel: 'mail', mail: { from: 'accounts@suppliers.example', trust: 'accepted' } }, money, ...more },
    null,
  );
  // A bill made by arrive ends in to_review, so a caller that wants another state has to move it
  // on from there.
  yacht.network.bills.move(bill, 'read', 'to_review', null);
  return bill;
}

/**
 * The days count back from today to the order, and the goods come two days later. With 12, the
 * order is approved twelve days ago and received ten days ago at 10, inside the window from 9 to
 * 11. The estimate and the payee are answered too, so that the caller can write a matching bill.
 */
function delivered(yacht: Yacht, days: number, vendor: VendorName, goods: Goods, receipt?: object) {
  const dept = vendor === 'market' ? 'galley' : 'deck';
  const deliver = { from: timeOn(daysAgo(days - 2), 9), to: timeOn(daysAgo(days - 2), 11), place: 'quay' };
  const order = yacht.on(daysAgo(days), 9, () => yacht.approve(yacht.draft(dept, vendor, goods, { deliver })));
  yacht.on(daysAgo(days - 2), 10, () => yacht.as('captain').receive(order, { ...receipt }));
  return { order, est: yacht.as('captain').order(order).body.est_minor, payee: payeeOf(yacht, vendor) };
}

function billsOfOrders(yacht: Yacht): void {
  const exact = delivered(yacht, 12, 'chandler', { 'Boat wash': 6, 'Teak cleaner': 3 });
  const above = delivered(yacht, 11, 'market', { 'Olive oil': 8, Linguine: 10 });
  // Thousandths of a unit: 4 kg came of the 8 kg of coffee on the first line. The bill below still
  // asks for the whole estimate.
  const short = { lines: [{ n: 1, outcome: 'short', received_milli: 4000 }] };
  const credited = delivered(yacht, 10, 'market', { 'Coffee beans': 8, 'Rice, Carnaroli': 6 }, short);
  const proposed = delivered(yacht, 9, 'chandler', { 'Fender covers': 6, Chamois: 10 });
  const customs = { name: 'Valletta Customs Brokers Ltd', iban: 'MT02HRBR22013000000040018990417', country: 'MT' };
  // Five days ago is later than the last of the four deliveries, which came seven days ago.
  yacht.on(daysAgo(5), 10, () => {
    const budget = { order: exact.order, link: 'exact' };
    arrive(yacht, { number: 'KM-5131', minor: exact.est, payee: exact.payee, budget });
    // €94.00 more than the order's estimate.
    arrive(yacht, { number: 'MVP-6702', minor: above.est + 9_400, payee: above.payee, budget: { order: above.order } });
    const full = { minor: credited.est, payee: credited.payee, budget: { order: credited.order } };
    arrive(yacht, { number: 'MVP-6709', ...full });
    // Carries no budget, so only the payee and the amount point to the order.
    arrive(yacht, { number: 'KM-5138', minor: proposed.est, payee: proposed.payee });
    const duty = { order: exact.order, landed: 'duty' };
    // The broker is not the order's vendor; the bill is tied to the order as the duty on its
    // goods.
    arrive(yacht, { number: 'VCB-0417', minor: 6_200, payee: customs, budget: duty });
  });
}

/** Invoices that the market issued on the service: one that it took back, and one that it was paid for already. */
function mirroredInvoices(yacht: Yacht): void {
  const { uid: issuer_uid, name } = DEMO_COMPANIES.supplier;
  // The company's name comes after the spread and replaces the one on the supplier record.
  const payee = { ...payeeOf(yacht, 'market'), name, tolvik_uid: issuer_uid };
  const source = { channel: 'mirror' };
  yacht.on(daysAgo(4), 11, () => {
    const at = yacht.network.nowIso();
    // The time is read once, so that the mirror and the withdrawal below bear the same moment.
    const mirror = (issuer_status: string) => ({ issuer_uid, issuer_status, at });
    arrive(yacht, { number: 'MVP-6715', minor: 48_250, payee, source, mirror: mirror('paid') });
    const cancelled = {
      payee,
      source,
      mirror: mirror('canceled'),
      withdrawn: { by: 'Tolvik', why: 'issuer_canceled', at },
    };
    const bill = arrive(yacht, { number: 'MVP-6716', minor: 22_400, ...cancelled });
    // Needed because arrive has left the bill in to_review; the withdrawn details alone do not
    // move it.
    yacht.network.bills.move(bill, 'issuer_canceled', 'withdrawn', null);
  });
}

function otherBills(yacht: Yacht): void {
  yacht.on(daysAgo(3), 12, () => {
    // Has an account number and a BIC in place of an IBAN. The bill itself is for 1,860.00 in
    // dollars.
    const radio = {
      name: 'Gulfstream Marine Electronics Inc.',
      account_number: '4400128876',
      bic: 'GSMEUS33',
      country: 'US',
    };
    arrive(yacht, { number: 'GME-20188', minor: 186_000, currency: 'USD', payee: radio });
    const advances = { name: `${DEMO_COMPANIES.aurelia.name} APA`, iban: 'MT54TLVK22010000000000041498360' };
    arrive(yacht, {
      number: 'APA-REPAY',
      minor: 14_300,
      kind: 'apa_repay',
      payee: advances,
      // It stays in the company.
      budget: { category: 'Internal transfer', funding: 'apa' },
    });
  });
  const diver = { name: 'Cap Ferrat Diving', iban: 'FR5230417006120008840117352', country: 'FR' };
  const hull = yacht.on(daysAgo(2), 9, () => arrive(yacht, { number: 'CFD-118', minor: 64_000, payee: diver }));
  // Stands outside yacht.on, so the bill arrived two days ago but its payee was added just now. It
  // is set before the approval, so that the bill already carries it then.
  hull.payeeAddedAt = yacht.network.nowIso();
  yacht.approveBill(hull);
}

export function seedOrderBills(yacht: Yacht): void {
  billsOfOrders(yacht);
  mirroredInvoices(yacht);
  otherBills(yacht);
}
