/*
 * Runs the notices against a simulated core whose clock the tests move by hand, and reads what the
 * host was asked to show. Some tests call the notify functions directly; others start the schedule
 * and let minutes pass, so that the timers, the stored rows and the signed-in person's rights all
 * take part. Looking at the shown notices also empties them, so each expectation covers just the
 * time since the last look, and the order of the looks matters.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { MissingDocItem } from '#core/documents/compliance/reports';
import { rowFingerprint } from '#core/payments/approval/fingerprint';
import { paymentRow, recordIntent } from '#core/payments/intents';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { sql } from '#core/store/db';
import { setSettings } from '#core/store/settings';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { now } from '#shared/clock';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#shared/days';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { startInvoicing } from '#testing/fixtures/invoicing';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addBank, insertRow } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { notifyLifecycle, notifyMissingDocs, notifyPaymentDecisions } from './index';
import { startNotifications } from './schedule';

/** A time of Monday 15 June 2026 on the computer's own clock. */
function at(hour: number, minute = 0) {
  // Months count from 0, so 5 is June. The date is built in local time because quiet hours and day
  // keys are local too.
  return { now: new Date(2026, 5, 15, hour, minute).toISOString() };
}

/** The notices shown since the last look. */
function taken({ host }: OfflineCore): string[] {
  // `splice(0)` empties the host's own array in place, so a later look does not see the same
  // notices again.
  return host.shown.notifications.splice(0).map(({ title, body }) => `${title} | ${body}`);
}

test('only an escalation breaks the quiet hours, and every notice comes once', async () => {
  // One minute before the quiet hours end, so a single step of the clock crosses the border.
  const core = await startOfflineCore(at(6, 59));
  const invoice = { managed_client_id: 1, managed_client_label: 'Holly', invoice_number: 'A', total: 1200.4 };
  const invoices = [
    { ...invoice, id: 1, lifecycle: 'overdue_escalate', days_until_due: -20 },
    { ...invoice, id: 2, lifecycle: 'overdue_recent', days_until_due: -3 },
    { ...invoice, id: 3, lifecycle: 'due_today', days_until_due: 2 },
    { ...invoice, id: 4, lifecycle: 'overdue_escalate', days_until_due: -20, managed_client_id: 2 },
  ] as const;
  // The fourth invoice is as urgent as the first, but its bank is muted, and urgency does not
  // override that.
  setSettings({ muted_managed_client_ids: [2] });
  notifyLifecycle(invoices);
  expect(taken(core)).toEqual(['⚠️ Holly: A is 20d overdue | €1,200 — escalation needed']);
  await core.clock.advance(MINUTE_MS);
  // The escalation was logged at 6:59 and stays silent now. The plain overdue one was held back
  // without being logged, so it comes at 7:00. The third has two days left and makes no notice.
  notifyLifecycle(invoices);
  // The click must come before `taken`, which clears the array that holds the handler.
  core.host.shown.notifications[0]?.onClick?.();
  expect(taken(core)).toEqual(['Holly: A overdue | €1,200 — 3d past due']);
  await expect.poll(() => core.events('focusInvoice')).toEqual([[2]]);
});

test('many missing documents make one notice a week for the company', async () => {
  const core = await startOfflineCore(at(12));
  addBank('Holly');
  const wise = addBank('Holly · Wise', { bank_kind: 'wise' });
  const item = {
    managedClientId: wise,
    clientLabel: '',
    party: 'Chandler',
    amount: -5,
    currency: 'EUR',
    date: '',
    isCard: true,
    ageDays: 8,
  };
  // Each letter becomes the id of one payment, so "abcd" is four missing documents.
  const missing = (ids: string): MissingDocItem[] => [...ids].map((transferId) => ({ ...item, transferId }));

  notifyMissingDocs(missing('abcd'));
  // The first four are covered by the batch, which leaves "e" as a single notice.
  notifyMissingDocs(missing('abcde'));
  // Four fresh ones would make a second batch, but the company's batch key for this week is used,
  // so nothing is shown.
  notifyMissingDocs(missing('fghi'));
  expect(taken(core)).toEqual([
    expect.stringMatching(/^Holly: 4 payments need documents \| (Chandler · -€5.00 · Wise.*\n?){3}$/),
    expect.stringMatching(/^Holly: receipt missing \| Chandler · -€5.00 · 8 days ago · Wise/),
  ]);
  // From Monday the 15th to Saturday the 20th the week key goes from 2026w25 to 2026w26, and the
  // four that were not shown come as one batch.
  await core.clock.jump(5 * DAY_MS);
  notifyMissingDocs(missing('fghi'));
  expect(taken(core)).toHaveLength(1);
});

test.each([
  ['manager', 1],
  ['deckhand', 0],
] as const)('on a Mac that colleagues share, the %s hears of %s payments', async (as, count) => {
  const core = await startSignedIn({ as, companies: ['aurelia'], ...at(12) });
  addPayment(core.mcId, 't-1', 4321);
  sql("UPDATE bank_transactions SET compliance_status = 'missing', date = '2026-06-01'").run();
  startNotifications();
  // Two minutes is when the schedule takes its first look for missing documents.
  await core.clock.advance(2 * MINUTE_MS);
  expect(taken(core)).toHaveLength(count);
});

test('the digest tells once a day of the invoices that clients owe', async () => {
  const core = await startInvoicing();
  await core.sent({ due: '2026-06-16' });
  const lines = [{ name: 'Berth', amount_minor: 90_000, exempt_note: 'Outside the scope' }];
  await core.sent({ due: '2026-06-20', currency: 'GBP', lines });
  // This draft would be due on the very day of the digest. The expected "0 today" shows that it is
  // not counted.
  await core.drafted({ due: '2026-06-17' });
  core.host.shown.notifications.length = 0;
  startNotifications();
  // The clock jumps to 8:58 and then goes on by the minute, so that the runs just before the
  // digest's time and at it can be told apart.
  await core.clock.jump(new Date(2026, 5, 17, 8, 58).getTime() - now());
  await core.clock.advance(MINUTE_MS);
  expect(taken(core)).toEqual([]);
  // The read at 9:00 fails. The digest must then neither be shown nor use up its day, or the later
  // tries would stay silent.
  core.sandbox.failNext('GET /invoices', { status: 0 });
  await core.clock.advance(MINUTE_MS);
  expect(taken(core)).toEqual([]);
  // Sixty more runs follow within the hour, and one digest comes of them: the first success
  // records the day's key.
  await core.clock.advance(HOUR_MS);
  expect(taken(core)).toEqual([
    'Quendrill — daily digest (Σ €1,500 + £900 open) | Aurelia Yachting Ltd: 1 overdue · 0 today · 1 this week',
  ]);
});

test.each([
  ['owner', ['Aurelia Yachting Ltd: a payment waits for you | Marina Rossa · €1,250.00 — a colleague asks you.']],
  ['captain', []],
] as const)('of a payment that waits for a decision, the %s hears %j', async (as, notices) => {
  const core = await startSignedIn({ as, companies: ['aurelia'], ...at(12) });
  const approval_request_json = JSON.stringify({ by_person_uid: DEMO_PEOPLE.operator.uid });
  const payment = { amount: 1250, currency: 'EUR', beneficiary_name: 'Marina Rossa', status: 'awaiting_owner' };
  insertRow('outgoing_payments', { id: 1, managed_client_id: core.mcId, ...payment, approval_request_json });
  startNotifications();
  await core.clock.advance(3 * MINUTE_MS);
  expect(taken(core)).toEqual(notices);
  for (const id of [2, 3, 4, 5])
    insertRow('outgoing_payments', { id, managed_client_id: core.mcId, ...payment, approval_request_json });
  // The first payment was told of before, so the notice counts four and not five. Four is also the
  // smallest number that is put together.
  await core.clock.advance(3 * MINUTE_MS);
  expect(taken(core).map((notice) => notice.split(' | ')[0])).toEqual(notices.map(() => '4 payments wait for you'));
});

test('who decides is told once, also on a Mac that others share, and not of what was decided elsewhere', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], ...at(12) });
  const { bridge, clock, mcId, sandbox } = core;
  const request = JSON.stringify({ by_person_uid: DEMO_PEOPLE.operator.uid });
  // Records a payment that the operator asked to have approved, and fails the test at once if its
  // row is missing.
  const ask = (amount: number) => {
    const { id } = recordIntent(mcId, { ...FUEL_PAYMENT, amount }, randomUUID(), request);
    return paymentRow(id) ?? expect.unreachable();
  };
  const hear = async () => {
    await clock.advance(3 * MINUTE_MS);
    // Just the amount is kept from each notice, which is enough to tell the two payments apart.
    return taken(core).map((notice) => /€[\d,]+/.exec(notice)?.[0]);
  };
  const decided = ask(900);
  ask(800);
  const body = { decision: 'approved', fingerprint: rowFingerprint(decided) };
  const parent_id = paymentRecordIdOf(decided);
  // The approval is put on the network alone, not into the local store. The schedule has to read
  // the decisions before it tells, or the €900 would be heard of too.
  sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id, body });
  startNotifications();
  expect(await hear()).toEqual(['€800']);
  await clock.run(bridge.sessionSignOut());
  await clock.run(signIn(core, sandbox, 'owner'));
  // The key holds the person's uid, so the owner hears of the same payment on the same Mac. The
  // look after that stays empty.
  expect(await hear()).toEqual(['€800']);
  expect(await hear()).toEqual([]);
});

test('only the person who asked hears of the owner’s answer, after the quiet hours', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], ...at(6, 50) });
  const managed_client_id = core.mcId;
  // Two payments, one asked for by each person. The uid doubles as the record id, which saves
  // making up another.
  const decisions = [DEMO_PEOPLE.manager, DEMO_PEOPLE.operator].map(({ uid }, index) => {
    const approval_request_json = JSON.stringify({ by_person_uid: uid });
    insertRow('outgoing_payments', {
      id: index + 1,
      managed_client_id,
      amount: 50,
      currency: 'GBP',
      status: 'awaiting_owner',
      approval_request_json,
    });
    insertRow('record_sync_state', { managed_client_id, kind: 'payment', local_id: String(index + 1), record_id: uid });
    return { recordId: `answer-${index}`, parentId: uid };
  });
  const told = 'Aurelia Yachting Ltd: a payment waits for you | A payment · £50.00 — the owner answered.';
  // Each answer is passed twice, and one points to a payment that does not exist. Neither may add
  // a notice.
  notifyPaymentDecisions(core.mcId, [...decisions, ...decisions, { recordId: 'x', parentId: 'unknown' }]);
  expect(taken(core)).toEqual([]);
  // From 6:50 this reaches 7:05, when the held-back call runs again outside the quiet hours.
  await core.clock.advance(15 * MINUTE_MS);
  expect(taken(core)).toEqual([told]);

  // Whoever has seen the answer by themselves may have sent it before morning.
  sql("UPDATE outgoing_payments SET status = 'executed'").run();
  // New record ids make new keys, so the log cannot be what keeps these silent. It is the status,
  // which is no longer awaiting_owner.
  notifyPaymentDecisions(
    core.mcId,
    decisions.map((decision) => ({ ...decision, recordId: 'later' })),
  );
  expect(taken(core)).toEqual([]);
});
