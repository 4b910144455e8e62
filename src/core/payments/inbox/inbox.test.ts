/*
 * Drives the inbox through the bridge against a sandboxed service and checks what it lists, what
 * it lets a person decide and what it tells afterwards. A typical test starts a signed-in core,
 * sets up the payment key, puts an order, a move or a bill into the sandbox network, reads the
 * inbox with companyIn and decides with inboxDecide. The sandbox objects are live, so a test can
 * change a bill between the read and the decision to play a colleague. Order matters: orders and
 * moves are synced before the read, and calls run through the test clock. The last tests check
 * parseInbox and doneOf alone, without a core.
 */
import { describe, expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { groupIban } from '#shared/iban';
import { setUpPaymentKey } from '#testing/addon';
import { logPlan } from '#testing/fixtures/budget';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { parseInbox } from './answer';
import { doneOf } from './served-lines';

type Core = Awaited<ReturnType<typeof startProvisioning>>;

/**
 * Each call is a fresh read of the inbox. It keeps only the first company, which is undefined when
 * none is listed, while done and offline belong to the whole answer.
 */
async function companyIn(core: Core) {
  const { companies, done, offline } = await core.clock.run(core.bridge.inbox());
  return { company: companies[0], done, offline };
}

/**
 * Sums are in minor units, so 200_000 asks to move €2,000 from O08 to O07.
 */
const linesOf = ({ lines }: Core, amount_minor: number) => ({
  ...{ from: lines.O08, to: lines.O07, amount_minor, reason: 'Fenders' },
});

describe('the inbox', () => {
  test('lists what waits, decides it with the key, and then tells of it', async () => {
    const core = await startProvisioning('manager');
    const { bridge, mcId, clock, sandbox } = core;
    await setUpPaymentKey(core);
    // The captain asks for this move while the manager is signed in, so it waits for the manager
    // and later reads as somebody else's, with mine_asked false.
    const { move } = sandbox.network.budget.move(AURELIA, 2026, DEMO_PEOPLE.captain.uid, linesOf(core, 200_000));
    const chef = core.aboard('chef');
    // The quantity is in thousandths: 10_000 is 10 pieces, and 10 at €900 (90_000) make the
    // estimate of €9,000 (900_000). The order carries the same sum as its only line.
    const flour = { item: core.flour, text: 'Flour', n: 1, qty_milli: 10_000, price_minor: 90_000, est_minor: 900_000 };
    const draft = { dept: 'galley', kind: 'provisions', funding: 'owner', currency: 'EUR', supplier: core.supplier };
    const order = chef.add('prov.order', {
      ...draft,
      state: 'draft',
      est_minor: 900_000,
      lines: [flour],
      made: chef.stamp(),
    });
    // The order leaves its draft state and is synced before the first read, so that it and the
    // move together make the count of 2 to decide.
    chef.step(order.qzid, 'submit');
    await core.sync();

    const { company } = await companyIn(core);
    expect(company).toMatchObject({
      ...{ name: 'Aurelia Yachting Ltd', ok: true, error: null, tz: 'Europe/Monaco' },
      rules: { captain_minor: 1_500_000, manager_minor: 5_000_000 },
      answer: {
        count: { decide: 2 },
        items: [
          { kind: 'order', supplier: 'Gozo Market Ltd' },
          { kind: 'move', move },
        ],
      },
    });
    // The cast lets a decision through that the types would refuse, such as "decline" for a move,
    // so the check at run time is what gets tested.
    const decide = (decision: object) => clock.run(bridge.inboxDecide(mcId, decision as never));
    expect(await decide({ kind: 'move', move, fiscal_year: 2026, decision: 'decline' })).toMatchObject({
      error: 'Not a decision the inbox takes',
    });
    // Kept in a constant because the same decision is sent again further down, once the computer
    // is offline.
    const apply = { kind: 'move', move, fiscal_year: 2026, decision: 'apply' };
    expect(await decide(apply)).toEqual({ ok: true, state: 'applied', via: 'touch_id' });
    // For the same sum, the chef now orders something else.
    const ordered = sandbox.network.log.states(AURELIA, 'prov.order').get(order.qzid);
    // Only the text of the line changes. The supplier and the €9,000 stay, so the amount and payee
    // on the card still match and nothing but the fingerprint in seen can tell the two orders
    // apart.
    const state = { ...ordered, lines: [{ ...flour, text: 'Champagne' }] };
    sandbox.network.log.write(AURELIA, { type: 'prov.order', object: order.qzid, state });
    // The inbox takes an order's fingerprint from the local copy, so the changed line has to be
    // synced before the approval is tried.
    await core.sync();
    const approval = { kind: 'order', order: order.qzid, decision: 'approve' } as const;
    const card = { amount_minor: 900_000, currency: 'EUR', payee: 'Gozo Market Ltd' };
    // This fingerprint comes from the first read, before the line changed. A missing item fails
    // the test here instead of sending an approval without seen.
    const { seen } = company?.answer?.items[0] ?? expect.unreachable();
    // Refused, because the card was drawn for flour and the order now says champagne.
    expect(await clock.run(bridge.inboxDecide(mcId, approval, '', { ...card, seen }))).toMatchObject({ code: 2892 });
    // A new read gives the fingerprint of the changed order. With it the same card is accepted,
    // which shows that the stale fingerprint alone caused the refusal.
    const now = (await companyIn(core)).company?.answer?.items[0];
    expect(await clock.run(bridge.inboxDecide(mcId, approval, '', { ...card, seen: now?.seen }))).toMatchObject({
      state: 'approved',
    });
    await clock.settle();
    // Both items are decided by now, so the company's badge has to fall to zero.
    expect((await bridge.badges()).rows).toMatchObject([{ uid: AURELIA, approvals: 0 }]);
    // The same two lines are expected twice: first as the service tells them, then as they are
    // built from the local log.
    const done = [
      { kind: 'order', state: expect.stringMatching(/^Approved .*12:00$/), amount_minor: 900_000 },
      { kind: 'move', title: 'Callum’s €2,000 move', state: 'Applied · 12:00', mine_asked: false },
    ];
    expect((await companyIn(core)).done).toMatchObject(done);
    // A service that does not keep them leaves it to this Mac, which has the log.
    await core.sync();
    // The answer has items but no done list. That missing list makes inbox() turn to doneToday for
    // this company, and the sync just before gives the log both decisions.
    sandbox.failNext('GET /approvals', { status: 200, body: { data: { items: [] } } });
    expect((await companyIn(core)).done).toMatchObject(done);

    // Offline, the company is still ok because the last answer was kept. That was the one with no
    // items, hence a count of 0.
    core.setOnline(false);
    expect(await companyIn(core)).toMatchObject({
      offline: true,
      company: { ok: true, answer: { count: { decide: 0 } } },
    });
    // Without a network the decision is refused and marked as offline, so it can be told apart
    // from a refusal by the service.
    expect(await decide(apply)).toMatchObject({ ok: false, offline: true });
    // Another person is not shown what the first one had to decide.
    core.setOnline(true);
    // The network goes off again before the captain's first inbox read. Nothing is kept for this
    // person, and the manager's kept answer must not fill the gap.
    await signIn(core, sandbox, 'captain');
    core.setOnline(false);
    expect((await companyIn(core)).company).toMatchObject({ ok: false, answer: null });
  });

  test('tells which year’s budget a decided move is in', async () => {
    const core = await startProvisioning('manager');
    await setUpPaymentKey(core);
    // The year differs from the 2026 of the first test, so a line that merely assumed the current
    // year would fail.
    const year = { fiscal_year: 2027, status: 'approved', version: 1, approved_version: 1 } as const;
    // O08 gets €30,000 for the year, which leaves room to take the €2,000 from.
    const { O08: from, O07: to } = logPlan(core.sandbox, { O07: {}, O08: { annual_minor: 3_000_000 } }, year);
    const lines = { from, to, amount_minor: 200_000, reason: 'Fenders' };
    const { move } = core.sandbox.network.budget.move(AURELIA, 2027, DEMO_PEOPLE.captain.uid, lines);
    await core.sync();
    await companyIn(core);
    const apply = { kind: 'move', move, fiscal_year: 2027, decision: 'apply' } as const;
    succeeded(await core.clock.run(core.bridge.inboxDecide(core.mcId, apply, 'apply it')));
    await core.sync();
    // inbox() passes each decided line through withFiscalYear, whichever source it came from, and
    // this checks the result for a move.
    expect((await companyIn(core)).done).toMatchObject([{ id: move, fiscal_year: 2027 }]);
  });

  test('approves only the bill that it showed', async () => {
    const core = await startProvisioning('manager');
    await setUpPaymentKey(core);
    const { bills } = core.sandbox.network;
    const money = { amount: '129800', currency: 'EUR', invoice_number: 'KM-5144' };
    const payee = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761' };
    const bill = bills.create(AURELIA, { source: { channel: 'mail' }, payee, money }, null);
    // The bill has to stand in to_review to be decided. A refused approval must leave it there,
    // which is asserted below.
    bills.move(bill, 'read', 'to_review', null);
    // Calling this reads the inbox again, so it returns the fingerprint of the bill as it is now
    // and not the one a card was drawn with.
    const shown = async () => (await companyIn(core)).company?.bills[bill.id]?.fingerprint ?? expect.unreachable();
    const seen = await shown();
    const card = { amount_minor: 129_800, currency: 'EUR', payee: payee.name };
    const decision = { kind: 'bill', bill: bill.id, decision: 'approve' } as const;
    // By default the card carries only amount, currency and payee. Pass seen to test the
    // fingerprint as well.
    const approve = (more = {}) =>
      core.clock.run(core.bridge.inboxDecide(core.mcId, decision, 'approve it', { ...card, ...more }));
    // A colleague puts another account in, which no card names.
    bill.body.payee = { ...payee, iban: 'DE89370400440532013000' };
    // The revision goes up with the change and is not put back later. The old fingerprint is
    // accepted again at the end all the same, once account and amount are as they were.
    bill.rev += 1;
    // Amount and payee name still match the card. Only the fingerprint gives the new account away.
    expect(await approve({ seen })).toMatchObject({ ok: false, code: 2604 });
    expect(await shown()).not.toBe(seen);
    bill.body.payee = payee;
    // The bill now asks for €9,298 while the card says €1,298, so the approval is refused even
    // without a fingerprint.
    bill.body.money.amount = '929800';
    expect(await approve()).toMatchObject({ ok: false, code: 2604 });
    // Nor the one that was read while the card still stood there.
    await companyIn(core);
    // The read in between has fetched the new amount, yet the card still states the old one. What
    // the person saw decides, not what was read last.
    expect(await approve()).toMatchObject({ ok: false, code: 2604 });
    expect(bill.state).toBe('to_review');
    // Account and amount are back to what the card showed, so the fingerprint from the first read
    // holds again.
    bill.body.money.amount = '129800';
    await companyIn(core);
    core.sandbox.failNext(`POST /bills/${bill.id}/decide`, { status: 403 });
    expect(await approve({ seen })).toMatchObject({ ok: false });
    // Without a done list the decided lines come from this computer. Their absence shows that the
    // approval refused with 403 was not recorded as decided.
    core.sandbox.failNext('GET /approvals', { status: 200, body: { data: { items: [] } } });
    expect((await companyIn(core)).done).toEqual([]);
    await companyIn(core);
    succeeded(await approve({ seen }));
    expect((await companyIn(core)).done).toMatchObject([
      { title: 'Gozo Market Ltd · KM-5144', sub: 'mail-in Mon 15 Jun', state: 'Approved · 12:00' },
    ]);
  });

  // Each row gives a kind and the caution it must raise. That caution comes first, before the ones
  // about the changed account and the order.
  test.each([
    ['credit_note', 'This is a credit note: the supplier owes the sum. Reject it in To Pay: its file goes to Records'],
    ['statement', 'This is a statement, not an invoice: what it lists may have been paid already'],
    ['delivery_note', 'This is a delivery note: its invoice may still come'],
    ['receipt', 'This is a receipt: its sum may have been paid already'],
  ])('says what speaks against a %s, and takes no approval from whoever was not told', async (kind, caution) => {
    const core = await startProvisioning('manager');
    await setUpPaymentKey(core);
    const { bills } = core.sandbox.network;
    // The order is for €1,000 and the bill for €1,500, which gives the €500.00 in the third
    // caution.
    const order = await core.order(100_000);
    await core.sync();
    const money = { amount: '150000', currency: 'EUR' };
    const payee = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761' };
    const bill = bills.create(AURELIA, { source: { channel: 'mail' }, payee, money }, null);
    bills.move(bill, 'read', 'to_review', null);
    succeeded(await core.clock.run(core.bridge.toPayLink(core.mcId, bill.id, order)));
    const before = 'DE89370400440532013000';
    // The same payee is saved with another account than the one on the bill, which raises the
    // second caution.
    await core.bridge.beneficiariesAdd(core.mcId, { name: payee.name, iban: before, currency: 'EUR' });
    // Set on the stored bill before the first inbox read, so the cautions are worked out for this
    // kind from the start.
    bill.body.kind = kind;
    const { cautions } = (await companyIn(core)).company?.bills[bill.id] ?? {};
    expect(cautions).toEqual([
      caution,
      expect.stringContaining(`until now Gozo Market Ltd had ${groupIban(before)}. If they told you`),
      expect.stringMatching(/^Above its order by €500.00 .* needs approving again$/),
    ]);

    const decision = { kind: 'bill', bill: bill.id, decision: 'approve' } as const;
    const card = { amount_minor: 150_000, currency: 'EUR', payee: 'Gozo Market Ltd' };
    // The list stands for the cautions the person was shown. Amount and payee match in both calls,
    // so the list alone makes the difference.
    const approve = (told: readonly string[]) =>
      core.clock.run(core.bridge.inboxDecide(core.mcId, decision, 'approve it', { ...card, cautions: told }));
    expect(await approve([])).toMatchObject({ ok: false, code: 2604 });
    succeeded(await approve(cautions ?? []));
  });

  test('takes no approval of a bill before somebody has said whether it is from an order', async () => {
    const core = await startProvisioning('manager');
    const { bridge, clock, mcId } = core;
    await setUpPaymentKey(core);
    const { bills } = core.sandbox.network;
    const order = await core.order(100_000);
    await core.sync();
    const money = { amount: '100000', currency: 'EUR', issue_date: '2026-06-14' };
    const payee = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761' };
    // Each round of the loop needs its own bill, because the round ends with the bill approved.
    const arrives = () => {
      const bill = bills.create(AURELIA, { source: { channel: 'mail' }, payee, money }, null);
      bills.move(bill, 'read', 'to_review', null);
      return bill.id;
    };
    // Null says that the bill is from no order, the other value names one. Either answer lifts the
    // block; only silence keeps it.
    for (const said of [null, order]) {
      const bill = arrives();
      const approve = () =>
        clock.run(bridge.inboxDecide(mcId, { kind: 'bill', bill, decision: 'approve' }, 'approve it'));
      // One sentence serves twice: the inbox shows it as the reason, and an approval sent anyway
      // is refused with it.
      const blocked = 'Open it, and say whether it is from an order.';
      expect((await companyIn(core)).company?.bills[bill]).toMatchObject({ blocked });
      expect(await approve()).toMatchObject({ ok: false, error: blocked });
      succeeded(await clock.run(bridge.toPayLink(mcId, bill, said)));
      expect((await companyIn(core)).company?.bills[bill]).toMatchObject({ blocked: null });
      succeeded(await approve());
    }
  });

  test('asks before a bill is approved that seems to be paid, here and in To Pay', async () => {
    const core = await startProvisioning('manager');
    await setUpPaymentKey(core);
    const { bridge, clock, mcId } = core;
    const { bills } = core.sandbox.network;
    const money = { amount: '129800', currency: 'EUR', issue_date: '2026-06-01' };
    const payee = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761' };
    const bill = bills.create(AURELIA, { source: { channel: 'mail' }, payee, money }, null);
    bills.move(bill, 'read', 'to_review', null);
    const fee = { amount: 0.61, currency: 'EUR' };
    // The payment includes its fee: 1298.61 less 0.61 is 1298.00, exactly the bill's 129800 in
    // minor units.
    addPayment(mcId, 'by hand in Wise', 1298.61, { date: '2026-06-10', partnerName: payee.name, fee });
    // Only whoever pays is asked whether it was a part.
    addPayment(mcId, 'another', 300, { date: '2026-06-12', partnerName: payee.name });
    await companyIn(core);

    const decision = { kind: 'bill', bill: bill.id, decision: 'approve' } as const;
    const card = { amount_minor: 129_800, currency: 'EUR', payee: payee.name };
    const { fingerprint } = succeeded(await clock.run(bridge.toPayBill(mcId, bill.id))).bill;
    // Three routes lead to an approval, and each must ask the same question. Each takes told, the
    // list that says which questions were already put to the person.
    const ways: ((told?: string[]) => Promise<{ ok: boolean; told?: string[] }>)[] = [
      (told) => bridge.inboxDecide(mcId, decision, 'approve it', { ...card, told }),
      (told) => bridge.toPayDecide(mcId, bill.id, 'approve', null, null, fingerprint, told),
      (told) => bridge.billAct(mcId, bill.id, 'decide', { decision: 'approve', told }),
    ];
    // No other euro sum may stand between the amount and the date, so the question has to be about
    // the €1,298 payment and not the one of €300.
    const question = /^€1,298.00 was paid [^€]*10 Jun 2026.* approve it only to mark it as paid/;
    for (const approve of ways) {
      const asked = await clock.run(approve());
      expect(asked).toMatchObject({ ok: false, error: expect.stringMatching(question) });
      expect(bill.state).toBe('to_review');
      // The refusal hands back what it asked in told. Sending that back counts as the person's
      // answer and lets the approval through.
      expect(await clock.run(approve(asked.told))).toMatchObject({ ok: true });
      expect(bill.state).toBe('approved');
      // Puts the bill back so that the next route starts from the same state.
      bills.move(bill, 'reopen', 'to_review', null);
    }
    const scan = { vendor_name: payee.name, total: 1298, issue_date: money.issue_date };
    // The payment now has a document with the bill's supplier, sum and date. That must not silence
    // the question.
    linkDocument(addDocument(mcId, scan), 'by hand in Wise');
    const asked = await clock.run(bridge.billAct(mcId, bill.id, 'decide', { decision: 'approve' }));
    expect(asked).toMatchObject({ ok: false, error: expect.stringMatching(question) });
  });

  test('takes no approval of a bill whose IBAN is wrong, here or in To Pay', async () => {
    const core = await startProvisioning('manager');
    await setUpPaymentKey(core);
    const { bills } = core.sandbox.network;
    const money = { amount: '129800', currency: 'EUR' };
    // The last digit is 2 where the other tests have 1, so the check digits no longer fit.
    const payee = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823762' };
    const bill = bills.create(AURELIA, { source: { channel: 'mail' }, payee, money }, null);
    bills.move(bill, 'read', 'to_review', null);
    const { company } = await companyIn(core);
    expect(company?.bills[bill.id]).toMatchObject({ blocked: 'Correct the IBAN first.' });
    const { bridge, clock, mcId } = core;
    const decision = { kind: 'bill', bill: bill.id, decision: 'approve' } as const;
    const refused = { ok: false, error: expect.stringContaining('its check digits do not match') };
    expect(await clock.run(bridge.inboxDecide(mcId, decision, 'approve it'))).toMatchObject(refused);
    expect(await clock.run(bridge.billAct(mcId, bill.id, 'decide', { decision: 'approve' }))).toMatchObject(refused);
    expect(bill.state).toBe('to_review');
    // The refusal is no dead end: the bill can still be filled in, and so its IBAN corrected.
    expect(succeeded(await clock.run(bridge.toPayBill(mcId, bill.id))).bill).toMatchObject({ canFillIn: true });
  });

  test.each([
    [{}, 'Fill in the amount and the payee’s account first.'],
    [{ amount: '-12000' }, expect.stringMatching(/^The supplier owes this sum/)],
  ])('offers no approval of a bill with the money %j, which the service would refuse', async (money, blocked) => {
    // No payment key is set up, since this test only reads why the bill is blocked and never tries
    // to approve it.
    const core = await startProvisioning('manager');
    const { bills } = core.sandbox.network;
    const payee = { name: 'Gozo Market Ltd', iban: 'MT78HRBR22013000000040018823761' };
    const source = { channel: 'mail' };
    // The first row adds nothing to the currency, so the amount is missing. The second makes it
    // minus €120.
    const bill = bills.create(AURELIA, { source, payee, money: { currency: 'EUR', ...money } }, null);
    bills.move(bill, 'read', 'to_review', null);
    expect((await companyIn(core)).company?.bills[bill.id]).toMatchObject({ blocked });
  });

  test('tells a bill’s order as soon as it is linked', async () => {
    const core = await startProvisioning('manager');
    const { bills } = core.sandbox.network;
    const order = await core.order(100_000);
    await core.sync();
    const bill = bills.create(
      AURELIA,
      { source: { channel: 'mail' }, money: { amount: '50000', currency: 'EUR' } },
      null,
    );
    bills.move(bill, 'read', 'to_review', null);
    expect((await companyIn(core)).company?.bills[bill.id]).toMatchObject({ order: null });
    succeeded(await core.clock.run(core.bridge.toPayLink(core.mcId, bill.id, order)));
    expect((await companyIn(core)).company?.bills[bill.id]).toMatchObject({ order: expect.stringMatching(/^AUR/) });
    await companyIn(core);
    // Three inbox reads and one link may cost four requests for this bill in total. An extra
    // request on each read would fail here.
    expect(core.sandbox.requests(`GET /bills/${bill.id}`)).toHaveLength(4);
  });

  test('leaves out a company outside the pilot, and one where the person decides nothing', async () => {
    const { boreas, holding } = DEMO_COMPANIES;
    const core = await startSignedIn({
      prepare: ({ network }) => network.budgetPilot.turnOn(AURELIA, boreas.uid, holding.uid),
    });
    // The ability is changed after sign-in, so the companies have to be refreshed before the inbox
    // can leave this one out.
    core.sandbox.network.directory.membership(DEMO_PEOPLE.manager, boreas).abilities = ['docs.read'];
    await core.clock.run(core.bridge.companiesRefresh());
    const { companies } = await core.clock.run(core.bridge.inbox());
    expect(companies.map(({ uid }) => uid).sort()).toEqual([AURELIA, holding.uid]);
  });
});

test('an answer without counts is counted, and one without items is none', () => {
  const mine = { kind: 'order', asked_by_me: true };
  // The count "7" comes as text and wins over counting the one item that can be decided. The null
  // item is dropped, and so is the done row whose time is a number.
  const answer = { items: [{ kind: 'bill', can_decide: true }, mine, null], count: { decide: '7' }, done: [{ at: 1 }] };
  expect(parseInbox(answer)).toEqual({
    ...{ items: [{ kind: 'bill', can_decide: true }, mine], waiting_for_others: [mine], done: [] },
    count: { decide: 7, waiting_for_others: 1 },
  });
  // Null is not an empty inbox: readInbox then has nothing fresh, and the company falls back to
  // its kept answer.
  expect(parseInbox({ count: {} })).toBeNull();
});

// Sums are rounded to whole euros, so 123_456 reads as €1,235. A row without a kind takes its
// reference as the title.
test.each([
  [
    { kind: 'move', decision: 'applied', amount_minor: 123_456, by_label: 'Marco' },
    true,
    'Your move €1,235',
    'Applied by Marco · 14:05',
  ],
  [
    { kind: 'move', decision: 'denied', amount_minor: 100, asked_by_label: 'Callum Reid' },
    false,
    'Callum’s €1 move',
    'Declined · 14:05',
  ],
  [{ kind: 'bill', decision: 'noted', ref: 'A-7' }, false, 'A bill · A-7', 'Noted · 14:05'],
  [{ ref: 'AUR-1', decision: 'approved', sent: true }, false, 'AUR-1', 'Approved · Sent · 14:05'],
])('the service’s line %j reads as a sentence', (row, isAsked, title, state) => {
  // 12:05 UTC is 14:05 in Monaco in June. The rows name no currency, so EUR is the default.
  const line = doneOf(1, { ...row, at: '2026-06-15T12:05:00Z' }, isAsked, 'Europe/Monaco');
  expect(line).toMatchObject({ title, state, mine_asked: isAsked, currency: 'EUR' });
});
