/*
 * Checks the budget figures the bridge returns, without looking at the page. One test sets a
 * company's report against its bank transfers, cash withdrawals and monthly series; the others
 * follow an older budget through migration and an offline restart, and an approval as two roles
 * see it. The sandbox's own books serve as the second source for some checks. Amounts ending in
 * `_minor` are whole minor units, so they can be compared exactly.
 */
import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { linesFingerprint } from '#shared/budget/plan/versions';
import { sum, sumBy } from '#shared/collections';
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import { thisYear } from '#testing/window/budget';

/**
 * The assertion fails with the whole answer printed, refusal included. The cast is needed because
 * `expect` doesn't narrow a type.
 */
function answered<Answer extends { ok: boolean }>(answer: Answer): Extract<Answer, { ok: true }> {
  expect(answer).toMatchObject({ ok: true });
  return answer as Extract<Answer, { ok: true }>;
}

test('Aurelia’s report agrees with her ledger and with the service, and her series add up to it', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo();
  const { bridge, sandbox } = app;
  const { year, month } = dayParts(localDay());
  await bridge.budget2State(mcId);
  // A missing report gives undefined, which isn't an empty list, so the poll waits for the report
  // as well as for its conversions.
  await expect.poll(async () => (await bridge.budget2Report(mcId, year))?.unconverted).toEqual([]);
  const { report } = answered(await bridge.b0250Dept(mcId, year, null));
  const line = (head: string) => report.lines.find((each) => each.head === head);

  const { transfers } = await bridge.bankStoredTransactions(mcId, {
    filter: { dateFrom: `${year}-01-01`, dateTo: `${year}-12-31` },
    limit: 5000,
    scope: 'company',
  });
  // Outgoing transfers count as positive and incoming ones as zero. Rounding comes after the sum
  // to drop float noise: -10.10 and -20.20 give 3030.
  const spentOn = (category: string) =>
    Math.round(100 * sumBy(transfers, (txn) => (txn.category === category && txn.amount < 0 ? -txn.amount : 0)));
  // What went into a cash box is no longer apart: it is spent there.
  const drawn = async () => (await bridge.cashAtm(mcId)).filter(({ on }) => on.startsWith(String(year)));
  await expect.poll(async () => sumBy(await drawn(), ({ minor }) => minor)).toBe(report.totals.unaccounted_minor);
  // The first premium is paid in mid-January, and the first charter is in May.
  if (month > 5) expect(line('O01')?.apa_minor).toBeGreaterThan(0);
  // A charter’s fuel counts against its advance from the day its bill is approved; the ledger knows what was paid.
  const fuel = await bridge.budget2Movements(mcId, year, line('O01')?.qzid ?? '');
  const paidForFuel = sumBy(fuel.movements, (row) => (row.state === 'paid' ? row.amount_minor : 0));
  expect(paidForFuel).toBe(spentOn('Fuel & bunkering'));
  // One digit of precision accepts a ratio within 0.05 of 0.85. A missing line or nothing paid
  // divides by zero, and that fails too.
  if (month > 1) expect(spentOn('Insurance') / (line('P03')?.paid_minor ?? 0)).toBeCloseTo(0.85, 1);
  expect(report.totals).toEqual(sandbox.network.budget.reportOf(AURELIA, year)?.totals);

  const { view } = answered(await bridge.b0250Series(mcId, year, {}));
  // Months without a figure are null and add nothing.
  const totalOf = (column: (number | null)[]) => sum(column.map((figure) => figure ?? 0));
  expect(totalOf(view.total.plan_minor)).toBe(report.totals.budget_minor);
  expect(totalOf(view.total.paid_minor)).toBe(report.totals.paid_minor);
  expect(totalOf(view.apart.unbudgeted.paid_minor)).toBe(report.totals.unbudgeted_minor);
  for (const { qzid, paid_minor } of report.lines) {
    const { movements } = await bridge.budget2Movements(mcId, year, qzid);
    // This goes by `counts`, not by `state` as the fuel check does: it asks which rows make up the
    // line's paid figure.
    expect(sumBy(movements, (row) => (row.counts === 'paid' ? row.amount_minor : 0))).toBe(paid_minor);
  }
  expect((await bridge.budget2Charters(mcId, year)).charters.length).toBeGreaterThanOrEqual(7);
});

test('the pilot outlasts an offline restart and leaves Halcyon out, and a first budget keeps its ids', async ({
  openDemo,
}) => {
  const { app, mcId, mcIdOf } = await openDemo();
  const [meridian, lastYear] = [mcIdOf('management'), thisYear() - 1];
  await app.bridge.budget2State(mcIdOf('holding'));
  expect(await app.bridge.budget2AddLine(mcIdOf('holding'), thisYear(), null, 'Audit')).toMatchObject({ code: 2870 });

  const idsOf = async () => {
    const detail = await app.bridge.budget2Plan(meridian, lastYear);
    return { carried: detail?.carried, plan: detail?.plan.qzid, lines: detail?.lines.map(({ qzid }) => qzid) };
  };
  const first = await idsOf();
  expect(first.carried).toBe(true);
  await app.bridge.budget2Migrate(meridian, lastYear);
  // The ids were read before migrating, so equality here shows that the plan and its lines kept
  // them while `carried` turned false.
  await expect.poll(idsOf).toEqual({ ...first, carried: false });
  expect(app.sandbox.network.budget.findYear(DEMO_COMPANIES.management.uid, lastYear)?.plan.body.version).toBe(1);

  // Going offline before the restart means the app has to start, and answer, without the service.
  app.sandbox.setOffline(true);
  await app.restart();
  expect(await app.bridge.budget2State(mcId)).toMatchObject({ on: true });
});

test('the owner approves next year on her own computer, and Sofia reads only Interior', async ({ openDemo }) => {
  const { app: owner, mcId } = await openDemo({ as: 'owner' });
  const next = thisYear() + 1;
  await owner.bridge.budget2State(mcId);
  const lines = (await owner.bridge.budget2Plan(mcId, next))?.lines ?? [];
  // The approval names version 1 and a fingerprint of the lines, so they have to be the lines just
  // read.
  expect(await owner.bridge.budget2Approve(mcId, next, 1, linesFingerprint(lines))).toMatchObject({ version: 1 });
  await expect.poll(async () => (await owner.bridge.budget2Report(mcId, next))?.plan.status).toBe('approved');

  const { app: sofia, mcId: hers } = await openDemo({ as: 'crew' });
  await sofia.bridge.budget2State(hers);
  const { report, source } = answered(await sofia.bridge.b0250Dept(hers, next, 'interior'));
  expect([source, report.plan.status, report.lines.map(({ head }) => head)]).toEqual([
    'server',
    'approved',
    ['O04', 'O06'],
  ]);
  // The same crew member who was given one department is refused the whole report.
  await expect(sofia.bridge.budget2Report(hers, next)).rejects.toThrow();
});
