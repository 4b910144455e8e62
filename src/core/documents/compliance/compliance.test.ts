/*
 * Judges payments against their linked documents in an offline core whose clock the tests move by
 * hand. The rule cases store payments, documents and links, then recompute at once and compare a
 * string of status and rule. The cases about timing link through the bridge, which leaves the
 * recomputation to a timer, so they advance the clock before they read. A positive amount given to
 * `addPayment` is money going out, a negative one money coming in, and the rules for refunds,
 * advances and funding depend on that.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import { upsertApa } from '#core/budget/store/tables';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { transaction } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { FISCAL_RULES_VERSION } from '#core/vat/versions';
import { nextTurn } from '#shared/async';
import { range } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank, addLocalBank } from '#testing/fixtures/store';
import { linkDocument, unlinkAllForInvoice } from '../links';
import type { DocumentColumns } from '../rows';
import {
  recomputeCompliance,
  recomputeComplianceInTurns,
  scheduleComplianceRecompute,
  setComplianceOverride,
} from './index';
import { complianceExceptions, getTxnCompliance, missingDocItems } from './reports';

let core: OfflineCore;
let mcId: number;
beforeEach(async () => {
  core = await startOfflineCore();
  mcId = addBank();
});

/**
 * Recomputes the whole bank on each call, so a status reflects whatever was stored just before. A
 * decision without a rule, such as a plain `missing`, leaves a trailing space that `trim` removes.
 */
function judged(transferId: string): string {
  recomputeCompliance(mcId);
  const { status, detail } = getTxnCompliance(mcId, transferId);
  return [status, detail?.rule].join(' ').trim();
}

/**
 * An invalid verdict is waived for a slip from outside VAT only if every flag on it is one that
 * concerns EU invoices. A second flag of another kind would keep these documents invalid.
 */
const WITHOUT_NUMBER = { fiscal_verdict: 'invalid', fiscal_flags: '["supplier-tax-number"]' } as const;

// The tolerance on 100 is 0.5: a total of 99.5 leaves exactly that and passes, while 99.4 leaves
// 0.6. A link without an allocated amount counts for no more than the payment, so 5000 is cut to
// 100. Two documents of 60 still add up to 120, which is above 100.5. The supplier's country goes
// before the currency, which counts only where no country is known.
test.each<[expected: string, documents: DocumentColumns[]]>([
  ['complete', [{ total: 99.6 }]],
  ['complete', [{ total: 99.5 }]],
  ['complete', [{ total: 5000 }]],
  ['complete', [{ document_type: 'payslip', fiscal_verdict: 'invalid' }]],
  ['partial under-covered', [{ total: 99.4 }]],
  ['partial proforma-only', [{ document_type: 'proforma' }]],
  ['unverified over-covered', [{ total: 60 }, { total: 60 }]],
  ['unverified fiscal-unverified', [{ document_type: 'proforma' }, { fiscal_flags: '["not-read"]' }]],
  ['unverified fiscal-review', [{ fiscal_verdict: 'review' }]],
  ['unverified ai-discrepancy', [{ ai_discrepancies: '[{"severity":"high"}]' }]],
  ['missing', [{ fiscal_verdict: 'invalid' }, { document_type: 'credit_note' }]],
  ['missing', [{ ...WITHOUT_NUMBER, supplier_country: 'MC' }]],
  ['complete', [{ ...WITHOUT_NUMBER, supplier_country: 'AG' }]],
  ['complete', [{ ...WITHOUT_NUMBER, currency: 'XCD' }]],
])('a payment of 100 is %s with %j', (expected, documents) => {
  addPayment(mcId, 't');
  for (const columns of documents) linkDocument(addDocument(mcId, columns), 't');
  expect(judged('t')).toBe(expected);
});

// The fee is taken off what must be covered: 80.61 less 0.61 leaves 80. The tolerance is 0.5% of
// the full payment, about 0.40, so without the deduction a document of 80 would fall 0.61 short.
// One of 79 is short by 1 even so.
test('a payment to which the bank has added its fee needs no paper for that, but one for the rest', () => {
  addPayment(mcId, 't', 80.61, { fee: { amount: 0.61, currency: 'EUR' } });
  linkDocument(addDocument(mcId, { total: 80 }), 't');
  expect(judged('t')).toBe('complete');
  addPayment(mcId, 'less', 80.61, { fee: { amount: 0.61, currency: 'EUR' } });
  linkDocument(addDocument(mcId, { total: 79 }), 'less');
  expect(judged('less')).toBe('partial under-covered');
});

// Each payment is fully covered by its own share. But the shares are summed per document, 80 + 40
// = 120, and an excess marks every link of that document as failed, which is checked before
// coverage.
test('a document allocated beyond its total unsettles every payment it covers', () => {
  const id = addDocument(mcId);
  linkDocument(id, addPayment(mcId, 'a', 80), { allocatedAmount: 80 });
  linkDocument(id, addPayment(mcId, 'b', 40), { allocatedAmount: 40 });
  expect(['a', 'b'].map(judged)).toEqual(['unverified verification-failed', 'unverified verification-failed']);
});

// Allocations in another currency than the document's are left out of the sum that finds
// over-allocation, as 110 dollars cannot be compared with a total in euros. The payment itself is
// covered by the allocated 110, in its own currency.
test('more dollars than the document asks in euros are not too many', () => {
  const allocated = { allocatedAmount: 110, allocatedCurrency: 'USD' };
  linkDocument(addDocument(mcId), addPayment(mcId, 'dollars', 110, { currency: 'USD' }), allocated);
  expect(judged('dollars')).toBe('complete');
});

// These documents name no supplier country and their currency is one with VAT, so only the
// merchant's country on the bank record can place the shop outside VAT.
test('a slip in euros from Saint-Barthélemy documents its payment, as the bank tells where the shop is', () => {
  linkDocument(addDocument(mcId, WITHOUT_NUMBER), addPayment(mcId, 'there', 100, { merchantCountry: 'BL' }));
  linkDocument(addDocument(mcId, WITHOUT_NUMBER), addPayment(mcId, 'in Antibes', 100, { merchantCountry: 'FR' }));
  expect(['there', 'in Antibes'].map(judged)).toEqual(['complete', 'missing']);
});

test('own money needs no document, and a name that normalises to nothing exempts nobody', async () => {
  saveWalletAccounts(addLocalBank('Sister Ltd'), [walletAccount({ number: 'MT84 MALT 0110' })]);
  await core.bridge.ownFundsAdd(mcId, { namePattern: 'J. Smith Holdings', kind: 'shareholder' });
  // Names are matched with `includes`, which is true of an empty pattern for any name. Were this
  // one kept, `supplier` below would come out as exempt.
  await core.bridge.ownFundsAdd(mcId, { namePattern: '1234' });
  addPayment(mcId, 'owner', 100, { partnerName: 'MR J SMITH HOLDINGS LTD' });
  addPayment(mcId, 'sister', 100, { partnerAccount: 'mt84malt0110' });
  // Only a category set by hand can turn a payment to a sister company into a trade that needs an
  // invoice. The same category from `ai` or `cache` leaves it intra-group.
  for (const [key, source] of [
    ['loan', 'ai'],
    ['advance', 'cache'],
    ['fee', 'manual'],
  ] as const) {
    setCategory(mcId, addPayment(mcId, key, 100, { partnerAccount: 'mt84malt0110' }), 'Agency & management', source);
  }
  addPayment(mcId, 'supplier');
  addPayment(mcId, 'pocket', 100, { sameProfile: true, partnerName: 'Savings (own account)' });
  // This Mac doesn't have the company that it came from.
  setCategory(mcId, addPayment(mcId, 'funding', -75_000, { partnerName: 'Halcyon' }), 'Owner funding', 'ai');
  expect(['funding', 'pocket', 'owner', 'sister', 'loan', 'advance', 'fee', 'supplier'].map(judged)).toEqual([
    'exempt_own_funds Owner funding',
    'exempt_own_funds internal',
    'exempt_own_funds shareholder',
    'exempt_own_funds intra-group',
    'exempt_own_funds intra-group',
    'exempt_own_funds intra-group',
    'missing',
    'missing',
  ]);
  expect(getTxnCompliance(mcId, 'sister').detail?.peerClientLabel).toBe('Sister Ltd');
});

test('statuses and labels can be asked for from a day on', async () => {
  for (const date of ['2026-05-31', '2026-06-01'])
    await core.bridge.invoiceLink(addDocument(mcId, { invoice_number: date }), addPayment(mcId, date, 100, { date }));
  // The links have only started the timer of 500 ms, which has to run out before the statuses are
  // stored.
  await core.clock.advance(500);
  expect(Object.keys(await core.bridge.complianceSummaries(mcId, '2026-06-01'))).toEqual(['2026-06-01']);
  expect(await core.bridge.complianceDocLabels(mcId, '2026-06-01')).toEqual({ '2026-06-01': 'Invoice 2026-06-01' });
});

// Each link cancels the waiting timer and starts it anew, so both are handled in one run. The
// second run finds the same status and the same detail for both payments, and a row is written
// only if one of them differs.
test('a burst of links recomputes once, and a second run writes nothing', async () => {
  const checked = { fiscal_checked_at: '2026-06-15 10:00:00', fiscal_rules_version: FISCAL_RULES_VERSION };
  for (const id of ['a', 'b'])
    await core.bridge.invoiceLink(addDocument(mcId, { invoice_number: id, ...checked }), addPayment(mcId, id));
  await core.clock.advance(500);
  expect(core.events('complianceChanged')).toHaveLength(1);
  expect(await core.bridge.complianceDocLabels(mcId)).toEqual({ a: 'Invoice a', b: 'Invoice b' });
  expect(await core.bridge.complianceRecompute(mcId)).toEqual({
    changed: 0,
    summary: { byStatus: { complete: { count: 2 } }, total: 2 },
  });
});

// The links come 10 ms apart for 1000 ms, twice the delay. A timer that did not restart with each
// link would fire halfway through and report more than once.
test('a hundred links over a second share one VAT pass', async () => {
  for (const index of range(100)) {
    await core.bridge.invoiceLink(addDocument(mcId), addPayment(mcId, `t-${index}`));
    await core.clock.advance(10);
  }
  await core.clock.advance(1000);
  expect(core.events('vatProgress').filter(([{ phase }]) => phase === 'done')).toHaveLength(1);
  expect(core.events('complianceChanged')).toHaveLength(1);
});

test('what a charterer gets back wants no invoice', () => {
  setCategory(mcId, addPayment(mcId, 't'), 'Charter & revenue', 'structural');
  expect(judged('t')).toBe('not_required charterers-money');
});

test('a charterer’s advance is no sale, and wants no invoice, unless it may be a fee', async () => {
  // Sums are in minor units, so 2,500,000 stands for the 25,000 euros received below. A higher
  // revision replaces what was noted before.
  const noted = (rev: number, received: object[]) =>
    upsertApa(mcId, 'qz:apa:june', rev, { period: 'qz:period:june', currency: 'EUR', received });
  const receive = (id: string, amount: number, category = 'Charter & revenue') => {
    addPayment(mcId, id, -amount, { date: '2026-06-12', narrative: 'AUR-0014' });
    setCategory(mcId, id, category, 'ai');
  };
  noted(1, [{ minor: 2_500_000, on: '2026-06-10' }]);
  receive('advance', 25_000);
  receive('withFee', 85_000);
  // An equal sum under another category does not compete for the advance. `instalment`, further
  // down, has the same category and does.
  receive('toItsAccount', 25_000, 'Internal transfer');
  expect(['advance', 'withFee'].map(judged)).toEqual(['not_required charterers-money', 'missing']);
  expect(await core.bridge.vatLineAnswers(mcId)).toMatchObject({
    advance: { label: 'Outside VAT · APA' },
    withFee: { label: 'Sale · invoice needed' },
  });

  // Any active link switches off the advance rule, and the payment is then judged by its
  // documents. The link is removed again so that the next steps test the category and the noted
  // sum alone.
  const invoice = addDocument(mcId, { total: 25_000 });
  linkDocument(invoice, 'advance');
  expect(judged('advance')).toBe('complete');
  unlinkAllForInvoice(invoice);

  setCategory(mcId, 'advance', 'Refunds', 'manual');
  expect(judged('advance')).toBe('missing');
  setCategory(mcId, 'advance', 'Charter & revenue', 'manual');
  noted(2, []);
  expect(judged('advance')).toBe('missing');

  // One noted sum now fits two payments of 25,000. Neither can be told to be the advance, so both
  // want an invoice.
  noted(3, [{ minor: 2_500_000, on: '2026-06-10' }]);
  receive('instalment', 25_000);
  expect(['advance', 'instalment'].map(judged)).toEqual(['missing', 'missing']);
});

// At 1.10 the 22,000 dollars are worth 20,000 euros, so 19,800 passes as the advance less what the
// bank kept. 22,000 euros match only the bare number and are a sale. With 19,900 there are two
// candidates, and the first loses its exemption.
test('a charterer’s dollars are their advance also where the bank turned them into euros', () => {
  keepRates({ latest: null, tables: { '2026-06-12': { USD: '1.10' } } });
  const received = [{ minor: 2_200_000, on: '2026-06-12' }];
  upsertApa(mcId, 'qz:apa:june', 1, { period: 'qz:period:june', currency: 'USD', received });
  const receive = (id: string, amount: number) => {
    setCategory(mcId, addPayment(mcId, id, -amount, { date: '2026-06-13' }), 'Charter & revenue', 'ai');
  };
  receive('lessTheBanksShare', 19_800);
  receive('fee', 22_000);
  expect(['lessTheBanksShare', 'fee'].map(judged)).toEqual(['not_required charterers-money', 'missing']);
  receive('asMuch', 19_900);
  expect(judged('lessTheBanksShare')).toBe('missing');

  // Where dollars came as such, a client's euros of like worth are a sale.
  setCategory(mcId, 'asMuch', 'Refunds', 'ai');
  expect(judged('lessTheBanksShare')).toBe('not_required charterers-money');
  // At 25 dollars short of the noted sum this still counts as the advance, and it goes before a
  // payment in euros.
  addPayment(mcId, 'lessAFee', -21_975, { date: '2026-06-12', currency: 'USD' });
  setCategory(mcId, 'lessAFee', 'Charter & revenue', 'ai');
  expect(judged('lessTheBanksShare')).toBe('missing');
});

test('a transfer that waits in Wise for its money wants no invoice yet', () => {
  addPayment(mcId, 't', 100, { state: 'INCOMING_PAYMENT_WAITING' });
  expect(judged('t')).toBe('not_required unfunded');
  // The same id overwrites the stored record, so the payment leaves the waiting state and is
  // judged like any other.
  addPayment(mcId, 't', 100, { state: 'OUTGOING_PAYMENT_SENT' });
  expect(judged('t')).toBe('missing');
});

// A recomputation skips rows whose status was set by hand. Handing one back with null recomputes
// at once, which is why the answer already holds the new status.
test('a status set by hand stays until it is handed back', async () => {
  await core.bridge.complianceOverride(mcId, addPayment(mcId, 't'), 'exempt_fee');
  expect(judged('t')).toBe('exempt_fee manual');
  expect(await core.bridge.complianceOverride(mcId, 't', null)).toMatchObject({ status: 'missing', source: 'auto' });
  await expect(core.bridge.complianceOverride(mcId, 'gone', 'exempt_fee')).rejects.toThrow('was not changed');
});

test('a recomputation in turns stores nothing over what was decided while it ran', async () => {
  // With more rows than the 1000 of one step, the run has to pause between steps, and the changes
  // below can fall into such a pause.
  transaction(() => range(1500).map((index) => addPayment(mcId, `t-${index}`)));
  const statusOf = (transferId: string) => getTxnCompliance(mcId, transferId).status;

  const first = recomputeComplianceInTurns(mcId);
  await nextTurn();
  // An override does not count as a run at once, so the run in turns goes on and stores the other
  // rows. Its update passes over rows set by hand, which keeps `t-0`.
  setComplianceOverride(mcId, 't-0', 'exempt_fee');
  await first;
  expect(['t-0', 't-1499'].map(statusOf)).toEqual(['exempt_fee', 'missing']);

  const late = addPayment(mcId, 'late');
  const second = recomputeComplianceInTurns(mcId);
  await nextTurn();
  linkDocument(addDocument(mcId), late, { role: 'proforma' });
  // This run at once leaves a new mark for the bank. The run in turns sees it before it stores and
  // drops its result, which was read before the link existed and would put `missing` over
  // `partial`.
  recomputeCompliance(mcId);
  await second;
  expect(statusOf(late)).toBe('partial');
});

// At seven days the payment is asked about, at six it is not yet. The exceptions of the period
// list both. A card payment lacks a receipt, the other an invoice.
test('a payment without a document is asked about after some days, and is an exception of its period at once', () => {
  addPayment(mcId, 'week', 30, { date: '2026-06-08', walletKind: 'card' });
  addPayment(mcId, 'fresh', 40, { date: '2026-06-09' });
  recomputeCompliance(mcId);
  expect(missingDocItems()).toMatchObject([{ transferId: 'week', amount: -30, isCard: true, ageDays: 7 }]);
  expect(complianceExceptions(mcId, '2026-06-01', '2026-06-30').map(({ reason }) => reason)).toEqual([
    'missing: invoice',
    'missing: receipt',
  ]);
});

test('a transfer from a sister company is exempt once that company’s accounts arrive, whichever came first', async () => {
  const { clock } = core;
  const [aurora, holding] = [
    addBank('Aurora', { tolvik_uid: randomUUID() }),
    addBank('Holding', { tolvik_uid: randomUUID() }),
  ];
  upsertTransactions(aurora, [bankTransaction({ id: 'funding', partnerAccount: '43107456' })]);
  scheduleComplianceRecompute(aurora);
  await clock.advance(SECOND_MS);
  expect(getTxnCompliance(aurora, 'funding').status).toBe('missing');

  saveWalletAccounts(holding, [walletAccount({ number: '43107456' })]);
  scheduleComplianceRecompute(holding);
  // Two delays of 500 ms follow each other here: the run for `holding` notices the new account and
  // only then schedules one for `aurora`, for which nobody asked.
  await clock.advance(2 * SECOND_MS);
  expect(getTxnCompliance(aurora, 'funding').status).toBe('exempt_own_funds');
});

// A credit note counts only for money that comes in. 80 pounds at 0.8 make 100 euros, 1.5 less
// than was paid and more than the tolerance of about 0.51, so `totalAsPaid` has to allow for more
// than the plain rate. 60 dollars at 1.25 make 48 euros, far too little for 100.
test('a refund is documented by its credit note, and an invoice in another currency by the rate of the day', () => {
  linkDocument(addDocument(mcId, { document_type: 'credit_note' }), addPayment(mcId, 'refund', -100));
  keepRates({ latest: '2026-06-10', tables: { '2026-06-10': { USD: '1.25', GBP: '0.8' } } });
  linkDocument(addDocument(mcId, { currency: 'GBP', total: 80 }), addPayment(mcId, 'pounds', 101.5));
  linkDocument(addDocument(mcId, { currency: 'USD', total: 60 }), addPayment(mcId, 'dollars', 100));
  expect(['refund', 'pounds', 'dollars'].map(judged)).toEqual(['complete', 'complete', 'partial under-covered']);
});
