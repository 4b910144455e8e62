/** Money on its way through the yacht. Every feature, on every computer, tells of the same sum, and counts it once. */
import { expect, type Locator, type Page } from '@playwright/test';
import { invoicePdf } from '#sandbox/model/samples';
import { BUYERS, SUPPLIERS } from '#sandbox/model/samples/parties';
import { sumBy } from '#shared/collections';
import { dayParts, localDay } from '#shared/days';
import { toCents } from '#shared/money';
import { isOneOf } from '#shared/values';
import { setUpPaymentKey } from '#testing/addon';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { ledgerRow } from '#testing/window/bank';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { confirmAmount, enterBankCode, paymentSheet } from '#testing/window/payments';
import { openProvisioning } from '#testing/window/provisioning';
import { billAside, openBill } from '#testing/window/to-pay';

/**
 * A company's `mcId` belongs to the window it was opened in, so the two travel together and the id
 * is passed to that window's own bridge.
 */
interface Desk {
  app: AppWindow;
  mcId: number;
}

/** More than the chef may spend by himself. */
const PRICE = { minor: 501_000, words: '5,010.00' };
const MARKET = 'Marché du Vieux Port SARL';
const BILL = 'MVP-9001';

/**
 * Takes the last dialog in the page, which is the one on top when a sheet has opened over another.
 */
const sheet = (page: Page): Locator => page.getByRole('dialog').last();

/** What a computer says of the year's money, and of one line of the budget, by that line's head. */
async function figuresOn({ app: { bridge }, mcId }: Desk, head: string) {
  // The log is fetched first, so that the reads below include what the other computers have
  // written up to now.
  await bridge.syncLogNow(null);
  const report = await bridge.budget2Report(mcId, dayParts(localDay()).year, { basis: 'paid' });
  const line = report?.lines.find((each) => each.head === head);
  const { budget } = await bridge.dashboardSummary(mcId);
  const { answer: forecast } = await bridge.cash(mcId, { force: true });
  // A feature without an answer is an error here. Counted as zero, it could pass for a real figure
  // and end up in the starting values that later checks are measured against.
  if (!report || !line || !budget?.v2 || !forecast) throw new Error('Not every feature has answered.');
  // The forecast is reduced to bills and orders, over all its periods. Salaries are in neither
  // group, which is why the payroll test expects changes in committed and paid but none in the
  // forecast.
  const owed = forecast.periods
    .flatMap(({ items }) => items)
    .filter(({ group }) => isOneOf(group, ['bills', 'ordered']));
  // The pairs are [committed, paid] in cents. `line` covers one budget head, while `year` and
  // `overview` give the company's totals from two different features and so have to agree with
  // each other.
  return {
    line: [line.committed_minor, line.paid_minor],
    year: [report.totals.committed_minor, report.totals.paid_minor],
    overview: [budget.v2.committedCents, budget.spentCents],
    forecast: sumBy(owed, ({ minor }) => minor),
  };
}

type Figures = Awaited<ReturnType<typeof figuresOn>>;

/** What still arrives just after a computer's start can fall between two of the reads. */
async function settledFiguresOn(desk: Desk, head: string): Promise<Figures> {
  // Kept outside the retry because `toPass` hands no value back. After the loop it holds the read
  // in which the report and the overview agreed.
  let figures = await figuresOn(desk, head);
  await expect(async () => {
    figures = await figuresOn(desk, head);
    expect(figures.year).toEqual(figures.overview);
  }).toPass();
  return figures;
}

/**
 * Amounts in cents, counted from the start of the test and not from the previous call. What is
 * left out has not changed since the start.
 */
interface Change {
  committed?: number;
  paid?: number;
  /** In the bills and orders that will leave the account. */
  forecast?: number;
}

/** Waits until each computer tells of this change since the beginning, the same in every feature. */
async function expectOn(
  desks: Map<Desk, Figures>,
  head: string,
  { committed = 0, paid = 0, forecast = 0 }: Change,
): Promise<void> {
  for (const [desk, before] of desks) {
    // Adds the change to a [committed, paid] pair. With 20,000 committed and 7,000 paid at the
    // start, a payment of 501,000 gives [20,000, 508,000]: once paid, the sum is no longer
    // committed.
    const plus = ([owed = 0, spent = 0]: number[]) => [owed + committed, spent + paid];
    await expect
      .poll(() => figuresOn(desk, head))
      .toEqual({
        line: plus(before.line),
        year: plus(before.year),
        overview: plus(before.overview),
        forecast: before.forecast + forecast,
      });
  }
}

/** Reads the bank on the first computer. Each forecast then starts from what the account holds. */
async function expectBankBalance(desks: Map<Desk, Figures>): Promise<void> {
  // A Map keeps the order in which its keys were added, so the first desk is the one that reads
  // the bank: the operator in the test of the order.
  const [reader] = desks.keys();
  await reader?.app.bridge.bankSyncHistory(reader.mcId);
  await reader?.app.bridge.bankAccounts(reader.mcId);
  for (const { app, mcId } of desks.keys()) {
    // The expected balance comes from the bank's own state, from its master account, and is turned
    // into cents to match `balance_minor`. While a computer knows no balance yet, `known` gives
    // undefined and the poll goes on.
    const held = app.sandbox.portal.holder('aurelia').state.accounts.find(({ master }) => master);
    const known = async () => {
      await app.bridge.syncLogNow(null);
      return (await app.bridge.cash(mcId, { force: true })).answer?.operating_now?.balance_minor;
    };
    await expect.poll(known).toBe(toCents(held?.amount ?? 0));
  }
}

async function payFromSheet(page: Page, amount: string): Promise<void> {
  // Waits until the sheet names the country of the payee's account. The pattern refuses a dash in
  // that place: `Country: —` does not match, `Country: France` does.
  await paymentSheet(page)
    .getByText(/^Country: (?!—)/)
    .waitFor();
  await press(page, 'Sign & pay');
  await confirmAmount(page, amount);
  await enterBankCode(page);
  await press(page, 'Done');
}

/** By the chef. Answers the order's id. */
async function orderStores({ app: { bridge, sandbox }, mcId }: Desk): Promise<string> {
  const market = sandbox.network.provisioning
    .of(AURELIA)
    .all('prov.supplier')
    .find(({ body }) => body.name === MARKET);
  // A `qty_milli` of 1000 is one unit, so the order comes to exactly `PRICE.minor`, the sum that
  // the figures are checked against.
  const line = { text: 'Stores for the crossing', qty_milli: 1000, price_minor: PRICE.minor, use: 'guest' as const };
  const order = {
    dept: 'galley',
    kind: 'provisions',
    funding: 'owner' as const,
    supplier: market?.qzid,
    lines: [line],
  };
  const saved = await bridge.provSaveDraft(mcId, null, order);
  // A draft that was not saved has an error and no id, so the function has to stop before it
  // submits.
  if (!saved.ok) throw new Error(saved.error);
  expect(await bridge.provSubmit(mcId, saved.qzid, { send_when_approved: true })).toMatchObject({ ok: true });
  return saved.qzid;
}

test('an order, its bill and its payment are one sum in every feature, on two computers', async ({ openDemo }) => {
  const operator = await openDemo({ as: 'operator', tab: 'topay' });
  const captain = await openDemo({ as: 'captain', tab: 'provisioning' });
  const [chef, owner] = [await openDemo({ as: 'chef' }), await openDemo({ as: 'owner', tab: 'topay' })];
  await setUpPaymentKey(owner.app);
  const desks = new Map<Desk, Figures>();
  // Only the operator's and the captain's figures are followed; the chef and the owner just act.
  // The starting values must be taken before the chef orders, or the order would be part of them.
  for (const desk of [operator, captain]) desks.set(desk, await settledFiguresOn(desk, 'O03'));
  const told = (change: Change) => expectOn(desks, 'O03', change);

  const order = await orderStores(chef);
  await test.step('the captain approves the order, and receives it', async () => {
    const { page, bridge } = captain.app;
    // An order that is submitted but not approved changes no figure on either computer.
    await told({});
    await openProvisioning(captain.app, { params: { order } });
    await press(page, 'Approve');
    await told({ committed: PRICE.minor, forecast: PRICE.minor });
    await press(page, 'Receive…');
    await press(sheet(page), 'Finish receiving');
    await expect.poll(async () => (await bridge.provOrder(captain.mcId, order))?.answer.order.state).toBe('received');
    // Receiving the goods adds nothing. The order was counted when it was approved, and it still
    // stands at 501,000.
    await told({ committed: PRICE.minor, forecast: PRICE.minor });
  });

  await test.step('its bill takes its place once a person has matched the two', async () => {
    const { page, sandbox, bridge } = owner.app;
    const vendor = { ...SUPPLIERS.provisions, name: MARKET };
    const pdf = await invoicePdf({
      vendor,
      buyer: BUYERS.aurelia,
      number: BILL,
      total: PRICE.minor / 100,
      date: localDay(),
    });
    // The bill is put in at the service, as if uploaded, so the owner's computer has to fetch the
    // log before it can be opened there.
    sandbox.network.bills.receive(AURELIA, 'stores.pdf', pdf, { channel: 'upload' });
    await bridge.syncLogNow(null);
    const aside = await openBill(page, BILL);
    await press(aside, 'Confirm the link');
    await expect(aside).toContainText('this bill takes the order’s place');
    // Were the order and its bill both counted, committed would have risen by 1,002,000. It must
    // stay at 501,000, now carried by the bill.
    await told({ committed: PRICE.minor, forecast: PRICE.minor });
  });

  await test.step('the owner approves the bill', async () => {
    const { page } = owner.app;
    await press(billAside(page), 'Approve');
    await press(sheet(page), 'Approve with Touch ID');
    await expect(page.getByText(`You approved ${BILL} of €${PRICE.words}`)).toBeVisible();
    await told({ committed: PRICE.minor, forecast: PRICE.minor });
  });

  await test.step('the operator pays it', async () => {
    const { page, bridge } = operator.app;
    const aside = await openBill(page, BILL);
    await press(aside, `Pay €${PRICE.words}…`);
    await press(sheet(page), `Pay €${PRICE.words} with Touch ID`);
    await payFromSheet(page, PRICE.words);
    await expect(page.getByRole('region', { name: /^Paid this month/ })).toContainText(BILL);
    // The forecast starts from what the account holds, so both computers have to know the new
    // balance before their figures are compared.
    await expectBankBalance(desks);
    // Committed and forecast are back where they began and paid is up by 501,000. The sum has
    // moved from one side to the other and is not on both.
    await told({ paid: PRICE.minor });
    // The answer to a question gives the year's total in euros, while the figures are in cents:
    // hence the starting value of paid, plus the price, divided by 100.
    const spent = (desks.get(operator)?.year[1] ?? 0) + PRICE.minor;
    const answer = await bridge.askQuery(operator.mcId, { question: 'Are we on budget?' });
    expect(answer.blocks).toContainEqual(expect.objectContaining({ type: 'total', amount: spent / 100 }));
    await openTab(operator.app, { tab: 'bank' });
    await expect(ledgerRow(page, `-€${PRICE.words}`)).toHaveCount(1);
  });
});

test('a salary is owed once and paid once, and cash counts when it is spent and not when it is drawn', async ({
  openDemo,
}) => {
  const desk = await openDemo({ tab: 'payroll' });
  const { app, mcId } = desk;
  const { page, bridge } = app;
  const desks = new Map([[desk, await settledFiguresOn(desk, 'P01')]]);
  const run = (await bridge.payrollRunsList(mcId)).find(({ status }) => status === 'draft');
  // A payroll company is paid its settlement in place of its people's net pay.
  const ownCrew = run?.payslips.filter(({ settlementId }) => settlementId === null) ?? [];
  // Net pay is turned into cents person by person before it is added up, so no fractions of a cent
  // pile up in the sum.
  const owed = sumBy(ownCrew, ({ net }) => toCents(net)) + sumBy(run?.settlements ?? [], ({ total }) => toCents(total));

  await test.step('the salary', async () => {
    await page.getByRole('tab', { name: 'Pay runs' }).click();
    await press(page, 'Approve run');
    await press(page, 'Approve as it is');
    // Approving the run commits the whole of it at once. Nothing is paid yet.
    await expectOn(desks, 'P01', { committed: owed });
    const salary = page.getByRole('row', { name: /Sofia Marin/ }).first();
    await press(salary, 'Issue payslip');
    await press(salary, 'Pay…');
    await payFromSheet(page, '3,800.00');
    await expectBankBalance(desks);
    // One salary of €3,800.00 goes over from committed to paid. The rest of the run stays
    // committed.
    await expectOn(desks, 'P01', { committed: owed - 380_000, paid: 380_000 });
  });

  await test.step('the cash', async () => {
    const waiting = await bridge.cashAtm(mcId);
    const [withdrawal] = waiting;
    // The transfer's id holds two parts with a colon between them, and the call below wants them
    // apart: `12:abc` would give the number 12 and the text `abc`.
    const [bank = 0, transfer = ''] = withdrawal?.transferId.split(':') ?? [];
    const book = await bridge.cashBook(mcId);
    const box = book.ok ? book.book.boxes.find(({ currency }) => currency === 'EUR')?.id : null;
    expect(await bridge.cashBankLine(mcId, box ?? '', Number(bank), transfer, 'top_up')).toMatchObject({ ok: true });
    // Once it is booked into the cash box, exactly this withdrawal leaves the list and the others
    // stay in their order.
    await expect.poll(() => bridge.cashAtm(mcId)).toEqual(waiting.slice(1));
    // Drawing cash moves money from the account to the box and is no spending, so the figures are
    // the same as before.
    await expectOn(desks, 'P01', { committed: owed - 380_000, paid: 380_000 });
    const wages = { kind: 'expense', amountMinor: 15_000, what: 'Day worker', category: 'Payroll & crew' } as const;
    expect(await bridge.cashMoveAdd(mcId, box ?? '', wages)).toMatchObject({ ok: true });
    // The day worker's €150.00 counts when it is handed over: 380,000 and 15,000 make 395,000. It
    // was not committed before, so that side does not move.
    await expectOn(desks, 'P01', { committed: owed - 380_000, paid: 395_000 });
  });
});
