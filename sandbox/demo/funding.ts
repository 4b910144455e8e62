/** Aurelia has a floor, and her owner has been asked for money three times. Boreas has no floor. */
import type { Sandbox } from '#sandbox/sandbox';
import type { BreakdownRow, CashCall } from '#shared/cash/forecast';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { addDays, HOUR_MS, localDay, mondayOf } from '#shared/days';
import { record } from '#shared/values';
import { DEMO_COMPANIES, DEMO_PEOPLE } from './people';

/**
 * Sets Aurelia's cash rules and plays out three requests for money to her owner: one paid in full,
 * one cancelled and one paid in part. Each step runs through a helper that moves the network's
 * clock to the morning in question and puts it back afterwards. That clock is shared, so steps
 * must be awaited one by one; overlapping steps would run at each other's times.
 */
const { aurelia } = DEMO_COMPANIES;
const FLOOR_MINOR = 10_000_000;

/**
 * The rules are replaced as a whole, so the spreads carry over the other rules and the other cash
 * settings. Without them, setting the floor would drop the rest.
 */
export function setAureliasFloor({ network }: Sandbox, floor_minor: number): void {
  const { rules } = network.directory.company(aurelia.uid);
  network.syncLog.setRules(aurelia.uid, { ...rules, cash: { ...record(rules?.cash), floor_minor } });
}

/** As her confirmed VAT profile has it. The service's default is private use. */
function setAureliasVatUse({ network }: Sandbox): void {
  const { rules } = network.directory.company(aurelia.uid);
  const vat = { kind: 'commercial', reclaim_bp: 10_000, source: 'operator' };
  network.syncLog.setRules(aurelia.uid, { ...rules, budget: { ...record(rules?.budget), vat } });
}

/** Does something as of that morning. */
export async function at<Result>({ network }: Sandbox, day: string, work: () => Result): Promise<Awaited<Result>> {
  const { clockSkewMs } = network;
  // Moves the clock by the gap between now and 09:15 UTC on the given day: midnight plus 9.25
  // hours.
  network.clockSkewMs += Math.round(Date.parse(day) + 9.25 * HOUR_MS - now());
  try {
    // The await matters: without it, finally would restore the clock while asynchronous work was
    // still running. A failure restores it too.
    return await work();
  } finally {
    network.clockSkewMs = clockSkewMs;
  }
}

/** A top-up for four weeks, as the forecast then proposed it. */
function topUp(amount_minor: number, due_on: string) {
  const breakdown: BreakdownRow[] = [
    { what: 'payroll', minor: 4_200_000, class: 'firm', on: null, names: [] },
    { what: 'reserve', minor: 1_125_000, class: 'firm', on: null, names: [] },
    { what: 'planned', minor: amount_minor - 3_871_640, class: 'plan', on: null, names: [] },
  ];
  const out = sumBy(breakdown, ({ minor }) => minor);
  // For 9,000,000, needed is 8,587,450 and the lowest balance 1,412,550. Adding the top-up gives
  // 10,412,550, which is 412,550 above the floor.
  const needed = amount_minor - 412_550;
  const lowest = FLOOR_MINOR - needed;
  const ask_by = addDays(due_on, -10);
  // Both ends count, so 27 days on makes 28 days, the four weeks from the third to the sixth.
  const covers = { unit: 'week', first: 3, last: 6, from: due_on, to: addDays(due_on, 27) } as const;
  const working = {
    ...{ as_of: ask_by, opening_minor: null, before_on: due_on, balance_before_minor: lowest + out },
    ...{ money_out_minor: out, money_in_minor: 0, lowest_minor: lowest, lowest_on: covers.to },
    ...{ floor_minor: FLOOR_MINOR, needed_minor: needed, cautious_minor: amount_minor + 1_000_000 },
  };
  const topup = { ask_by, covers, working, confidence: 'high' } as const;
  return { amount_minor, due_on, breakdown, floor_minor: FLOOR_MINOR, low_minor: lowest, topup };
}

export async function seedFunding(sandbox: Sandbox): Promise<string[]> {
  const { calls } = sandbox.network.cashForecast;
  const manager = sandbox.network.budget.actor(aurelia.uid, DEMO_PEOPLE.manager.uid);

  // Due on a Monday, and drafted and sent ten days earlier. Even with zero weeks the request
  // therefore lies in the past.
  function ask(minor: number, weeksAgo: number): Promise<CashCall> {
    const draft = topUp(minor, addDays(mondayOf(localDay()), -7 * weeksAgo));
    return at(sandbox, draft.topup.ask_by, async () => {
      const call = await calls.draft(aurelia.uid, draft, manager);
      await calls.send(aurelia.uid, call, manager);
      return call;
    });
  }

  // The money arrives three days before the due date, a week after the request.
  function pay(call: CashCall, minor: number): Promise<void> {
    const on = addDays(call.due_on, -3);
    return at(sandbox, on, () => calls.receive(aurelia.uid, call, { minor, on, txn: null }));
  }

  setAureliasFloor(sandbox, FLOOR_MINOR);
  setAureliasVatUse(sandbox);
  await pay(await ask(9_000_000, 8), 9_000_000);
  const dropped = await ask(6_000_000, 4);
  const reason = 'The yard moved its invoice to next month.';
  // Six days before it was due, and so four days after it was sent.
  await at(sandbox, addDays(dropped.due_on, -6), () => calls.cancel(aurelia.uid, dropped, manager, reason));
  // Leaves 3,000,000 of this request unpaid.
  await pay(await ask(8_000_000, 0), 5_000_000);
  return [];
}
