/** The companies of the operator's day as cards: managed clients of one company share a card. */
import type { HomeCash, HomeExtra } from '#core/homes/records';
import { sumBalances } from '#shared/balances';
import { groupsOf, minBy, sumBy } from '#shared/collections';
import type { CompanyKind } from '#shared/company-kind';
import { compareText, joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayAndMonth } from '#shared/written-days';
import { type CardSignals, type Chip, cardChip } from '../models/cards';
import { hasBank } from '../models/day';
import { daysLate, payrollDue } from '../rules/due';
import { isToday } from '../rules/words';
import type { PayRow, TodayCompany } from './rows';

export interface CardGroup extends CardSignals {
  /** The company that names the card. */
  company: TodayCompany;
  /** Its own, with what the others add. */
  extra: HomeExtra | null;
  cash: HomeCash | null;
  /** How many banks they have together. */
  accounts: number;
  rows: PayRow[];
  /**
   * Every managed client behind the card, the one that names it included.
   */
  members: readonly TodayCompany[];
  /** The first whose bank was not read today. */
  staleMc: number | null;
}

export function cardGroups(companies: readonly TodayCompany[], rows: readonly PayRow[], now: number): CardGroup[] {
  // The key has two halves. Clients 4 and 7 with the uid "x" both give ["x", ""] and share a card;
  // client 9 without a uid gives ["", "9"] and stands alone. Without the second half all clients
  // lacking a uid would fall into one card.
  return groupsOf(companies, ({ mcId, extra }) => [extra?.companyUid ?? '', extra?.companyUid ? '' : `${mcId}`]).map(
    (members) => groupOf(members, rows, now),
  );
}

function groupOf(members: [TodayCompany, ...TodayCompany[]], all: readonly PayRow[], now: number): CardGroup {
  // The shortest label names the card, and its id becomes the card's id. The fallback satisfies
  // the type, as a group has at least one member.
  const company = minBy(members, ({ label }) => label.length) ?? members[0];
  const extra = sharedExtra(company, members);
  // Two companies can share a name, so the rows are told apart by id.
  const rows = all.filter((row) => members.some(({ mcId }) => mcId === row.mcId));
  const asks = rows.filter(({ action }) => action === 'ask');
  // A member without a bank cannot be stale. One whose last reading is missing or unreadable is,
  // because isToday is false for it.
  const stale = members.find((member) => hasBank(member) && !isToday(member.bankAt, now));
  const vessel = members.some((member) => member.extra?.entityType === 'vessel');
  // Lateness looks at rows with the action "pay" alone. The 0 put before the list in Math.max
  // keeps the result at 0 when there are none; an empty Math.max would give -Infinity.
  const late = rows.filter(({ action }) => action === 'pay').map(({ dueDate }) => daysLate(dueDate, now));
  return {
    mcId: company.mcId,
    label: company.label,
    company,
    extra,
    cash: sharedCash(members),
    accounts: sumBy(members, ({ banks }) => banks),
    rows,
    toPay: rows.length - asks.length,
    toAsk: asks.length,
    askKind: asks[0]?.askKind ?? null,
    toCheck: extra?.docs.toCheck ?? 0,
    toMatch: sumBy(members, ({ crew }) => crew.filter(({ matched }) => !matched).length),
    lateDays: Math.max(0, ...late),
    bankStale: stale !== undefined,
    noPosition: vessel && !extra?.position?.place,
    vessel,
    hasMmsi: Boolean(extra?.position?.mmsi),
    members,
    staleMc: stale?.mcId ?? null,
  };
}

function sharedCash(members: readonly TodayCompany[]): HomeCash | null {
  // Members without cash facts are left out, and null is returned if that leaves nobody. The card
  // can so tell "not known" from a balance of zero.
  const held = members.map(({ cash }) => cash).filter(isPresent);
  if (held.length === 0) return null;
  // Mapping a missing time to an empty list drops it, so it cannot sort ahead of the real ones.
  const times = held.flatMap(({ asOf }) => asOf ?? []);
  // The earliest time is taken, so the joint sum does not look fresher than its oldest part.
  return {
    byCurrency: sumBalances(held.map(({ byCurrency }) => byCurrency)),
    asOf: times.sort(compareText)[0] ?? null,
  };
}

function sharedExtra({ extra: own }: TodayCompany, members: readonly TodayCompany[]): HomeExtra | null {
  // Without facts of its own the naming company yields null, even if another member has some;
  // groupOf then counts 0 documents to check.
  if (!own) return null;
  const extras = members.map(({ extra }) => extra).filter(isPresent);
  // Picks the member whose history reaches back furthest. A missing start is read as "9999" and
  // sorts behind real years: of "2021-03", null and "2019-07" the last one wins. The sorted copy
  // leaves `extras` in member order for the position below.
  const [longest = own] = extras.toSorted((one, other) =>
    compareText(one.series.historyFrom ?? '9999', other.series.historyFrom ?? '9999'),
  );
  // Adds one document count over all members, the naming company included, as it is in `extras`
  // too.
  const total = (count: (docs: HomeExtra['docs']) => number) => sumBy(extras, ({ docs }) => count(docs));
  // Starts from the company's own facts and replaces what is shared. The position comes from the
  // first member with an MMSI, and from the company itself if none has one; the quarter stays its
  // own and is not summed.
  return {
    ...own,
    series: longest.series,
    position: extras.find(({ position }) => position?.mmsi)?.position ?? own.position,
    docs: {
      quarter: own.docs.quarter,
      filed: total(({ filed }) => filed),
      toCheck: total(({ toCheck }) => toCheck),
      total: total((docs) => docs.total),
      readThisWeek: total(({ readThisWeek }) => readThisWeek),
    },
  };
}

/** What the card says when nothing is to be done, too. */
export function groupChip(group: CardGroup): Chip {
  const { extra } = group;
  // Whatever needs doing goes first, and the calm texts follow in order. Filed documents win over
  // a missing history, so "New on Tolvik" needs both no documents and no history start. A group
  // without extra facts ends at the last text.
  const chip = cardChip(group);
  if (chip) return chip;
  if (extra && extra.docs.total > 0) return { text: 'All filed', tone: 'ok' };
  if (extra && extra.series.historyFrom === null) return { text: 'New on Tolvik', tone: 'rose' };
  return { text: 'Nothing to file this quarter', tone: 'none' };
}

/**
 * A missing `sub` matters: it is the gap that ashoreWords fills with its payroll remark.
 */
const ASHORE: Record<CompanyKind | 'none', { place: string; sub?: string }> = {
  holding: { place: 'Holding company', sub: 'Owns the companies under it' },
  shore: { place: 'Shore-based company' },
  personal: { place: 'Personal account', sub: 'One person’s own money' },
  vessel: { place: 'Kind not set yet' },
  none: { place: 'Kind not set yet' },
};

/** What stands in place of a position. Whoever may not see the payroll is not told that there is none. */
export function ashoreWords({ extra, payroll }: TodayCompany, seesPay: boolean): { place: string; sub: string } {
  const { place, sub } = ASHORE[extra?.entityType ?? 'none'];
  // The kind's own line goes before the remark on payroll, so a holding company reads the same for
  // everyone. A shore company gets "No payroll here" or, for those who may not see payroll, an
  // empty line.
  if (!payroll) return { place, sub: sub ?? (seesPay ? 'No payroll here' : '') };
  // Without a due date the crew count stands alone.
  const due = payrollDue(payroll);
  return { place, sub: joinPresent([`Payroll for ${payroll.crew} crew`, due && dayAndMonth(due)]) };
}
