/** The report's cards on money that comes and goes beside the budget: charters, cash, advances and the accounts. */
import { coversWords, payrollName } from '#pages/cash/words';
import type { ScreenBlock } from '#pages/kit/screens/blocks';
import { stateWords as apaStateWords } from '#pages/provisioning/charters/words';
import type {
  ApaRow,
  ApaSection,
  CashSection,
  ChartersSection,
  ReconciliationSection,
  ReportTopUp,
} from '#shared/budget/service-reports/owner-report';
import { unique } from '#shared/collections';
import { addDays, dayParts } from '#shared/days';
import { compareText, joinPresent, joinWords, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayAndMonth, dayLong, monthName } from '#shared/written-days';
import { dayOf, HOME_ZONE } from '#shared/zones';
import { sumsInWords } from '../../charter/advance/week-words';
import { m0, m2, momentWords, note, s2 } from '../words';

/**
 * Takes off the lead that would repeat the row's own label, up to and including the first “= ”.
 * For “Charter costs from the APAs 100 + 50 = 150” only “150” is left. Words that don't match the
 * pattern stay as they are.
 */
const APA_COSTS_LEAD = /^Charter costs from the APAs.*?= /;

/**
 * Sections that are missing count as zero: no closed charters reads as 0 closed with zero fees,
 * and no APA costs as zero without a line beneath. The net cost comes ready from the report and
 * isn't worked out here from the rows above it.
 */
export function chartersCard(charters: ChartersSection, ccy: string): ScreenBlock {
  const { weeks, closed, fees_minor, net_income_minor, apa_costs, net_cost_minor } = charters;
  const rows = [
    {
      k: `Charter fees · ${plural(weeks, 'week')}`,
      sub: `${closed?.count ?? 0} closed · ${m0(closed?.fees_minor ?? 0, ccy)}`,
      v: m0(fees_minor, ccy),
    },
    { k: 'Net income', sub: 'after commission', v: m0(net_income_minor, ccy) },
    {
      k: 'Charter costs from the APAs',
      sub: apa_costs?.words.replace(APA_COSTS_LEAD, ''),
      v: m0(apa_costs?.minor ?? 0, ccy),
    },
    { k: 'Net cost of ownership', sub: 'projection − charter net income', v: m0(net_cost_minor, ccy) },
  ].map((row) => ({ ...row, strong: true }));
  return { k: 'card', title: '03 · Charters', body: [{ k: 'kv', rows }] };
}

function topUpWords({ ask_today, ask_by, covers, confidence }: ReportTopUp, unasked: string | false): string {
  return joinPresent([
    ask_today ? 'ask today' : `ask by ${dayLong(ask_by)}`,
    covers && coversWords(covers),
    `${confidence} confidence`,
    unasked,
  ]);
}

/** The first week that ends below the floor, and the payroll if that takes it there. */
function shortfallWords({ weeks, floor_minor, topups }: CashSection, ccy: string, today: string): string {
  // Strictly below, so a week that ends exactly on the floor isn't short. Without a floor only a
  // negative balance counts. `find` takes the first match, so the weeks have to be in date order
  // for this to be the earliest one.
  const short = weeks.find(({ without_minor }) => without_minor < (floor_minor ?? 0));
  if (!short) return '';
  // Only the first top-up's breakdown is searched. A payroll that is listed under a later one
  // isn't mentioned.
  const payroll = topups[0]?.breakdown.find(({ what }) => what === 'payroll');
  const on = payroll?.on ?? '';
  // The week takes its first day and the six after it: one that starts on the 3rd includes the 9th
  // but not the 10th. Days are compared as text, and the empty string of a missing payroll sorts
  // before any start, so it fails the first test.
  const isThen = on >= short.starts && on < addDays(short.starts, 7);
  const paid = payroll && isThen && `, when ${payrollName(on, today)} of ${m2(payroll.minor, ccy)} goes out`;
  const fall = `the account falls to ${m2(short.without_minor, ccy)} in the week of ${dayAndMonth(short.starts)}`;
  // The leading space is part of the result, because the caller puts this straight after its own
  // full stop. `paid` may be `undefined` or `false`, which must not be printed.
  return ` Without top-ups ${fall}${paid || ''}.`;
}

export function cashCard(cash: CashSection, ccy: string, asOf: string): ScreenBlock {
  const { topups, requests, opening, floor_minor } = cash;
  // Only the first two top-ups are shown, however many the forecast holds.
  const [first, second] = topups;
  const rows = [];
  if (first) {
    // Said of the first top-up only, and just while there is no request at all. The time is that
    // of the report, not of the reader's clock.
    const unasked = !requests?.length && `not asked yet at ${momentWords(asOf).time}`;
    const k = `Funding request: ${m0(first.amount_minor, ccy)} by ${dayAndMonth(first.due_on)}`;
    rows.push({ k, sub: topUpWords(first, unasked), v: '' });
  }
  if (second) {
    const k = `Funding request · ${m0(second.amount_minor, ccy)} due ${dayLong(second.due_on)}`;
    rows.push({ k, sub: topUpWords(second, false), v: '' });
  }
  // Without an operating account the opening itself stands in for it, so the difference below
  // becomes zero and nothing is said to be recorded since.
  const operating = opening.accounts.find(({ role }) => role === 'operating');
  const { day, time } = momentWords(operating?.at ?? opening.at);
  // The forecast starts from what has left the account since, as the cash page does.
  const since = opening.minor - (operating?.minor ?? opening.minor);
  // With an opening balance of 90,000 and 100,000 on the operating account, the difference told
  // here is −10,000.
  const recorded = since === 0 ? '' : `, with ${s2(since, ccy)} recorded since`;
  const balance = `Opening balance ${m2(opening.minor, ccy)} (operating account, ${day} ${time}${recorded})`;
  const body: ScreenBlock[] = [
    ...(rows.length > 0 ? [{ k: 'kv', rows } as const] : []),
    note(`${balance} · floor ${m0(floor_minor ?? 0, ccy)}.${shortfallWords(cash, ccy, dayOf(asOf, HOME_ZONE))}`),
    { k: 'acts', acts: [{ id: 'cash', label: 'Cash' }] },
  ];
  return { k: 'card', title: '05 · Cash in the next 60 days', body };
}

/**
 * Until something is settled, the cell tells what was received. Amounts are in the charter's own
 * currency, and in the report's only if the row names none.
 */
function settlementWords({ settlement, received_minor, currency }: ApaRow, ccy: string): string {
  if (!settlement) return `APA received ${m0(received_minor, currency ?? ccy)}`;
  return `${settlement.kind === 'refund' ? 'Refund' : 'Top-up'} ${m2(settlement.minor, currency ?? ccy)}`;
}

/**
 * Without a settlement the charter's state decides, and a planned one counts as open. With one,
 * anything not yet matched is “Settling”. A matched top-up always reads “Closed”, but a matched
 * refund does so only once the charter itself is closed, and is “Settled” until then.
 */
function stateWords({ settlement, open, state, opened_on }: ApaRow): string {
  if (!settlement) {
    const isOpen = open || isOneOf(state, ['planned', 'open']);
    return isOpen ? joinPresent(['Open', opened_on && `from ${dayLong(opened_on)}`]) : apaStateWords(state);
  }
  const { state: how, kind, on } = settlement;
  const isMatched = how === 'matched';
  const whenMatched = state === 'closed' || kind !== 'refund' ? 'Closed' : 'Settled';
  // The inner join, with a space, keeps how it was settled and its day together as one part of the
  // outer list.
  return joinPresent([isMatched ? whenMatched : 'Settling', joinPresent([how, on && dayLong(on)], ' ')]);
}

/** What was settled with the charterers this year. Money other than the report's is told apart. */
function sumsWords({ rows, refunds_minor, topups_minor }: ApaSection, ccy: string): string {
  // Only matched settlements count, and only those in another currency. Rows in the report's
  // currency are left out because the section's own totals are given for that one, and adding them
  // would count them twice.
  const foreign = rows.flatMap(({ currency, settlement }) =>
    currency && currency !== ccy && settlement?.state === 'matched' ? { ...settlement, currency } : [],
  );
  // The order of `true` and `false` must match the names on the left: refunds first, then every
  // other kind.
  const [refunds, topUps] = [true, false].map((isRefund) =>
    foreign.filter(({ kind }) => (kind === 'refund') === isRefund),
  );
  // Each foreign amount goes in as an entry of its own and is never added to the report's sum
  // here, since the currencies differ.
  const sum = (minor: number, others: typeof foreign = []) =>
    sumsInWords([{ currency: ccy, minor }, ...others], ccy, m0);
  return `Refunds this year ${sum(refunds_minor, refunds)} · top-ups ${sum(topups_minor, topUps)}`;
}

/** What the charterers have settled of late, and what is on its way to them. */
function latelyWords({ rows }: ApaSection, ccy: string): string {
  // Rows without a settlement fall out here. The sort may work in place because `flatMap` has made
  // a new array, so the report's rows aren't reordered. Settlements without a day come first.
  const settled = rows
    .flatMap((row) => (row.settlement ? { ...row, settlement: row.settlement } : []))
    .sort((one, other) => compareText(one.settlement.on ?? '', other.settlement.on ?? ''));
  // A matched settlement has to be recent to be told, but one that is sent is told whatever its
  // age, as it is still on its way.
  const matched = settled.filter(({ recent, settlement }) => recent && settlement.state === 'matched');
  const sent = settled.filter(({ settlement }) => settlement.state === 'sent');
  if (matched.length === 0 && sent.length === 0) return '';
  const said =
    (how: string) =>
    ({ name, currency, settlement: { minor, on } }: (typeof settled)[number]) =>
      joinPresent([name, m2(minor, currency ?? ccy), how, on && dayLong(on)], ' ');
  // Filtering `settled` again, rather than joining the two lists, keeps the order by day, so the
  // months are named in that order too. `includes` works because all three arrays hold the same
  // row objects.
  const told = settled.filter((row) => matched.includes(row) || sent.includes(row));
  const months = joinWords(unique(told.flatMap(({ settlement }) => (settlement.on ? monthName(settlement.on) : []))));
  const parts = [matched.map(said('matched')).join(' · '), sent.map(said('sent')).join(' · ')];
  // “The last month” stands in when none of the settlements has a day. The leading space follows
  // the full stop of the sentence before.
  return ` In ${months || 'the last month'}: ${joinPresent(parts, '; ')}.`;
}

/**
 * Both editions have four columns, but the last two differ. The owner sees the amount received,
 * which is numeric, and then the row's own words, or state and settlement joined if it has none.
 * Others see settlement and state apart, both as text.
 */
export function apaCard(apa: ApaSection, ccy: string, isOwner: boolean): ScreenBlock {
  const rows = apa.rows.map((row) => {
    const settlement = settlementWords(row, ccy);
    const state = stateWords(row);
    const ending = isOwner
      ? [{ text: m0(row.received_minor, row.currency ?? ccy) }, { text: row.words ?? `${state} · ${settlement}` }]
      : [{ text: settlement }, { text: state }];
    return { cells: [{ text: row.name }, { text: `${dayLong(row.starts_on)} – ${dayLong(row.ends_on)}` }, ...ending] };
  });
  const head = ['Charter', 'Dates', isOwner ? 'APA received' : 'Settlement', 'State'];
  const apart = 'APA money is the charterer’s, kept apart from the budget.';
  const body: ScreenBlock[] = [
    { k: 'table', head, num: isOwner ? [2] : [], rows },
    note(`${sumsWords(apa, ccy)} · ${apart}${latelyWords(apa, ccy)}`),
  ];
  return { k: 'card', title: '04 · APA', wide: true, body };
}

/**
 * The order in which the accounts are listed. A role that isn't here gets −1 from `indexOf` and
 * would come before the operating account, so a new one has to be added to this list.
 */
const ACCOUNT_ROLES = ['operating', 'apa', 'reserve'];
const ACCOUNT_NAMES: Partial<Record<string, string>> = { operating: 'Operating account', apa: 'APA account' };

/**
 * Takes the first charter that isn't settled and is either open or still planned, so a planned one
 * may be named when it stands earlier in the rows.
 */
function openAdvance(apa: ApaSection | null | undefined): string {
  const charter = apa?.rows.find(({ settlement, state, open }) => !settlement && (open || state === 'planned'));
  if (!charter) return 'no APA open';
  const { name, starts_on, ends_on } = charter;
  return `the open APA · ${name} ${dayParts(starts_on).date}–${dayAndMonth(ends_on)}`;
}

export function reconciliationCard(
  { accounts, atm_cash }: ReconciliationSection,
  apa: ApaSection | null | undefined,
  ccy: string,
): ScreenBlock {
  // How fresh each balance is, by role. The APA account names its charter instead of its
  // statement, and a role without an entry here falls back to the words for the reserve.
  const asOf: Partial<Record<string, (words: string) => string>> = {
    operating: (words) => `its statement · ${words}`,
    apa: () => openAdvance(apa),
  };
  const rows = accounts
    .toSorted((one, other) => ACCOUNT_ROLES.indexOf(one.role) - ACCOUNT_ROLES.indexOf(other.role))
    .map(({ role, balance_minor, currency, at_words }) => ({
      cells: [
        { text: ACCOUNT_NAMES[role] ?? 'Reserve account' },
        { text: m2(balance_minor, currency ?? ccy), strong: true },
        { text: asOf[role]?.(at_words) ?? 'the reserve balance' },
      ],
    }));
  // A missing amount and one of zero are treated alike: nothing is waiting.
  const waiting = atm_cash?.minor
    ? `Bank lines not yet allocated: ${m2(atm_cash.minor, ccy)} of ATM cash waits to be recorded — shown, not hidden.`
    : 'Every bank line is on a budget line.';
  const body: ScreenBlock[] = [{ k: 'table', head: ['Account', 'Balance', 'As of'], num: [1], rows }, note(waiting)];
  return { k: 'card', title: '06 · Reconciliation', body };
}
