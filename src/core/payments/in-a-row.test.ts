/** An office pays its bills and salaries together, and the portal allows 120 requests an hour. */
import { beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { BUYERS, SUPPLIERS } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { range } from '#shared/collections';
import { localDay, MINUTE_MS, SECOND_MS, utcDay } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { approvedBill, FROM_BANK, startPaying } from '#testing/fixtures/paying';
import { hire } from '#testing/fixtures/payroll';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import type { SignedInCore } from '#testing/sign-in';

/**
 * There are fifteen names, one for each index from 0 to 14 that the tests pass to `payee`. A
 * sixteenth payee would need another name here, or it would be called "undefined Marine Ltd".
 */
const NAMES = 'Adler Bianchi Costa Duval Ebner Ferri Gatt Huber Ivanov Jansen Kovac Lopez Moreau Novak Olsen'.split(
  ' ',
);

/**
 * Each test puts its own core here before it pays, since `payInSheet` and `payBill` take it from
 * here and not as an argument.
 */
let core: SignedInCore;
let readOpening: typeof import('#pages/payments/sheet/form/opening').readOpening;

beforeAll(async () => {
  // The proxy looks up `core.bridge` at each access. The page code is loaded once, before any core
  // exists, and still reaches the core of whichever test is running.
  const bridge = new Proxy({}, { get: (_target, name) => Reflect.get(core.bridge, name) });
  Object.assign(globalThis, { quendrill: bridge as Bridge });
  ({ readOpening } = await import('#pages/payments/sheet/form/opening'));
});

/**
 * Puts together a German IBAN with valid check digits. The bank code and account are followed by
 * 131400, which is DE in digits and two zeros, and the remainder by 97 is taken from 98. Index 0
 * gives account 370400445320130000, remainder 14 and so DE84370400445320130000. The number has 24
 * digits, too many for an exact `number`, hence BigInt.
 */
function germanIban(index: number): string {
  const account = `37040044${532_013_000 + index}`.padEnd(18, '0');
  return `DE${String(98n - (BigInt(`${account}131400`) % 97n)).padStart(2, '0')}${account}`;
}

/** What the payment sheet does from its opening to "Sent", at the pace of somebody who reads what it shows. */
async function payInSheet(draft: PaymentDraft, resumeKey?: string): Promise<void> {
  // The three pauses add up to 70 seconds a payment, so fifteen of them take 17.5 minutes of the
  // clock in pauses alone.
  const { bridge, clock, mcId } = core;
  const ask = <Answer>(call: Promise<Answer>) => clock.run(call);
  const { payMc, seed } = await ask(readOpening(mcId, { draft, resumeKey, locked: Boolean(resumeKey) }));
  // The account comes from the opened sheet and replaces whatever the draft says.
  const payment = { ...draft, fromAccount: seed.fromAccount };
  await ask(bridge.paymentBeneficiaryLookup(payMc, draft.beneficiaryIban ?? ''));
  expect(await ask(bridge.paymentProblem(payMc, payment, resumeKey))).toBeNull();
  await ask(bridge.bankIsLoggedIn(payMc));
  await ask(bridge.paymentUnreadBanks(mcId));
  await clock.advance(30 * SECOND_MS);
  const first = await ask(bridge.paymentExecute(payMc, payment, { idempotencyKey: resumeKey }));
  if (first.status !== 'needs_verification') throw new Error(JSON.stringify(first));
  await clock.advance(20 * SECOND_MS);
  // The second call carries the key that the first one returned. A salary comes without a
  // `resumeKey`, so this is the only key that ties the confirmed call to the payment already
  // begun.
  const { idempotencyKey } = first;
  const verificationToken = await ask(bridge.bankCardChallengeConfirm(payMc, first.challenge, PORTAL_CODE));
  const sent = await ask(bridge.paymentExecute(payMc, payment, { idempotencyKey, verificationToken }));
  expect(sent.status).toBe('executed');
  await clock.advance(20 * SECOND_MS);
}

/** Each goes to an account that the bank was never asked about. */
function payee(index: number) {
  return { name: `${NAMES[index]} Marine Ltd`, iban: germanIban(index) };
}

async function payBill(facts: SampleFacts): Promise<void> {
  // `facts` is spread last, so a test can replace the buyer or the date as well as add a number, a
  // total or a vendor.
  const { id } = await approvedBill(core, { buyer: BUYERS.aurelia, date: localDay(), ...facts });
  const ordered = await core.clock.run(core.bridge.billPay(core.mcId, id, FROM_BANK));
  if (!ordered.ok || !ordered.payment) throw new Error(JSON.stringify(ordered));
  await payInSheet(ordered.payment, ordered.payment.idempotencyKey);
}

test('fifteen bills with their documents go out within an hour that began with the sign-in', async () => {
  const started = await startPaying({ jobs: true });
  core = started.core;
  for (const index of range(15)) {
    // The spread of `payee(index)` has to follow the supplier's, as it replaces the name and the
    // IBAN that all fifteen bills would otherwise share.
    const vendor = { ...SUPPLIERS.chandler, ...payee(index), vatId: null };
    await payBill({ vendor, number: `ZZ-${index}`, total: 1000 + index });
  }
  expect(started.sent()).toHaveLength(15);
  expect(core.sandbox.requests('PATCH /attachments')).toHaveLength(15);
});

test('so do fifteen salaries, and of more it is known before that they have to wait', async () => {
  const started = await startPaying();
  core = started.core;
  const { bridge, clock, mcId } = core;
  const crew = range(15).map((index) => ({ employeeName: payee(index).name, employeeIban: payee(index).iban }));
  const { payslips } = await hire(core, ...crew);
  expect(await bridge.paymentRoom(mcId, 15)).toBeNull();
  // Asked before anything is paid: of 25 payments 15 fit at once, and the next can go at a time
  // between 11:00 and 11:09.
  expect(await bridge.paymentRoom(mcId, 25)).toEqual({ atOnce: 15, nextAt: expect.stringMatching(/T11:0\d:00/) });
  for (const { id } of payslips) {
    await bridge.payrollPayslipIssue(mcId, id);
    await payInSheet((await bridge.payrollPayslipPayDraft(mcId, id)).draft);
  }
  expect(started.sent()).toHaveLength(15);

  // The count is taken before the restart. That it stays the same shows that the answer about an
  // account outlives the running app.
  const asked = core.sandbox.requests('beneficiary-bank').length;
  await core.restart();
  await clock.run(core.bridge.paymentBeneficiaryLookup(mcId, payee(0).iban));
  expect(core.sandbox.requests('beneficiary-bank')).toHaveLength(asked);
});

test('what was paid in a row is read once, and what others pay on the phone meanwhile is asked about', async () => {
  const started = await startPaying();
  core = started.core;
  const { clock, mcId, sandbox } = core;
  for (const index of range(6)) await payBill({ number: `KM-${index}`, total: 1000 + index });
  const listed = () => sandbox.requests('/customer_accounts').length;
  // Counted right after the sixth bill. Exactly one more listing within two minutes means that one
  // reading serves the whole row of payments.
  const before = listed();
  await clock.advance(2 * MINUTE_MS);
  expect(listed()).toBe(before + 1);
  const stored = async () => (await core.bridge.bankStoredTransactions(mcId)).transfers.map(({ amount }) => amount);
  // The totals run from 1000 to 1005, so these two amounts are the first and the last bill.
  expect(await stored()).toEqual(expect.arrayContaining([-1000, -1005]));

  await clock.advance(2 * MINUTE_MS);
  const { name: partnerName, iban: partnerAccount } = SUPPLIERS.chandler;
  const row = { account: EUR_ACCOUNT.number, date: utcDay(), amount: -1500, partnerName, partnerAccount };
  // The same amount, payee and number as the bill below, but entered at the bank and not by this
  // app. The clock is not advanced in between, so the attempt to pay has to find it by itself.
  started.holder.addRows([{ ...row, narrative: 'KM-7' }]);
  await expect(payBill({ number: 'KM-7', total: 1500 })).rejects.toThrow('was paid from');

  // Whoever quits at once finds the last payment, too.
  await payBill({ number: 'KM-8', total: 1400 });
  // No pause comes before the restart, so the reading that follows a row of payments has had no
  // time of its own. The amount of 1400 occurs nowhere else in this test.
  await core.restart();
  await core.bridge.paymentReadBanks(mcId);
  await clock.advance(10 * SECOND_MS);
  expect(await stored()).toContain(-1400);
});
