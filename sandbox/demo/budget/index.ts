/**
 * Aurelia has last year, a running year and a proposal for the next. Boreas has no plan yet for this year, and the
 * next was sent back. Meridian still plans by category, and Halcyon is outside the pilot.
 */
import { derivedId } from '#sandbox/network/budget/budgets';
import { hashHex } from '#sandbox/network/crypto';
import type { Sandbox } from '#sandbox/sandbox';
import { withFigures } from '#shared/budget/engine/phasing';
import { firstWindow, newPlanBody } from '#shared/budget/plan/bodies';
import type { LineBody, PeriodBody, PlanBody, Season } from '#shared/budget/plan/records';
import { now } from '#shared/clock';
import { addDays, dayParts, daysBetween, HOUR_MS, localDay } from '#shared/days';
import { PAID_BY_CARD } from '../books/stories';
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoPersonName } from '../people';
import { aureliaCharters, aureliaYear, boreasYear } from './calendar';
import { aureliaLines, bodyOf, boreasLines, type DemoLine, MARKET_SET, SHORE_POWER } from './lines';

const { aurelia, boreas, management } = DEMO_COMPANIES;

const MED: Season = { key: 'med', label: 'Med season', from: '04-01', to: '10-31' };
/**
 * The second season runs over the new year, so its end comes before its start in the calendar.
 */
const TWO_SEASONS: Season[] = [
  { key: 'med', label: 'Med season', from: '05-15', to: '09-30' },
  { key: 'caribbean', label: 'Caribbean season', from: '12-01', to: '04-15' },
];
/**
 * In cents, so 18 million euros. The profile and the basis of the reserve both use it and have to
 * agree.
 */
const HULL_VALUE_MINOR = 1_800_000_000;

/**
 * The figures of use follow from the calendar: three trips of 7 nights touch 24 days, 24 days with
 * 6 guests make 144 guest days, the seven weeks are the entries of `CHARTERS`, and 9 crew for 365
 * days make 3,285.
 */
const AURELIA_PLAN: Partial<PlanBody> = {
  seasons: [MED],
  benchmark_set: MARKET_SET,
  profile: {
    ...{
      loa_cm: 4500,
      band: '40-50',
      hull: 'motor',
      age: '6-10',
      crew_on_paper: 9,
      hull_value_minor: HULL_VALUE_MINOR,
    },
    ...{ use: 'charter_and_owner', programme: 'med_single', pattern: 'med_charter' },
  },
  use: {
    ...{
      owner_days: 24,
      owner_guests: 6,
      owner_guest_days: 144,
      charter_weeks: 7,
      charter_guests: 10,
      crew_days: 3285,
    },
    ...{ engine_h_owner: 220, engine_h_charter: 336, generator_h_owner: 1200, generator_h_charter: 1100 },
    marina_nights: 40,
  },
};

/**
 * Trips of 9 and 13 nights touch 10 and 14 days, so 24 owner days, and with 4 guests 96 guest
 * days.
 */
const BOREAS_PLAN: Partial<PlanBody> = {
  seasons: TWO_SEASONS,
  season: firstWindow(TWO_SEASONS),
  profile: { loa_cm: 2800, band: '24-30', hull: 'motor', age: '6-10', use: 'private', programme: 'two_seasons' },
  use: { owner_days: 24, owner_guests: 4, owner_guest_days: 96, engine_h_owner: 180, generator_h_owner: 700 },
};

/** Does something at that hour of an earlier day. */
function on<Result>({ network }: Sandbox, day: string, hour: number, work: () => Result): Result {
  // Kept so that the old value can be put back exactly, also when one call runs inside another.
  const { clockSkewMs } = network;
  // A bare date is parsed as midnight UTC, so the hours count from there, and 9.3 means 9:18.
  // `Math.min` lets the clock go back only: for a moment still ahead it stays where it is.
  network.clockSkewMs += Math.min(0, Math.round(Date.parse(day) + hour * HOUR_MS - now()));
  try {
    return work();
  } finally {
    // Runs even when `work` throws, so one failed step can't leave the clock turned back. `work`
    // has to finish before it returns, since anything it left for later would run at the present
    // time.
    network.clockSkewMs = clockSkewMs;
  }
}

/** Does something when that share of this year so far had passed, so that its story fits into any time of the year. */
function thisYear<Result>(sandbox: Sandbox, share: number, work: () => Result): Result {
  const newYear = `${localDay().slice(0, 4)}-01-01`;
  // On 1 July of a common year 181 days have passed, so a share of 0.4 gives day 72, 14 March, at
  // 7 + 3.6 hours or 10:36. The hour grows with the share, which keeps steps that fall on the same
  // day in order.
  return on(sandbox, addDays(newYear, Math.floor(daysBetween(newYear, localDay()) * share)), 7 + 9 * share, work);
}

/**
 * The same company, year and head give the same id, so a line can be named later without being
 * looked up. A line without a head goes by its name.
 */
function lineId(uid: string, year: number, headOrName: string): string {
  return derivedId('demo_line', uid, year, headOrName);
}

/** Writes a draft, and answers how its people take it further. */
function draft(
  { network: { budget } }: Sandbox,
  uid: string,
  year: number,
  fields: Partial<PlanBody>,
  lines: DemoLine[],
) {
  const plan = derivedId('budget', uid, year);
  const body = { ...newPlanBody({ fiscal_year: year, kind: 'vessel' }), ...fields };
  const id = (headOrName: string) => lineId(uid, year, headOrName);
  // The id rests on the head or the name, so within a plan these must differ, and a line with
  // neither would get the id of an empty name.
  const rows = lines.map((line) => ({ qzid: id(line.head ?? line.name ?? ''), body: bodyOf(line, plan, body) }));
  budget.write(uid, 'rec.budget', plan, body);
  // The figures need the whole set of lines at once, because one line can be a share of another,
  // as repairs are of the yard work.
  for (const row of withFigures(rows, body)) budget.write(uid, 'rec.budget_line', row.qzid, row.body);

  function edit(head: string, changes: Partial<LineBody>): void {
    // Reads the lines back from the budget rather than using `rows`, so what was changed since the
    // draft is kept.
    const edited = budget.year(uid, year).lines.map((row) => ({
      ...row,
      body: row.qzid === id(head) ? { ...row.body, ...changes } : row.body,
    }));
    // All lines go in, but only the changed one is written. That is enough for O07 and O08, the
    // heads edited here, since no other line is a share of them.
    for (const row of withFigures(edited, body).filter(({ qzid }) => qzid === id(head))) {
      budget.write(uid, 'rec.budget_line', row.qzid, row.body);
    }
  }

  const as = (who: DemoPersonName) => budget.as(uid, year, DEMO_PEOPLE[who].uid);
  // The functions keep the company and year of this draft, so a caller names just a head and a
  // person.
  return { id, edit, as, owner: budget.ownersPhone(uid, year) };
}

type Plan = ReturnType<typeof draft>;

/**
 * A period's id comes from its first day, so two periods of one company must not start on the same
 * day.
 */
function writeCalendar({ network: { budget } }: Sandbox, uid: string, periods: PeriodBody[]): void {
  for (const body of periods) budget.write(uid, 'rec.period', derivedId('demo_period', uid, body.starts_on), body);
}

/**
 * Takes a year through draft, proposal and approval, in that order. It suits this year or an
 * earlier one: for the next year the autumn dates may still lie ahead, and `on` doesn't turn the
 * clock forward.
 */
function approvedYear(sandbox: Sandbox, year: number, level: number): Plan {
  const plan = on(sandbox, `${year - 1}-11-18`, 9.3, () => {
    writeCalendar(sandbox, aurelia.uid, aureliaYear(year));
    return draft(sandbox, aurelia.uid, year, AURELIA_PLAN, aureliaLines(year, level));
  });
  on(sandbox, `${year - 1}-11-26`, 14.6, () => plan.as('captain').propose('Seven charter weeks, as Marco expects.'));
  on(sandbox, `${year - 1}-12-03`, 17.2, () => plan.owner.approve());
  return plan;
}

function moveMoney(sandbox: Sandbox, { id, as }: Plan): void {
  // Takes whole euros and heads, and answers the move, which the caller needs to decline or cancel
  // it.
  const ask = (who: DemoPersonName, from: string, to: string, euros: number, reason: string) =>
    as(who).move({ from: id(from), to: id(to), amount_minor: euros * 100, reason }).move;
  // Four requests with different ends: the second is declined by the manager and the third
  // withdrawn by the person who asked, while the first and the last get no answer here. The shares
  // must rise so that each answer comes after its request.
  thisYear(sandbox, 0.4, () => ask('captain', 'O07', 'O06', 500, 'New linen for the guest cabins'));
  const toys = thisYear(sandbox, 0.55, () => ask('captain', 'O08', 'O07', 1_200, 'A second paddle board and a foil'));
  thisYear(sandbox, 0.56, () =>
    as('manager').decideMove(toys, 'decline', 'Keep the repairs money until after the yard.'),
  );
  const wine = thisYear(sandbox, 0.7, () => ask('crew', 'O06', 'O04', 120, 'Rosé for the family cruise'));
  thisYear(sandbox, 0.71, () => as('crew').cancelMove(wine));
  thisYear(sandbox, 0.995, () => ask('captain', 'O08', 'P10', 1_500, 'The stabiliser seals were not in the quote'));
}

/** On the year that the bill is of, which in January may be the one before. */
function placeBill({ network: { bills, budget } }: Sandbox, number: string, headOrName: string): void {
  const bill = bills.of(aurelia.uid).find(({ body }) => body.money.invoice_number === number);
  // The bills have to be in the sandbox before the budgets are seeded. A wrong number stops the
  // seeding here instead of leaving a line without its bill.
  if (!bill) throw new Error(`The demo has no bill ${number}.`);
  const line = lineId(aurelia.uid, dayParts(bill.body.money.issue_date ?? localDay()).year, headOrName);
  const [target, amount_minor] = [`qz:bill:${bill.id}`, Number(bill.body.money.amount)];
  // One part takes the whole amount, so the parts add up to the bill.
  const parts = [{ line, funding: 'owner', amount_minor }];
  budget.write(aurelia.uid, 'rec.alloc', allocId(target), { v: 1, target, currency: 'EUR', amount_minor, parts });
}

function allocId(target: string): string {
  // Built from the bill alone, so a bill has one allocation id whichever line it is placed on.
  return `qz:rec:${hashHex(`alloc|${target}`)}`;
}

function runningYear(sandbox: Sandbox, year: number): void {
  const plan = approvedYear(sandbox, year, 1);
  const { id, edit, as, owner } = plan;
  thisYear(sandbox, 0.2, () => {
    // The approved plan is opened for revision before the line is changed and then proposed again.
    // The edit raises O07 from 31,000 to 33,000 euros, and no approval follows here.
    as('captain').revise('The tender needs a new cover and fenders');
    edit('O07', { annual_minor: 3_300_000 });
  });
  thisYear(sandbox, 0.21, () => as('captain').propose());
  moveMoney(sandbox, plan);
  thisYear(sandbox, 0.96, () => owner.comment(id('P10'), 'Why are the stabilisers above what we planned?'));
  thisYear(sandbox, 0.97, () => as('captain').comment(id('P10'), 'The yard found worn seals once the fins were off.'));
  thisYear(sandbox, 0.98, () => {
    // Read inside the callback, while the clock is turned back, so the note bears the time of the
    // story.
    const at = sandbox.network.nowIso();
    const text = 'Only the teak deck has needed repair so far.';
    edit('O08', { variance_note: { text, by: DEMO_PEOPLE.captain.uid, at, spoken: false } });
  });
  // Shore power has no head and is found by its name, the other two bills by their heads.
  placeBill(sandbox, 'PSC-10482', SHORE_POWER);
  placeBill(sandbox, 'F-0811', 'P09');
  placeBill(sandbox, PAID_BY_CARD.number, 'P05');
}

function proposedYear(sandbox: Sandbox, year: number): void {
  const { id, edit, as, owner } = thisYear(sandbox, 0.9, () => {
    // Puts in only the second and third charters of next year. The rest of the calendar comes from
    // the copy in the next step.
    writeCalendar(sandbox, aurelia.uid, aureliaCharters(year).slice(1, 3));
    return draft(sandbox, aurelia.uid, year, AURELIA_PLAN, aureliaLines(year, 1.04));
  });
  thisYear(sandbox, 0.91, () => as('captain').copyCalendar(year - 1));
  thisYear(sandbox, 0.92, () => as('captain').propose('This year’s prices and 4% more.'));
  thisYear(sandbox, 0.94, () => owner.askChanges({ comment: 'Can the new toys wait a year?', line: id('O07') }));
  thisYear(sandbox, 0.95, () => {
    as('captain').comment(id('O07'), 'They can. I have taken them out.');
    // With prices up 4% the draft had 32,200 here, so this takes 4,200 euros out before the plan
    // is proposed again.
    edit('O07', { annual_minor: 2_800_000 });
  });
  thisYear(sandbox, 0.96, () => as('captain').propose('Without the new toys.'));
}

function yearSentBack(sandbox: Sandbox, year: number): void {
  // `year` is the next one, so this writes the running year's calendar, as of the December before
  // it. It must come first, because `copyCalendar` below takes its periods from that year.
  on(sandbox, `${year - 2}-12-10`, 10, () => writeCalendar(sandbox, boreas.uid, boreasYear(year - 1)));
  const { id, as, owner } = thisYear(sandbox, 0.93, () =>
    draft(sandbox, boreas.uid, year, BOREAS_PLAN, boreasLines(year)),
  );
  thisYear(sandbox, 0.94, () => as('manager').copyCalendar(year - 1));
  thisYear(sandbox, 0.95, () => as('manager').propose('Two seasons, as this year.'));
  const comment = 'Please bring it down to €480,000. Maintenance looks high.';
  // The target in cents has to match the 480,000 euros in the comment.
  thisYear(sandbox, 0.97, () => owner.askChanges({ comment, line: id('P09'), target_total_minor: 48_000_000 }));
  thisYear(sandbox, 0.98, () =>
    as('manager').comment(id('P09'), 'It holds the antifouling. I will ask for a second quote.'),
  );
}

/**
 * The amounts hang together: 75 basis points of 18 million euros is 135,000 a year, and a twelfth
 * of that is 11,250 a month. Whoever changes the hull value or the rate has to work out both
 * again.
 */
function keepReserve({ network: { budget } }: Sandbox, year: number): void {
  const survey = { what: 'Five-year special survey', from: `${year + 1}-11-02`, to: `${year + 1}-12-15` };
  budget.write(aurelia.uid, 'rec.reserve', derivedId('reserve', aurelia.uid), {
    v: 1,
    target_annual_minor: 13_500_000,
    monthly_minor: 1_125_000,
    basis: { hull_value_minor: HULL_VALUE_MINOR, bp: 75 },
    account: null,
    opening_minor: 31_000_000,
    opening_on: `${year}-01-01`,
    calls: [{ ...survey, estimate_minor: 28_000_000 }],
  });
}

/** The service makes a year v2 when it is first read, and the app reads the running year as soon as it starts. */
function planByCategory({ network: { budget } }: Sandbox, fiscal_year: number): void {
  const euros = { Other: 42_000, 'Payroll & crew': 80_000, 'Travel & transport': 1_200, 'Banking fees': 500 };
  const lines = Object.entries(euros).map(([category, amount]) => ({ category, annualCents: amount * 100 }));
  const object = derivedId('budget', management.uid, fiscal_year);
  // The same id without its prefix, so the body and the object it is stored under agree.
  const record_id = object.replace('qz:rec:', '');
  budget.write(management.uid, 'rec.budget', object, {
    record_id,
    fiscal_year,
    currency: 'EUR',
    start_month: 1,
    plan: { lines },
    rev: 1,
  });
}

/**
 * The pilot is turned on before any plan is written, and the running year comes before the next,
 * which copies its calendar. Both need the bills to be there already.
 */
export function seedBudgets(sandbox: Sandbox): string[] {
  const { year } = dayParts(localDay());
  sandbox.network.fleet.turnOn();
  sandbox.network.budgetPilot.turnOn(aurelia.uid, boreas.uid, management.uid);
  approvedYear(sandbox, year - 1, 0.95);
  runningYear(sandbox, year);
  proposedYear(sandbox, year + 1);
  keepReserve(sandbox, year);
  yearSentBack(sandbox, year + 1);
  // Each category plan is written as of 15 December of the year before it.
  for (const each of [year - 1, year]) on(sandbox, `${each - 1}-12-15`, 11, () => planByCategory(sandbox, each));
  return [];
}
