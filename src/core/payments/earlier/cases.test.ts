/*
 * Runs paidBefore against a table of payment histories and checks whether it refuses a new
 * payment, asks about it or lets it pass. Each row is written in a small language of papers and
 * payments, with days counted back from today and defaults for what it leaves out. The test body
 * turns the earlier payments, in their order, into documents, payment records, bank transactions
 * and links, and then hands over the draft of the new one. Papers are told apart by object
 * identity through a map that lives for one row, so the constants below can be shared among rows.
 */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { addDays, utcDay } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addLocalBank, insertRow } from '#testing/fixtures/store';
import { nameBill, recordIntent } from '../intents';
import { paidBefore } from '.';

/**
 * What a row says of a document. Fields left out get their defaults in documentOf, so a row names
 * just what its case turns on.
 */
interface Paper {
  /**
   * Null is a paper on which no number was found. Its payment then has the reference "Fuel",
   * unless the row gives words.
   */
  number: string | null;
  /** Days ago. */
  issued: number;
  /**
   * An invoice unless given. A settlement is not filed under that word: documentOf files it as a
   * payslip and adds the payroll rows that make it one.
   */
  type?: string;
  /**
   * With VAT, and 1,000 unless given. It is also what a payment of this paper comes to when the
   * payment has no amount of its own.
   */
  total?: number;
  /** Before VAT. */
  subtotal?: number;
  /**
   * Euros unless given. A payment made with this paper takes the currency over, whereas an earlier
   * one without a paper stays in euros: 454.97 euros can so stand against a paper over 2,310.20
   * lei.
   */
  currency?: string;
  /** Of a settlement without fees, the least that anybody gets of it. */
  leastPay?: number;
  /**
   * The name that is read on the paper, which need not be the payee's. In the case of the
   * expenses, the receipt is from Port Vauban while the money goes to the usual payee.
   */
  vendor?: string;
}

/** All are to one supplier, and over 1,000 euros unless given. */
interface Payment {
  /**
   * The payment's reference, and for an earlier one that reached the bank also the narrative of
   * its transaction. Without words it is the paper's number, and without that "Fuel".
   */
  words?: string;
  /** One object is one document, and a copy of it another. */
  paper?: Paper;
  /**
   * Give it where the payment differs from its paper. The deposit on a contract pays 300 of a
   * paper over 1,000, and the rest of F-0811 pays 18,150 of 27,830.
   */
  amount?: number;
  /**
   * Overrides the paper's currency. The card in krónur needs it, as its payment of 42,317 ISK has
   * no paper from which to take one.
   */
  currency?: string;
}

/**
 * A payment that was made or begun before the new one. Several fields take effect on one path
 * alone: isReady and isRequest are read where "by" is missing, and what is to be matched is read
 * where the payment was not left ready.
 */
interface Earlier extends Payment {
  /** Days ago. */
  paid: number;
  /** By this app unless given. */
  by?: 'hand' | 'card';
  /**
   * Leaves the record as recordIntent made it, with no transaction at the bank and no link to a
   * paper. A row that also gives matched or unmatched papers would have them ignored.
   */
  isReady?: true;
  /** It paid a request in To Pay, which has no paper. */
  isRequest?: true;
  /** What it was matched to later. */
  matched?: Paper;
  /** What somebody has yet to match it to. */
  unmatched?: Paper[];
  /** The account that the payee had then. */
  to?: string;
  /** Who got it, with an account of their own. */
  payee?: string;
  /** By which its bank exchanged it. */
  rate?: number;
  /**
   * In the payment's own currency, and part of its amount. In the Wise case 1,375.47 less 4.37 is
   * 1,371.10, which at 1.0943 gives 1,500.40 dollars, the very total of the invoice.
   */
  fee?: number;
}

/**
 * Makes a new object on each call, and so a new document. Two calls with equal values are an
 * invoice and its second scan or reminder; for the same document on both sides of a row, use one
 * constant twice.
 */
function paper(number: string | null, issued: number, more: Partial<Paper> = {}): Paper {
  return { number, issued, ...more };
}

/**
 * Some rows write this name differently, as "SUPPLIES HARBOUR" or "HARBOUR SUPPLIES", to have the
 * same supplier under another account. A change here has to keep these recognisable.
 */
const PAYEE = 'The Harbour Supplies Ltd';
/**
 * Set through "to", which changes the account on the bank's transaction and leaves the payee's
 * name as it is.
 */
const FORMER_ACCOUNT = 'MT84MALT011000012345MTLCAST001S';
/**
 * Every payee that a row names gets this one account. Two different names within a row would
 * therefore share it.
 */
const OTHER_ACCOUNT = 'FR1420041010050500013M02606';

/**
 * Shared by both sides of many rows, where it is one and the same document. Its total is the
 * default of 1,000, as is the amount of a payment in mere words, so the two agree in sum without
 * saying so.
 */
const INVOICE = paper('RB-1001', 40);
/**
 * The same number and day as INVOICE, but 1,000 before VAT and 1,200 with it. Its correction
 * without VAT asks for 1,000, which is this subtotal and not this total.
 */
const WITH_VAT = paper('RB-1001', 40, { total: 1200, subtotal: 1000 });
/**
 * Its day is five days before that of INVOICE. In the row where it follows the invoice, it is the
 * filing that comes later, since the new payment's paper is filed last.
 */
const PROFORMA = paper('PF-9', 45, { type: 'proforma' });
/**
 * The sum of INVOICE over 1,000 and of RB-1002 over 2,400, which the row on a statement of paid
 * invoices relies on. Change one of the three only with the others.
 */
const STATEMENT = paper(null, 12, { type: 'statement', total: 3400 });
/**
 * Has no leastPay, so its payroll row states fees. INVOICE, over the same 1,000, is then asked
 * about after it.
 */
const SETTLEMENT = paper('QZS-1', 12, { type: 'settlement' });
/**
 * Three bills with one number and one sum, as for instalments of a policy, so nothing but their
 * days tells them apart. The names stand for the order; the real months depend on the day of the
 * run.
 */
const [MAY, JUNE, JULY] = [63, 33, 2].map((issued) => paper('POL-4711', issued));
/**
 * The totals are 963, 933 and 902, so here the sum tells the bills apart as well. After the first
 * two are paid, the third passes, while a paper with this number over 933 is asked about as a
 * reminder of the second.
 */
const [FUEL_MAY, FUEL_JUNE, FUEL_JULY] = [63, 33, 2].map((issued) => paper('K-40017', issued, { total: 900 + issued }));

/**
 * The words are those of the test's title. "paid" means that the new payment may go ahead without
 * a question, not that something was paid before.
 */
type Case = [expected: 'refused' | 'asked' | 'paid', name: string, earlier: Earlier[], now: Payment];

// Many rows come in pairs that differ in little, and show where a rule ends. An invoice number
// 896/26 that returns as 896/26-1 over another sum is asked about, whereas 2026-11 after 2026-1
// passes. A payment of 310 days ago is ignored for an invoice 40 days old and asked about for one
// of 320 days. When a rule changes, look for the partner of a failing row before changing what it
// expects. Earlier payments that are made with a map are listed oldest first, like most of those
// written out.
test.each<Case>([
  [
    'refused',
    'what was begun without its paper',
    [{ paid: 1, words: 'Inv RB 1001', isReady: true }],
    { paper: INVOICE },
  ],
  ['refused', 'what was begun with its paper', [{ paid: 1, paper: INVOICE, isReady: true }], { words: 'Inv RB 1001' }],

  ['asked', 'an invoice again', [{ paid: 30, paper: INVOICE }], { paper: INVOICE }],
  [
    'asked',
    'an invoice that comes again under the next number, over the very sum',
    [{ paid: 8, paper: paper('896/26', 20, { total: 22_750.4 }) }],
    { paper: paper('912/26', 5, { total: 22_750.4 }) },
  ],
  [
    'asked',
    'a monthly fee that is billed again within days',
    [92, 62, 32].map((issued) => ({ paid: issued - 3, paper: paper(`RB-${issued}`, issued) })),
    { paper: paper('RB-1001', 25) },
  ],
  ...['896/26-A', '896/26 bis', '896/26R', '896/26-1'].map(
    (number): Case => [
      'asked',
      `an invoice that comes again as ${number}, over another sum`,
      [{ paid: 8, paper: paper('896/26', 40) }],
      { paper: paper(number, 5, { total: 1100 }) },
    ],
  ),
  [
    'asked',
    'an invoice whose number is typed again four weeks after somebody paid it by hand',
    [{ paid: 28, by: 'hand', words: 'thanks', matched: INVOICE }],
    { words: 'RB-1001' },
  ],
  [
    'asked',
    'a reminder of an invoice whose extras bear its number, too, and were paid',
    [
      { paid: 38, paper: paper('896/26', 40) },
      { paid: 28, paper: paper('896/26-1', 30, { total: 140 }) },
    ],
    { paper: paper('896/26', 2) },
  ],
  [
    'asked',
    'the whole invoice after two deposits that were typed with its number',
    [60, 30].map((paid) => ({ paid, words: 'RB-1001', amount: 300 })),
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'the customer’s number, typed again a day after its last bill was paid',
    [86, 56, 26].map((issued) => ({ paid: issued - 25, paper: paper('K-40017', issued) })),
    { words: 'K-40017' },
  ],
  [
    'asked',
    'a reminder of what was typed, and matched later',
    [{ paid: 20, words: 'RB-1001', matched: INVOICE }],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'what a card paid under another name, though the price has no cents',
    [{ paid: 5, by: 'card', words: 'Purchase', payee: 'OMV 4471', amount: 23_450 }],
    { paper: paper('RB-1001', 6, { total: 23_450 }) },
  ],
  [
    'asked',
    'its reminder, dearer by a fee',
    [{ paid: 30, paper: INVOICE }],
    { paper: paper('RB-1001', 2, { total: 1040 }) },
  ],
  [
    'asked',
    'a reminder that was read as “other”',
    [{ paid: 30, paper: INVOICE }],
    { paper: paper('RB-1001', 2, { type: 'other', total: 1040 }) },
  ],
  [
    'asked',
    'a reminder of a monthly fee that was paid',
    [
      { paid: 61, paper: paper('RB-1000', 63) },
      { paid: 31, paper: paper('RB-1001', 33) },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'its correction without VAT, under a number of its own',
    [{ paid: 30, paper: WITH_VAT }],
    { paper: paper('RB-1044', 12) },
  ],
  [
    'asked',
    'an invoice of which the correction with less VAT was paid',
    [{ paid: 5, paper: paper('RB-1044', 12, { total: 1100, subtotal: 1000 }) }],
    { paper: WITH_VAT },
  ],
  ['asked', 'a photograph without its number', [{ paid: 30, paper: INVOICE }], { paper: paper(null, 40) }],
  ['asked', 'the invoice of a pro forma, weeks later', [{ paid: 44, paper: PROFORMA }], { paper: paper('RB-1001', 2) }],
  [
    'asked',
    'one of several such invoices',
    [
      { paid: 60, paper: paper('PF-8', 61, { type: 'proforma' }) },
      { paid: 44, paper: PROFORMA },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  ['asked', 'a pro forma that came after its invoice', [{ paid: 30, paper: INVOICE }], { paper: PROFORMA }],
  [
    'asked',
    'what was paid in other words since its invoice',
    [{ paid: 5, by: 'hand', words: 'thanks, 12.06.' }],
    { paper: paper('RB-1001', 8) },
  ],
  [
    'asked',
    'what was paid by hand before its invoice came',
    [{ paid: 40, by: 'hand', words: 'thanks' }],
    { paper: paper('RB-1001', 20) },
  ],
  [
    'asked',
    'the invoice of a payment request that was paid',
    [{ paid: 5, words: 'Berth in June', isRequest: true }],
    { paper: paper('RB-1001', 6) },
  ],
  [
    'asked',
    'the whole after a deposit on a payment request',
    [{ paid: 5, words: 'Berth in June QZ-1A2B3C', amount: 300, isRequest: true }],
    { paper: paper('RB-1001', 3) },
  ],
  [
    'asked',
    'a deposit to another account, of which the bank writes the name in its own way',
    [{ paid: 5, by: 'hand', words: 'thanks', payee: 'SUPPLIES HARBOUR', amount: 300 }],
    { paper: paper('RB-1001', 6) },
  ],
  [
    'asked',
    'what another got in the invoice’s name',
    [{ paid: 5, by: 'hand', words: 'Berth, 1001', payee: 'Port Vauban' }],
    { paper: paper('RB-1001', 6) },
  ],
  [
    'asked',
    'what this app sent another in the invoice’s name',
    [{ paid: 5, words: 'RB 1001', payee: 'Port Vauban' }],
    { paper: paper('RB-1001', 6) },
  ],
  [
    'asked',
    'what went through a card terminal',
    [{ paid: 5, by: 'hand', words: 'Purchase', payee: 'SUMUP *QUAY 4', amount: 640.27 }],
    { paper: paper('RB-1001', 6, { total: 640.27 }) },
  ],
  [
    'asked',
    'what a card in euros paid in lei, under another name',
    [{ paid: 5, by: 'card', words: 'Purchase', payee: 'OMV 4471', amount: 454.97, rate: 5.077697 }],
    { paper: paper('RB-1001', 6, { total: 2310.2, currency: 'RON' }) },
  ],
  [
    'asked',
    'euros that a card in krónur paid, by a rate of few digits',
    [{ paid: 5, by: 'card', words: 'Purchase', payee: 'OMV 4471', amount: 42_317, currency: 'ISK', rate: 0.006829 }],
    { paper: paper('RB-1001', 6, { total: 289 }) },
  ],
  [
    'asked',
    'dollars that a card paid at a rate much dearer than the day’s',
    [{ paid: 5, by: 'card', words: 'Purchase', payee: 'OMV 4471', amount: 482.97, rate: 1.02 }],
    { paper: paper('RB-1001', 6, { total: 492.63, currency: 'USD' }) },
  ],
  [
    'paid',
    'dollars, of which another got the same number of lei',
    [{ paid: 5, by: 'card', words: 'Purchase', payee: 'OMV 4471', amount: 43.84, rate: 5.038093 }],
    { paper: paper('RB-1001', 6, { total: 220.87, currency: 'USD' }) },
  ],
  [
    'asked',
    'what Wise exchanged for another payee, after its fee',
    [{ paid: 5, by: 'hand', words: 'Fuel', payee: 'Port Vauban', amount: 1375.47, fee: 4.37, rate: 1.0943 }],
    { paper: paper('RB-1001', 6, { total: 1500.4, currency: 'USD' }) },
  ],
  [
    'asked',
    'what another got from dollars in the invoice’s name',
    [{ paid: 5, by: 'hand', words: 'Berth, 1001', payee: 'Port Vauban', amount: 1090, currency: 'USD' }],
    { paper: paper('RB-1001', 6) },
  ],
  [
    'asked',
    'what a card had paid under another name, days before its invoice was written',
    [{ paid: 11, by: 'card', words: 'Purchase', payee: 'OMV 4471', amount: 640.27 }],
    { paper: paper('RB-1001', 6, { total: 640.27 }) },
  ],
  [
    'asked',
    'a month’s fuel that was bought by card',
    [610, 250, 250, 500].map((amount, week) => ({ paid: 43 - 7 * week, by: 'card', words: 'Purchase', amount })),
    { paper: paper('RB-1001', 19) },
  ],
  [
    'asked',
    'crowns through a card terminal, of which a price in tens is no round sum',
    [{ paid: 5, by: 'hand', words: 'Purchase', payee: 'SUMUP *QUAY 4', amount: 3490, currency: 'NOK' }],
    { paper: paper('RB-1001', 6, { total: 3490, currency: 'NOK' }) },
  ],
  [
    'asked',
    'the same in krónur',
    [{ paid: 5, by: 'hand', words: 'Purchase', payee: 'SUMUP *QUAY 4', amount: 48_890, currency: 'ISK' }],
    { paper: paper('RB-1001', 6, { total: 48_890, currency: 'ISK' }) },
  ],
  [
    'asked',
    'the same in dinars, which have thousandths',
    [{ paid: 5, by: 'hand', words: 'Purchase', payee: 'SUMUP *QUAY 4', amount: 640.275, currency: 'TND' }],
    { paper: paper('RB-1001', 6, { total: 640.275, currency: 'TND' }) },
  ],
  [
    'asked',
    'what went through an agent who names the supplier',
    [{ paid: 5, by: 'hand', words: 'for HARBOUR SUPPLIES', payee: 'Yacht Agents' }],
    { paper: paper('RB-1001', 6) },
  ],
  ['asked', 'an invoice of a statement that was paid', [{ paid: 10, paper: STATEMENT }], { paper: INVOICE }],
  [
    'asked',
    'a statement of invoices that were paid',
    [
      { paid: 5, paper: INVOICE },
      { paid: 5, by: 'hand', amount: 2400, matched: paper('RB-1002', 30, { total: 2400 }) },
    ],
    { paper: STATEMENT },
  ],
  ['asked', 'a payroll company’s invoice of a paid settlement', [{ paid: 9, paper: SETTLEMENT }], { paper: INVOICE }],
  [
    'asked',
    'a settlement of which the payroll company’s invoice was paid',
    [{ paid: 9, paper: paper('CP-6', 10) }],
    { paper: SETTLEMENT },
  ],
  [
    'asked',
    'the whole after a deposit on a contract',
    [{ paid: 30, paper: paper(null, 60, { type: 'contract' }), amount: 300 }],
    { paper: paper('RB-1001', 5) },
  ],
  ['asked', 'another scan, with a misread number', [{ paid: 30, paper: INVOICE }], { paper: paper('RB-1OO1', 40) }],
  ['asked', 'another scan, with a part of the number', [{ paid: 30, paper: INVOICE }], { paper: paper('1001', 40) }],
  ['asked', 'another scan, with a misread digit', [{ paid: 30, paper: INVOICE }], { paper: paper('RB-1007', 40) }],
  [
    'asked',
    'another scan, under the trading name',
    [{ paid: 30, paper: paper('RB-1001', 40, { vendor: 'Port Vauban' }), payee: 'Port Vauban' }],
    { paper: INVOICE },
  ],
  [
    'asked',
    'what went to the payee’s former account',
    [{ paid: 5, by: 'hand', words: 'thanks', to: FORMER_ACCOUNT }],
    { paper: paper('RB-1001', 8) },
  ],
  [
    'asked',
    'the whole after an old instalment',
    [{ paid: 230, by: 'hand', words: 'RB-1001, first half', amount: 500 }],
    { paper: paper('RB-1001', 235) },
  ],
  [
    'asked',
    'the whole after a part in other words',
    [{ paid: 20, by: 'hand', words: 'Deposit', amount: 300 }],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'the whole after a deposit on a pro forma, and another invoice',
    [
      { paid: 44, paper: paper('PF-9', 45, { type: 'proforma', total: 300 }) },
      { paid: 20, paper: paper('HP-1', 22, { total: 80 }) },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'the whole after a deposit, and a small invoice',
    [
      { paid: 44, by: 'hand', words: 'Deposit', amount: 300 },
      { paid: 20, paper: paper('HP-1', 22, { total: 80 }) },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'a refund that was begun before the weekend',
    [{ paid: 3, words: 'Charter refund', isReady: true }],
    { words: 'Mr Smith' },
  ],
  [
    'asked',
    'a refund that was paid by hand',
    [{ paid: 3, by: 'hand', words: 'Charter refund' }],
    { words: 'Mr Smith' },
  ],
  [
    'asked',
    'the second invoice of one transfer',
    [{ paid: 30, by: 'hand', words: 'RB-1001, RB-1002', amount: 2000, matched: paper('RB-1002', 40) }],
    { paper: INVOICE },
  ],
  [
    'asked',
    'what was matched to another invoice',
    [{ paid: 30, by: 'hand', words: 'RB-1001', matched: paper('RB-1002', 40) }],
    { paper: INVOICE },
  ],
  [
    'asked',
    'the whole after both halves',
    [
      { paid: 31, by: 'hand', words: 'RB-1001', amount: 500 },
      { paid: 30, by: 'hand', words: 'RB-1001', amount: 500 },
    ],
    { paper: INVOICE },
  ],
  [
    'asked',
    'an invoice without its paper again, to a payee who is paid every week',
    [
      { paid: 20, words: 'RB-0999' },
      { paid: 13, words: 'RB-1000' },
      { paid: 6, words: 'RB-1001' },
    ],
    { words: 'RB-1001' },
  ],
  [
    'asked',
    'a refund again, to a payee who is paid every day',
    [
      { paid: 3, words: 'Deposit', amount: 410 },
      { paid: 2, words: 'Provisions', amount: 1210 },
      { paid: 1, words: 'Charter refund' },
    ],
    { words: 'Charter refund' },
  ],
  [
    'asked',
    'a refund for the third time in a week',
    [
      { paid: 2, words: 'Charter refund' },
      { paid: 1, words: 'Charter refund' },
    ],
    { words: 'Charter refund' },
  ],
  [
    'asked',
    'a rent twice in a month',
    [
      { paid: 61, words: 'Berth 12' },
      { paid: 31, words: 'Berth 12' },
      { paid: 4, words: 'Berth 12' },
    ],
    { words: 'Berth 12' },
  ],

  [
    'refused',
    'a rent of which the last is still under way',
    [
      { paid: 91, words: 'Berth 12' },
      { paid: 61, words: 'Berth 12' },
      { paid: 31, words: 'Berth 12', isReady: true },
    ],
    { words: 'Berth 12' },
  ],
  [
    'asked',
    'an invoice after whose day its sum was paid, as in every month',
    [91, 61, 31].map((paid) => ({ paid, by: 'hand', words: 'thanks' })),
    { paper: paper('RB-1001', 35) },
  ],
  [
    'asked',
    'what was begun to another account of the payee',
    [{ paid: 1, words: 'Inv RB 1001', isReady: true, payee: 'HARBOUR SUPPLIES' }],
    { paper: INVOICE },
  ],
  [
    'asked',
    'the whole after a part to a former account that names it, and another invoice',
    [
      { paid: 40, by: 'hand', words: 'RB-1001, first half', amount: 500, to: FORMER_ACCOUNT },
      { paid: 20, paper: paper('HP-1', 22, { total: 800 }) },
    ],
    { paper: paper('RB-1001', 45) },
  ],
  [
    'asked',
    'the whole after a deposit since the last invoice',
    [
      { paid: 44, paper: paper('HP-1', 45, { total: 800 }) },
      { paid: 20, by: 'hand', words: 'Deposit', amount: 300 },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'the whole after a deposit, on a day on which more is paid',
    [
      { paid: 20, by: 'hand', words: 'Deposit', amount: 300 },
      { paid: 0, paper: paper('HP-1', 2, { total: 800 }) },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'asked',
    'what a part was paid of, though a later invoice was paid since',
    [
      { paid: 20, by: 'hand', words: 'On account', amount: 300 },
      { paid: 10, paper: paper('HP-1', 15, { total: 800 }) },
    ],
    { paper: paper('RB-1001', 30) },
  ],
  [
    'asked',
    'what several invoices were paid with at once, though a later one was paid since',
    [
      { paid: 20, by: 'hand', words: 'Invoices 05/2026', amount: 3000 },
      { paid: 10, paper: paper('HP-1', 15, { total: 800 }) },
    ],
    { paper: paper('RB-1001', 30) },
  ],
  [
    'asked',
    'what several invoices were paid with at once, where their month looks like the number of another',
    [{ paid: 10, by: 'hand', words: 'Invoices 05/2026', amount: 3000 }],
    { paper: paper('12/2026', 30) },
  ],
  [
    'asked',
    'one of several that were paid at once in the name of the first',
    [{ paid: 10, by: 'hand', words: 'RB-1001', amount: 3000, unmatched: [paper('RB-1001', 31)] }],
    { paper: paper('RB-1002', 30) },
  ],
  [
    'asked',
    'one of several that were paid at once, of which another was matched',
    [{ paid: 10, by: 'hand', words: 'thanks', amount: 3000, matched: paper('RB-1001', 31) }],
    { paper: paper('RB-1002', 30) },
  ],
  [
    'asked',
    'one of several that were paid at once, where an older invoice had been paid with the same sum',
    [
      { paid: 50, paper: paper('RB-0990', 60, { total: 3000 }) },
      { paid: 10, by: 'hand', words: 'thanks', amount: 3000 },
    ],
    { paper: paper('RB-1002', 30) },
  ],
  [
    'asked',
    'one of several that were paid at once under the customer’s number, though a later one was paid since',
    [
      { paid: 20, by: 'hand', words: 'Customer 40017', amount: 3000 },
      { paid: 10, paper: paper('HP-1', 15, { total: 800 }) },
    ],
    { paper: paper('RB-1001', 30) },
  ],
  [
    'asked',
    'a rent that a standing order had paid before its invoice came, weeks ago',
    [86, 56, 26].map((paid) => ({ paid, by: 'hand', words: 'Berth 12' })),
    { paper: paper('RB-1001', 23) },
  ],
  [
    'asked',
    'what another got, of which only a part is for an invoice of theirs',
    [
      {
        ...{ paid: 5, by: 'hand', words: 'Purchase', payee: 'Port Vauban', amount: 640.27 },
        matched: paper('PV-7', 7, { total: 300, vendor: 'Port Vauban' }),
      },
    ],
    { paper: paper('RB-1001', 6, { total: 640.27 }) },
  ],

  [
    'paid',
    'the eleventh invoice of a year after its first',
    [{ paid: 30, paper: paper('2026-1', 40) }],
    { paper: paper('2026-11', 5, { total: 1100 }) },
  ],
  [
    'paid',
    'the second stage of a refit',
    [{ paid: 18, paper: paper('118/26', 23, { total: 32_750 }) }],
    { paper: paper('131/26', 2, { total: 32_750 }) },
  ],
  [
    'paid',
    'the third stage of a refit that is all billed under one number',
    [
      { paid: 50, paper: paper('118', 60, { total: 9000 }) },
      { paid: 20, paper: paper('118-1', 30, { total: 6400 }) },
    ],
    { paper: paper('118-2', 2, { total: 7300 }) },
  ],
  [
    'paid',
    'the rest of an invoice, which comes to the sum of another',
    [{ paid: 8, paper: paper('F-0764', 11, { total: 18_150 }) }],
    { paper: paper('F-0811', 6, { total: 27_830 }), amount: 18_150 },
  ],
  [
    'paid',
    'the third weekly invoice of one sum',
    [16, 9].map((issued) => ({ paid: issued - 3, paper: paper(`HP-${issued}`, issued, { total: 332.65 }) })),
    { paper: paper('RB-1001', 2, { total: 332.65 }) },
  ],
  [
    'paid',
    'a port agent’s clearance, which has one price and comes at odd times',
    [54, 46, 20].map((issued) => ({ paid: issued - 3, paper: paper(`${300 - issued}/26`, issued, { total: 287.5 }) })),
    { paper: paper('292/26', 8, { total: 287.5 }) },
  ],
  [
    'paid',
    'the next of two tickets of one price',
    [{ paid: 5, paper: paper('4411', 6, { type: 'receipt', total: 332.65 }) }],
    { paper: paper('4412', 6, { type: 'receipt', total: 332.65 }) },
  ],
  [
    'paid',
    'expenses of somebody who has got a salary',
    [{ paid: 5, words: 'Salary in May', amount: 3000 }],
    { words: 'Expenses', paper: paper('0917', 12, { type: 'receipt', total: 86.4, vendor: 'Port Vauban' }) },
  ],
  [
    'paid',
    'a rent',
    [
      { paid: 61, words: 'Berth 12' },
      { paid: 31, by: 'hand', words: 'Berth 12' },
    ],
    { words: 'Berth 12' },
  ],
  [
    'paid',
    'a policy in instalments',
    [
      { paid: 61, paper: MAY },
      { paid: 31, by: 'hand', words: 'POL-4711', matched: JUNE },
    ],
    { paper: JULY },
  ],
  [
    'paid',
    'fuel under the customer’s number',
    [
      { paid: 61, paper: FUEL_MAY },
      { paid: 31, paper: FUEL_JUNE },
    ],
    { paper: FUEL_JULY },
  ],
  [
    'paid',
    'the same after a bill that was paid late',
    [
      { paid: 40, paper: FUEL_MAY },
      { paid: 4, paper: FUEL_JUNE },
    ],
    { paper: FUEL_JULY },
  ],
  [
    'asked',
    'a reminder of the last such bill',
    [
      { paid: 61, paper: FUEL_MAY },
      { paid: 31, paper: FUEL_JUNE },
    ],
    { paper: paper('K-40017', 18, { total: 933 }) },
  ],
  [
    'paid',
    'a subscription of which one month was never matched',
    [
      { paid: 91, paper: paper('S-1', 95) },
      { paid: 61, by: 'hand', words: 'Satellite' },
      { paid: 31, paper: paper('S-3', 35) },
    ],
    { paper: paper('S-4', 4) },
  ],
  [
    'paid',
    'an invoice after others that were matched to payments in mere words',
    [60, 30].map((paid) => ({
      paid,
      words: 'Ropes',
      amount: 640,
      matched: paper(`HP-${paid}`, paid + 3, { total: 640 }),
    })),
    { paper: paper('RB-1001', 2) },
  ],
  [
    'paid',
    'an invoice that was there before what was paid in mere words for another',
    [{ paid: 10, by: 'hand', words: 'On account', amount: 300, matched: paper('HP-1', 15, { total: 300 }) }],
    { paper: paper('RB-1001', 30) },
  ],
  [
    'paid',
    'the next month’s statement',
    [61, 31].map((paid) => ({ paid, paper: paper(null, paid + 3, { type: 'statement', total: 600 + paid }) })),
    { paper: paper(null, 4, { type: 'statement' }) },
  ],
  [
    'paid',
    'the next month’s settlement, sooner than usual',
    [
      { paid: 49, paper: paper('QZS-8', 62, { type: 'settlement' }) },
      { paid: 18, by: 'hand', words: 'Crew', matched: paper('QZS-9', 32, { type: 'settlement' }) },
    ],
    { paper: paper('QZS-10', 1, { type: 'settlement' }) },
  ],
  [
    'paid',
    'a payroll company’s fee, which its settlements leave out',
    [{ paid: 9, paper: paper('QZS-8', 12, { type: 'settlement', total: 4500, leastPay: 1500 }) }],
    { paper: paper('CP-6', 8, { total: 1150 }) },
  ],
  [
    'asked',
    'its invoice of one person’s pay and the fee',
    [{ paid: 9, paper: paper('QZS-8', 12, { type: 'settlement', total: 4500, leastPay: 1500 }) }],
    { paper: paper('CP-6', 8, { total: 1650 }) },
  ],
  ['paid', 'a weekly wage', [21, 14, 7].map((paid) => ({ paid, words: 'Cleaning' })), { words: 'Cleaning' }],
  [
    'paid',
    'an invoice of the very sum that another got for theirs',
    [
      {
        ...{ paid: 5, by: 'hand', words: 'Purchase', payee: 'Port Vauban', amount: 640.27 },
        matched: paper('PV-7', 7, { total: 640.27, vendor: 'Port Vauban' }),
      },
    ],
    { paper: paper('RB-1001', 6, { total: 640.27 }) },
  ],
  [
    'paid',
    'an invoice of the very sum that another got before its day',
    [{ paid: 9, by: 'hand', words: 'Purchase', payee: 'Port Vauban', amount: 640.27 }],
    { paper: paper('RB-1001', 6, { total: 640.27 }) },
  ],
  ['paid', 'an invoice of a sum that was paid a year ago', [{ paid: 310, words: 'Ropes' }], { paper: INVOICE }],
  [
    'asked',
    'an invoice that has waited since then',
    [{ paid: 310, by: 'hand', words: 'Ropes' }],
    { paper: paper('RB-1001', 320) },
  ],
  [
    'paid',
    'a settlement after what was paid in mere words, or to somebody else',
    [
      { paid: 9, words: 'Visas', amount: 300 },
      { paid: 5, words: 'Purchase', payee: 'Port Vauban', amount: 1040.27 },
    ],
    { paper: { ...SETTLEMENT, total: 1040.27 } },
  ],
  [
    'paid',
    'a round sum that somebody else got, too',
    [{ paid: 5, by: 'hand', words: 'Expenses', payee: 'Luka Peric' }],
    { paper: paper('RB-1001', 6) },
  ],
  [
    'paid',
    'the next invoice after one that was never matched, which its payment names',
    [{ paid: 5, by: 'hand', words: 'Invoice RB-1001', amount: 730 }],
    { paper: paper('RB-1002', 2) },
  ],
  [
    'paid',
    'an invoice that was there before what is of another’s sum, and has yet to be matched to that',
    [
      {
        ...{ paid: 5, by: 'hand', words: 'Customer 40017', amount: 1730 },
        unmatched: [paper('RB-1002', 8, { total: 1730 })],
      },
    ],
    { paper: paper('RB-1001', 8) },
  ],
  [
    'paid',
    'an invoice after what is of a smaller one’s sum, and has yet to be matched to that',
    [{ paid: 5, by: 'hand', words: 'thanks', amount: 640, unmatched: [paper('RB-1002', 12, { total: 640 })] }],
    { paper: paper('RB-1001', 8) },
  ],
  [
    'paid',
    'one that is dearer than what another invoice leaves of a transfer',
    [{ paid: 5, by: 'hand', words: 'thanks', amount: 3000, matched: paper('RB-1002', 31, { total: 2400 }) }],
    { paper: paper('RB-1001', 8) },
  ],
  [
    'paid',
    'an invoice beside two that one transfer names and has paid whole',
    [
      {
        ...{ paid: 5, by: 'hand', words: 'RB-1001, RB-1002', amount: 2730 },
        unmatched: [paper('RB-1001', 8), paper('RB-1002', 8, { total: 1730 })],
      },
    ],
    { paper: paper('RB-1003', 8) },
  ],
  [
    'paid',
    'a monthly fee just before whose invoice somebody has paid the last one',
    [86, 56, 26].map((paid, nth) => ({ paid, by: 'hand', words: `Invoice RB-099${nth}` })),
    { paper: paper('RB-1001', 23) },
  ],
  [
    'paid',
    'a payment request after another',
    [{ paid: 5, words: 'Berth in June QZ-1A2B3C', amount: 300, isRequest: true }],
    { words: 'Tender QZ-4D5E6F', paper: paper(null, 0) },
  ],
  [
    'paid',
    'a pro forma after what other papers asked for',
    [
      { paid: 30, paper: INVOICE },
      { paid: 20, by: 'hand', words: 'thanks', amount: 640, matched: paper('HP-1', 22, { total: 640 }) },
      { paid: 10, paper: paper('PF-8', 11, { type: 'proforma', total: 300 }) },
    ],
    { paper: paper('PF-9', 2, { type: 'proforma', total: 700 }) },
  ],
  [
    'paid',
    'a monthly fee on which the supplier charges no VAT any more',
    [
      { paid: 61, paper: paper('RB-0977', 63, { total: 1200, subtotal: 1000 }) },
      { paid: 31, paper: paper('RB-0990', 33, { total: 1200, subtotal: 1000 }) },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'paid',
    'a monthly fee of which only the first invoice had VAT',
    [
      { paid: 61, paper: paper('RB-0977', 63, { total: 1200, subtotal: 1000 }) },
      { paid: 31, paper: paper('RB-0990', 33) },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  [
    'paid',
    'two invoices of one day',
    [{ paid: 5, paper: paper('RB-1001', 6) }],
    { paper: paper('RB-1002', 6, { total: 640 }) },
  ],
  [
    'paid',
    'an invoice after small purchases by card',
    [{ paid: 6, by: 'card', words: 'Purchase', amount: 86.3 }],
    { paper: INVOICE },
  ],
  ['paid', 'another ticket', [{ paid: 0, by: 'hand', words: 'Ticket 4411' }], { words: 'Ticket 4412' }],
  ['paid', 'this week’s provisions', [{ paid: 7, paper: paper('HP-1', 9) }], { paper: paper('HP-2', 2) }],
  [
    'paid',
    'this week’s provisions, under the customer’s number',
    [{ paid: 7, by: 'hand', words: 'Customer 40017', matched: paper('HP-1', 9) }],
    { words: 'Customer 40017', paper: paper('HP-2', 2) },
  ],
  [
    'paid',
    'this week’s, after last week’s pro forma and invoice',
    [{ paid: 8, paper: paper('PF-1', 9, { type: 'proforma' }), matched: paper('HP-1', 8) }],
    { paper: paper('HP-2', 2) },
  ],
])('%s: %s', async (expected, _name, earlier, now) => {
  // Awaited before anything else, as all that follows writes to or reads from the core's store.
  await startOfflineCore();
  const mcId = addLocalBank();
  // Counted from the current day in UTC, so the rows do not age. But the ends of months fall
  // between other payments on each run, and a new row has to hold on whichever day of the month it
  // is run.
  const day = (ago: number) => addDays(utcDay(), -ago);
  // One table, for the day on which the payments in foreign currency were made. By it, 1,090
  // dollars are about 1,002.76 euros, near the 1,000 of the invoice they are held against. A rate
  // of 1.02 on a card is much dearer than this one.
  keepRates({ latest: null, tables: { [day(5)]: { USD: '1.087' } } });
  // Created for each row. The shared constants thus get new documents in every case, and no id is
  // carried over from the row before.
  const documents = new Map<Paper, number>();
  // Files a paper when it is first needed and gives the same id from then on. Null for no paper,
  // which is also what a draft holds as its sourceInvoiceId then.
  const documentOf = (of: Paper | undefined) => {
    if (!of) return null;
    // Defaults replace what is undefined and not what is null, so a number of null stays null and
    // the document is filed without one.
    const { number: invoice_number, issued, type = 'invoice', total = 1000, subtotal = null, currency = 'EUR' } = of;
    const asked = { total, subtotal, currency, vendor_name: of.vendor ?? PAYEE };
    const known = documents.get(of);
    if (known) return known;
    // The document alone does not say that it is a settlement; the row inserted below, which
    // points to it, does.
    const document_type = type === 'settlement' ? 'payslip' : type;
    const id = addDocument(mcId, { invoice_number, document_type, ...asked, issue_date: day(issued) });
    // The document's id serves as the run's id as well, so that two settlements of a row belong to
    // different runs although their period and provider are the same.
    const settlement = { managed_client_id: mcId, run_id: id, provider_id: 1, period: '2026-05', document_id: id };
    const { leastPay } = of;
    // False for every other type, which skips the payslip below. Fees are in cents, so a
    // settlement states 150.00 of them, or none if the row gives a leastPay.
    const settlement_id =
      type === 'settlement' && insertRow('payroll_settlements', { ...settlement, fees_cents: leastPay ? 0 : 15_000 });
    // A payslip is added where the least pay matters. With 1,500 of it and no fees in a settlement
    // of 4,500, the payroll company's invoice over 1,150 passes as a mere fee, while one over
    // 1,650 could hold a person's pay and is asked about.
    if (settlement_id && leastPay) {
      const payslip = { managed_client_id: mcId, run_id: id, contract_id: 1, period: '2026-05', settlement_id };
      // From whole units to cents: 1,500 becomes 150,000.
      insertRow('payroll_payslips', { ...payslip, net_cents: leastPay * 100 });
    }
    // Kept before the id is returned, so that a payment, its match and the new draft can all point
    // to one document.
    documents.set(of, id);
    return id;
  };
  // Serves earlier payments and the new one alike. INVOICE alone gives the reference RB-1001 and
  // 1,000 euros; words alone give those words, 1,000 euros and no document. The defaults read the
  // paper, which is why it is unpacked first.
  const draftOf = ({ paper: of, words = of?.number ?? 'Fuel', amount = of?.total ?? 1000, ...payment }: Payment) => {
    const { currency = of?.currency ?? 'EUR' } = payment;
    const sum = { amount, currency };
    // The fixture comes first, so that the fields after it win. What they leave out stays, above
    // all the beneficiary's IBAN, which is thus the usual account of the payee. Asking for the
    // document files it, if that has not happened yet.
    return { ...FUEL_PAYMENT, beneficiaryName: PAYEE, ...sum, reference: words, sourceInvoiceId: documentOf(of) };
  };
  // In the order of the row, which decides the order of ids for payments and papers alike. It need
  // not be the order of the days.
  for (const [index, payment] of earlier.entries()) {
    // Name and account change together here, unlike with "to". Without a payee this is undefined,
    // which spreads to nothing and leaves the draft as it was.
    const theirs = payment.payee && { beneficiaryName: payment.payee, beneficiaryIban: OTHER_ACCOUNT };
    const draft = { ...draftOf(payment), ...theirs };
    // One key for the whole payment: it goes to recordIntent, names the bill of a request, and is
    // both the transfer's id on the record and the key of the bank's transaction. That is how the
    // record and the transaction are known to be one payment and not two.
    const key = `payment-${index}`;
    // Payments by hand or by card skip this, so the app has no record of them and they are known
    // from the bank's transaction alone.
    if (!payment.by) {
      const { id } = recordIntent(mcId, draft, key);
      // recordIntent is given no day, so the record is moved back afterwards. Without this, every
      // payment by the app would seem to have been begun today.
      sql('UPDATE outgoing_payments SET created_at = ? WHERE id = ?').run(`${day(payment.paid)} 09:00:00`, id);
      // Ties the record to a bill in To Pay instead of a document, as a request has no paper.
      if (payment.isRequest) nameBill(id, key);
      // Ends the payment here, still under way: the steps that would execute it, list it at the
      // bank and link its paper are left out.
      if (payment.isReady) continue;
      // The transfer's id has to equal the key that addPayment gets below. Otherwise the payment
      // would count once as the app's record and once more as a stranger's transaction.
      sql("UPDATE outgoing_payments SET status = 'executed', bank_transfer_id = ? WHERE id = ?").run(key, id);
    }
    const { reference: narrative, beneficiaryIban } = draft;
    // What the bank lists may differ from what the draft says: a former account appears on the
    // transaction, while the draft keeps the present one.
    const transfer = { partnerName: draft.beneficiaryName, partnerAccount: payment.to ?? beneficiaryIban };
    // A purchase by card has a merchant and the card's last digits in place of a partner, and no
    // account at all. So it cannot be recognised by an IBAN, not even when it went to the usual
    // payee.
    const payee =
      payment.by === 'card' ? { partnerName: null, merchant: draft.beneficiaryName, cardLast4: '4411' } : transfer;
    const { currency } = draft;
    // The rate leads from the amount to the paper's currency: 454.97 euros at 5.077697 are
    // 2,310.20 lei. Null means that nothing was exchanged.
    const { paid, rate = null } = payment;
    const fee = payment.fee ? { amount: payment.fee, currency } : null;
    // Some banks call a purchase abroad an exchange.
    const isExchange = rate !== null && payment.by === 'card';
    // The sign and status are left to the fixture. The narrative is the draft's reference, so the
    // bank's text and the app's record carry the same words.
    addPayment(mcId, key, draft.amount, { currency, date: day(paid), narrative, rate, fee, isExchange, ...payee });
    // Both links may exist at once, as where one payment has a pro forma and was later matched to
    // the invoice, too. For a payment by hand or card, this link is all that ties it to a paper.
    for (const id of [draft.sourceInvoiceId, documentOf(payment.matched)]) if (id) linkDocument(id, key);
    // Files these papers and links them to nothing, so the store holds an open invoice that may
    // explain the payment. It happens before the new payment's own paper is filed.
    payment.unmatched?.forEach(documentOf);
  }
  // The new draft is built last, after the whole history is in place. Its paper is filed now
  // unless an earlier payment shares the object, in which case the draft points to the document
  // that was already paid.
  const verdict = paidBefore({ ...draftOf(now), mcId });
  // A verdict with a refusal stops the payment, and any other verdict is a question to the person.
  // For "paid" the result must be exactly null, so undefined would fail the case as well.
  expect(verdict && ('refusal' in verdict ? 'refused' : 'asked')).toBe(expected === 'paid' ? null : expected);
});
