/*
 * Drives the company's rules through the bridge against a sandboxed network service. It covers who
 * may read or change them, how stored values lie over the defaults, and what a yearly reserve
 * target becomes: a monthly share, transfer days and the sum already moved. The reserve test is
 * one long story in which each step builds on the records the earlier ones left, so its order
 * matters. The last test calls the date function directly.
 */
import { expect, test } from 'vitest';
import { reserveOf } from '#core/budget/store';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES, type DemoPersonName } from '#sandbox/demo/people';
import { cashOf, transferDays } from '#shared/company/rules';
import { startWithBudget } from '#testing/fixtures/budget';
import { addPayment } from '#testing/fixtures/documents';
import { signIn, startSignedIn } from '#testing/sign-in';

const { uid } = DEMO_COMPANIES.aurelia;

/**
 * The pilot is turned on for this one company, before sign-in completes the start. That is why the
 * manager's read of `boreas` further down is refused with 2870.
 */
function startOnPilot(as: DemoPersonName) {
  return startSignedIn({ as, prepare: ({ network }) => network.budgetPilot.turnOn(uid) });
}

test('the captain reads the company’s rules over the defaults, and changes none', async () => {
  const { bridge, mcId, sandbox } = await startOnPilot('captain');
  const matrix = { hod_dept_minor: { deck: 1 } };
  // A partial matrix and a percentage sent as text: the read must give 5000 as a number, and
  // `captain_minor` must still come from the defaults although its neighbour `hod_dept_minor` is
  // overridden.
  sandbox.network.syncLog.setRules(uid, { budget: { matrix, vat: { reclaim_bp: '5000' } } });
  const read = await bridge.rules(mcId);
  const answer = read.ok ? read.answer : null;
  expect(answer).toMatchObject({ canEdit: false, reserve: null, vat: { kind: 'private', reclaim_bp: 5000 } });
  expect(answer?.rules.matrix.captain_minor).toBe(1_500_000);
  expect(answer?.rules.matrix.hod_dept_minor).toEqual({ deck: 1 });
  // One overridden key is enough for `matrix` to leave the list of defaults.
  expect(answer?.defaults).not.toContain('matrix');

  expect(await bridge.cashRules(mcId, { lead_days: 5 })).toMatchObject({ ok: false, code: 2915 });
  expect(await bridge.reserve(mcId, { target_annual_minor: 1 })).toMatchObject({ ok: false, code: 2915 });
  // Both refusals above were decided on this side by `managesPeople`, so no budget request may
  // have gone out.
  expect(sandbox.requests(/POST .*budget/)).toEqual([]);
  expect(await bridge.rules(mcId + 99)).toMatchObject({ error: expect.stringMatching(/not a member/) });
  sandbox.setOffline(true);
  expect(await bridge.rules(mcId)).toMatchObject({
    offline: true,
    error: expect.stringMatching(/the rules are read there/),
  });
});

test('cash rules change key by key, and the service judges their values', async () => {
  const { bridge, mcId, mcIdOf } = await startOnPilot('manager');
  await bridge.cashRules(mcId, { floor_minor: 5_000_000, cadence: 'quarterly' });
  // Null is a value that clears the floor, while a key that is not sent keeps what it had:
  // `cadence` stays quarterly from the call before.
  expect(await bridge.cashRules(mcId, { floor_minor: null })).toMatchObject({
    cash: { floor_minor: null, cadence: 'quarterly', lead_days: 10 },
  });
  expect(await bridge.cashRules(mcId, { lead_days: -1 })).toEqual({
    ok: false,
    error: 'That is not a value the cash rules take',
    code: 2916,
  });
  expect(await bridge.rules(mcIdOf('boreas'))).toMatchObject({ code: 2870 });
  // With no floor inside `cash`, the outer `cash_floor_minor` is read, here from text to 70. A
  // cadence that is not known falls back to monthly.
  expect(cashOf({ cash_floor_minor: '70', cash: { cadence: 'weekly' } })).toMatchObject({
    floor_minor: 70,
    cadence: 'monthly',
  });
});

test('the reserve is set on one of the company’s accounts, and comes back through the log', async () => {
  const core = await startWithBudget({});
  const { bridge, mcId, sandbox, clock } = core;
  const account = { id: 1, number: '11', name: 'Refit - EUR', currency: 'EUR', amount: 0, master: true, raw: {} };
  // `place` is 0 and 1, which gives ids 2 and 3 and numbers 12 and 13, apart from the first
  // account's 1 and 11.
  const others = ['Charters - APA', 'Aurelia Yachting Ltd EUR'].map((name, place) => {
    return { ...account, id: 2 + place, number: String(12 + place), name, master: false };
  });
  saveWalletAccounts(mcId, [account, ...others]);
  const choices = await bridge.accounts(mcId);
  // The currency at the end of a name moves into the brackets, and an account named after the
  // company itself does not repeat that name. "APA" in the name sets the flag.
  expect(choices).toMatchObject([
    { label: 'Aurelia Yachting Ltd · Refit (EUR)', apa: false },
    { label: 'Aurelia Yachting Ltd · Charters - APA (EUR)', apa: true },
    { label: 'Aurelia Yachting Ltd (EUR)', apa: false },
  ]);

  // `JSON.parse` returns `any`, so null and an empty text get past the type and reach the check at
  // run time, as a page's input could.
  for (const target_annual_minor of JSON.parse('[12.5, -1, null, ""]')) {
    expect(await bridge.reserve(mcId, { target_annual_minor })).toMatchObject({ code: 2873 });
  }
  // A target of 1,200,000 a year is 100,000 a month, which the read below expects.
  await bridge.reserve(mcId, { target_annual_minor: 1_200_000, account: choices[0]?.qzid });
  expect(reserveOf(mcId)?.body.target_annual_minor).toBe(1_200_000);
  expect(await bridge.rules(mcId)).toMatchObject({
    answer: {
      reserve: { monthly_minor: 100_000, account_label: choices[0]?.label, last_on: null, next_on: '2026-06-30' },
    },
  });
  // A payment of 1000 to the reserve account's number counts as 100,000 in minor units, exactly
  // one monthly share.
  addPayment(mcId, 'set aside', 1000, { partnerAccount: account.number, partnerName: 'Aurelia Yachting Ltd' });
  sql("UPDATE bank_transactions SET category = 'Internal transfer'").run();
  expect(await bridge.rules(mcId)).toMatchObject({
    answer: { reserve: { moved_minor: 100_000, last_on: '2026-05-31' } },
  });
  // Zero is a valid target, unlike null. It ends the monthly share and both transfer days, but the
  // sum already moved stays, and so does the account, though this call names none.
  await bridge.reserve(mcId, { target_annual_minor: 0 });
  expect(await bridge.rules(mcId)).toMatchObject({
    answer: {
      reserve: {
        monthly_minor: 0,
        moved_minor: 100_000,
        account_label: choices[0]?.label,
        last_on: null,
        next_on: null,
      },
    },
  });

  // The manager still got a reserve object just before, so the null that the crew member reads
  // comes from who is asking and not from a missing reserve.
  await clock.run(bridge.sessionSignOut());
  await signIn(core, sandbox, 'crew');
  expect(await bridge.rules(mcId)).toMatchObject({ answer: { canEdit: false, reserve: null } });
});

test('the reserve is there before the new year has a plan', async () => {
  // The budget fixture is for 2025 only. The reserve must still be readable, with `moved_minor`
  // null and not 0.
  const { bridge, mcId } = await startWithBudget({}, { fiscal_year: 2025 });
  await bridge.reserve(mcId, { target_annual_minor: 1_200_000 });
  expect(await bridge.rules(mcId)).toMatchObject({
    answer: { reserve: { target_annual_minor: 1_200_000, monthly_minor: 100_000, moved_minor: null, last_on: null } },
  });
});

// Transfers fall on the last day of a month, and a month's end counts as its own `last`: on 31
// January the next is 28 February. The other rows cover a leap year, where February ends on the
// 29th, and the step from December into January.
test.each([
  ['2026-01-15', '2025-12-31', '2026-01-31'],
  ['2026-01-31', '2026-01-31', '2026-02-28'],
  ['2028-02-10', '2028-01-31', '2028-02-29'],
  ['2026-12-31', '2026-12-31', '2027-01-31'],
])('on %s the reserve’s transfers are those of %s and %s', (today, last, next) => {
  expect(transferDays(today)).toEqual({ last, next });
});
