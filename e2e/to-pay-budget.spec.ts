/*
 * Two tests check how a bill in To Pay finds its budget line. The first builds a small plan in an
 * empty demo and compares the line picked by the rule with one chosen by a person. The second
 * keeps To Pay open while a payment to the same supplier changes its category, and expects the
 * bill to move along. Both put their bills into the sandbox first and then make the app sync, so
 * the page learns of them as it would from outside.
 */
import { expect } from '@playwright/test';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { invoicePdf } from '#sandbox/model/samples';
import { BUYERS, SUPPLIERS } from '#sandbox/model/samples/parties';
import { dayParts, localDay } from '#shared/days';
import { logForAurelia, logPlan } from '#testing/fixtures/budget';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { listRow } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { openBill, toClassicBoard } from '#testing/window/to-pay';

test('a bill shows what it does to its budget line, and a person can choose another', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ empty: true, prepare: ({ network }) => network.budgetPilot.turnOn(AURELIA) });
  const { page, sandbox, bridge } = app;
  // Only the name of the sample supplier is replaced. It contains "gozo rope", the keyword of the
  // Rigging line, so the rule has something to match.
  const vendor = { ...SUPPLIERS.chandler, name: 'Gozo Rope Works Ltd' };
  // The day is read once and used for the plan's year, the spending and the bill, so that all
  // three fall into the same fiscal year.
  const date = localDay();
  // Without a head, no other money of the demo lands on these lines.
  const lines = {
    P09: { head: null, name: 'Rigging', annual_minor: 1_000_000, match: { keywords: ['gozo rope'] } },
    P03: { head: null, name: 'Flags', annual_minor: 50_000 },
  };
  logPlan(sandbox, lines, { fiscal_year: dayParts(date).year });
  // Money out is negative, in minor units. Rigging has €10,000.00 for the year, €8,500.00 of it is
  // spent here, and the bill adds €1,000.00, which makes 9,500 of 10,000, or 95%. Flags has only
  // €500.00, so the same bill takes it to 200%, €500.00 over.
  const spent = { kind: 'expense', amount_minor: -850_000, date, what: vendor.name };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:yard', spent);
  const pdf = await invoicePdf({ vendor, buyer: BUYERS.aurelia, number: 'KM-7002', total: 1000, date });
  sandbox.network.bills.receive(AURELIA, 'ropes.pdf', pdf, { channel: 'upload' });
  await bridge.budget2State(mcId);
  await bridge.syncLogNow(null);
  await openTab(app, { tab: 'topay' });
  await toClassicBoard(page);

  const aside = await openBill(page, 'KM-7002');
  const choice = aside.getByRole('combobox', { name: 'Budget line of this bill' });
  await expect(aside.getByText('Near the plan · Rigging at 95% after this bill')).toBeVisible();
  await expect(choice.locator('option:checked')).toHaveText('By the rule: Rigging');
  // The select gets the focus before the choice, so that the check below shows that redrawing the
  // panel does not take it away.
  await choice.focus();
  await choice.selectOption({ label: 'Flags' });
  await expect(aside).toContainText('Over plan · Takes Flags to 200% · €500.00 over');
  await expect(choice).toBeFocused();
  await expect(listRow(page, 'KM-7002')).toContainText('Over plan');
  // Giving the choice back to the rule must undo all of it: the share returns to 95% and the
  // warning leaves the list.
  await choice.selectOption({ label: 'Let the rule decide' });
  await expect(aside).toContainText('Rigging at 95%');
  await expect(listRow(page, 'KM-7002')).not.toContainText('Over plan');
});

test('an open To Pay follows its bills to another line, when a payment to their supplier gets another category', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'topay' });
  const { page, sandbox, bridge } = app;
  const [date, name] = [localDay(), 'Gozo Rope Works Ltd'];
  const paid = { account: ACCOUNTS.aurelia.main.number, date, amount: -50, partnerName: name, narrative: 'Rope' };
  // The row that comes back carries the id by which the category of this payment is set later.
  const [row] = sandbox.portal.holder('aurelia').addRows([paid]);
  await bridge.bankSyncHistory(mcId);
  const vendor = { ...SUPPLIERS.chandler, name };
  const pdf = await invoicePdf({ vendor, buyer: BUYERS.aurelia, number: 'KM-7003', total: 1000, date });
  sandbox.network.bills.receive(AURELIA, 'ropes.pdf', pdf, { channel: 'upload' });
  await bridge.syncLogNow(null);
  // To Pay has been open since the start and is not opened again, so each round has to reach the
  // page by itself. The second category proves that the bill follows a change and not just the
  // first assignment.
  for (const [category, line] of [
    ['Maintenance & repairs', 'Routine maintenance'],
    ['Fuel & bunkering', 'Fuel & lubricants'],
  ] as const) {
    await bridge.bankSetCategory(mcId, String(row?.id), category);
    await expect(listRow(page, 'KM-7003')).toContainText(line);
  }
});
