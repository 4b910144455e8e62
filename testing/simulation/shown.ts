/** What a device shows on screens that are not drawn from its database alone: cash, the budget's report and payslips. */
import { THIS_YEAR } from './belongings';
import { type Facts, gather } from './facts';
import type { Mac } from './mac';
import type { Office } from './office';

/**
 * The facts are named as `cashFacts` and `reportFacts` name them for the service, so both sides
 * can be compared by key.
 */
export async function factsShownBy({ clock, cashBox }: Office, { bridge, mcId }: Mac): Promise<Facts> {
  const cash = await clock.run(bridge.cashMoves(mcId, cashBox));
  const report = await clock.run(bridge.budget2Report(mcId, THIS_YEAR));
  const runs = await bridge.payrollRunsList(mcId);
  // A stale answer counts as a failure too, since old entries would otherwise pass for the
  // device's present state.
  if (!cash.ok || cash.stale) throw new Error('The cash box could not be read although the faults had ended.');
  const posted = cash.items.filter(({ state }) => state === 'posted');
  const payslips = runs.flatMap((run) => run.payslips);
  return gather([
    ...posted.map(({ what, amountMinor }) => [`cash ${what}`, amountMinor] as const),
    ...payslips.map(({ ref, status }) => [`payslip ${ref}`, status] as const),
    ...reportFacts(report?.totals),
  ]);
}

/**
 * Values become JSON text, so nested totals compare by content and not by identity. Without totals
 * there are no facts.
 */
export function reportFacts(totals: object | undefined) {
  return Object.entries(totals ?? {}).map(([name, value]) => [`report ${name}`, JSON.stringify(value)] as const);
}
