/** The year's charters with their advances, and the cards of the one that is under way or next. */
import type { CharterCard, CharterYear } from '#core/budget/service/charters';
import { servedTrueUps } from '#pages/budget/charter/advance/after';
import { charterNo, sumsOf } from '#pages/budget/charter/advance/week-words';
import { spanOf } from '#pages/budget/words/days';
import { acts, btn, card, chip, kv, type Nodes, p, type Screen, span } from '#pages/kit/screens/nodes';
import { sumBy } from '#shared/collections';
import { dayParts } from '#shared/days';
import type { CharterDetail, CharterPeriod } from '#shared/provisioning/charter';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { deptWord } from '../words/tables';
import { type TopupSheet, topupSheet } from './top-up';
import {
  type ApaAct,
  type ApaFacts,
  type ApaNode,
  apaState,
  chargedButton,
  currencyOf,
  daysWords,
  GROUP_SHORT,
  GROUPS,
  inOrder,
  nameOf,
  nowWords,
  sourceWords,
  statementOf,
  stateTone,
  stateWords,
  termsWords,
} from './words';

const APART = 'APA money is the charterer’s, kept apart from the budget';

/**
 * Keeps the charters whose top-ups come to more than zero; one without an advance, or without an
 * amount, counts as zero and drops out. The order is kept, and closeActions relies on that when it
 * takes the last entry as the latest top-up.
 */
function withTopUps(charters: readonly CharterCard[]): CharterCard[] {
  return charters.filter(({ apa }) => (apa?.topups_minor ?? 0) > 0);
}

/**
 * Falls back to 0 when there is no advance or amount, but callers pass only charters that have a
 * top-up, so a zero does not reach the sentence.
 */
function topUpOf({ apa }: CharterCard): string {
  return money0(apa?.topups_minor ?? 0, apa?.currency);
}

/** How an advance was settled or, of the chosen charter, what is left of it. */
export function settlementCell(charter: CharterCard, chosen: CharterDetail | null): string {
  // The cases are tried in order: a refund outranks the state of the advance, then a planned
  // advance reads "not started", and only an open one gets as far as figures.
  const { period, apa, refund } = charter;
  const currency = currencyOf({ apa });
  if (refund) {
    const what = refund.kind === 'top_up' ? 'top-up' : 'refund';
    // The day the refund was matched goes before the day it carries itself; with neither, the cell
    // ends at the refund's state.
    const day = refund.matched_on ?? refund.on;
    return joinPresent([what, money2(refund.minor, currency), refund.state, day && dayLong(day)], ' ');
  }
  const state = apaState(apa);
  if (state === 'planned') return 'not started';
  // Balances come with the detail of the chosen charter alone, so any other open charter gets an
  // empty cell rather than figures that belong to someone else.
  if (state !== 'open' || !chosen || chosen.period.qzid !== period.qzid) return '';
  const { balance_minor, committed_minor } = chosen.figures;
  // The date is that of the first receipt in the list; without one, the cell starts at what is
  // left.
  const since = chosen.apa?.received?.[0]?.on;
  return joinPresent([
    since && `from ${dayLong(since)}`,
    `${money0(balance_minor, currency)} left`,
    `${money0(committed_minor, currency)} committed`,
  ]);
}

/**
 * Shared by all the cards that list charters. The row of the chosen charter is marked by its
 * period's qzid, so with nothing chosen no row is marked.
 */
function charterTable(charters: readonly CharterCard[], chosen: CharterDetail | null): ApaNode {
  const rows = charters.map((charter) => {
    const { period, apa } = charter;
    const received = money0(apa?.received_minor ?? 0, apa?.currency);
    const state = apaState(apa);
    return {
      on: period.qzid === chosen?.period.qzid,
      act: { a: 'charter', period: period.qzid } as const,
      cells: [
        [span(nameOf(period), 'nm'), span(charterNo(period) ?? '', 'cd')],
        [daysWords(period)],
        [apa?.topups_minor ? `${received} + ${topUpOf(charter)}` : received],
        [chip(stateWords(state), stateTone(state))],
        [settlementCell(charter, chosen)],
      ],
    };
  });
  // Five headings for the five cells of each row above, in the same order; a column added to one
  // has to be added to the other.
  const head = [{ s: 'Charter' }, { s: 'Dates' }, { s: 'APA received', r: true }, { s: 'State' }, { s: 'Settlement' }];
  return { k: 'table', head, rows };
}

function chartersCard(charters: readonly CharterCard[], chosen: CharterDetail | null, year: string): ApaNode {
  const note = p<ApaAct>(receivedWords(charters, chosen), 'note');
  return card<ApaAct>(`Charters ${year} · their APAs · ${charters.length}`, [charterTable(charters, chosen), note]);
}

/**
 * Returns a list so that the caller can spread it, and an empty list leaves no card behind. The
 * rows keep the order they came in, and the year in the title is that of the first one.
 */
function toCloseCard(earlier: readonly CharterCard[], chosen: CharterDetail | null): ApaNode[] {
  const [first] = earlier;
  if (!first) return [];
  const { year } = dayParts(first.period.starts_on);
  return [card<ApaAct>(`Still to close from ${year} · ${earlier.length}`, [charterTable(earlier, chosen)])];
}

/**
 * The result stands directly in the body rather than being spread, so an empty list gives false
 * instead of [].
 */
function cancelledCard(cancelled: readonly CharterCard[], chosen: CharterDetail | null): ApaNode | false {
  if (cancelled.length === 0) return false;
  return card<ApaAct>(`Cancelled, still to close · ${cancelled.length}`, [charterTable(inOrder(cancelled), chosen)]);
}

function nextYearCard(later: readonly CharterCard[], chosen: CharterDetail | null): ApaNode[] {
  // Sorted before the first one is taken, so the title bears the year of the earliest start.
  const charters = inOrder(later);
  const [first] = charters;
  if (!first) return [];
  const { year } = dayParts(first.period.starts_on);
  return [card<ApaAct>(`Charters ${year} · ${charters.length}`, [charterTable(charters, chosen)])];
}

function receivedWords(charters: readonly CharterCard[], chosen: CharterDetail | null): string {
  const count = charters.length === 10 ? 'ten' : charters.length;
  // The chosen charter may come from another table, such as last year's or the cancelled ones. Its
  // receipt is named only when it is among these charters, because the sentence breaks down their
  // sum.
  const counted = charters.some(({ period }) => period.qzid === chosen?.period.qzid) ? chosen : null;
  // Skips receipts that have no date, since the words need a day to follow "on".
  const first = counted?.apa?.received?.find(({ on }) => on);
  const ofChosen =
    counted && first?.on
      ? ` (${nameOf(counted.period, 'the charter')}’s ${money0(first.minor, currencyOf(counted))} on ${dayLong(first.on)})`
      : '';
  const topUps = withTopUps(charters).map(
    (charter) => `${nameOf(charter.period, 'the charter')}’s ${topUpOf(charter)} top-up`,
  );
  const more = topUps.length > 0 ? `, plus ${topUps.join(' and ')}` : '';
  // Adds up the received amounts alone. The top-ups are told separately after "plus", so the sum
  // must not include them.
  const received = sumsOf(charters, (apa) => apa.received_minor);
  return `APA received this year: ${received} over the ${count} ${pluralWord(charters.length, 'charter')}${ofChosen}${more}.`;
}

/**
 * Guests and crew are told independently: whichever number is not given is left out, and with
 * neither the result adds nothing to the line it joins.
 */
function partyWords({ guests, crew }: CharterPeriod): string {
  return joinPresent([isPresent(guests) && plural(guests, 'guest'), isPresent(crew) && `${crew} crew`]);
}

/**
 * Has two modes. While no statement is sent, it shows the running figures with a preview of the
 * refund; once one is sent (`frozen`), received and left come from that statement, while the
 * committed amount still follows the figures.
 */
function advanceCard(detail: CharterDetail): ApaNode {
  const { period, apa, figures, open_orders, orders } = detail;
  const money = (minor: number) => money0(minor, currencyOf(detail));
  const { statement, frozen } = statementOf(detail);
  const [receipt] = apa?.received ?? [];
  // Open orders carry no supplier that is used here, so it is looked up in the full list of orders
  // by the order's id.
  const supplierOf = (order: string) => orders.find((each) => each.order === order)?.supplier;
  const open = open_orders.map(({ order, number }) => joinPresent([number ?? 'an order', supplierOf(order)]));
  // Tells when committed money is not fully explained by the open orders: either there are none,
  // or the statement still contains estimated costs. With two open orders and an estimate above
  // zero, the line names both orders and then "bills to come".
  const isBillToCome = figures.committed_minor > 0 && (open.length === 0 || statement.estimated_minor > 0);
  const preview = `refund now ${money(statement.refund_now_minor)} (preview)`;
  return card(`${nameOf(period)} · ${spanOf(period)} · APA`, [
    p(joinPresent([charterNo(period), period.charter?.broker?.name, daysWords(period), partyWords(period)]), 'sub'),
    p(termsWords(period), 'sub'),
    kv([
      {
        k: 'Received',
        v: money(frozen ? statement.received_minor : figures.received_minor + figures.topups_minor),
        sub: [joinPresent([receipt?.on && dayLong(receipt.on), receipt?.number, receipt?.reference])],
      },
      {
        k: 'Committed',
        v: money(figures.committed_minor),
        sub: [[...open, ...(isBillToCome ? ['bills to come'] : [])].join(', ') || 'nothing open'],
      },
      // What came or was paid since the statement belongs to its settlement.
      frozen
        ? { k: 'Left at the close', v: money(statement.due_back_minor), tot: true }
        : { k: 'APA left', v: money(figures.balance_minor), sub: [preview], tot: true },
    ]),
  ]);
}

function allowanceCard(detail: CharterDetail): ApaNode {
  const { figures, open_orders } = detail;
  const money = (minor: number) => money0(minor, currencyOf(detail));
  // The holdback is shown only until a true-up has been served; from then on it counts as 0 and
  // its line disappears.
  const held = servedTrueUps(detail).length === 0 ? statementOf(detail).statement.holdback_minor : 0;
  const until = open_orders.length > 0 ? 'until its invoice comes' : 'until the invoice comes';
  // The share is in hundredths of a percent and rounded to a whole one: 2000 gives 20%, and 1250
  // gives 13%.
  return card(`Trip allowance · ${Math.round(figures.allowance_bp / 100)}% of the APA`, [
    kv([
      { k: 'Allowance', v: money(figures.allowance_minor) },
      { k: 'Used', v: money(figures.allowance_used_minor) },
    ]),
    p('Orders within it a head of department may send without asking.', 'note'),
    held > 0 && p(`Held back at the close: ${money(held)} ${until}.`, 'note'),
  ]);
}

function ordersCard(detail: CharterDetail): ApaNode {
  // The amount is what was received, even when that is 0, and the estimate only where no received
  // amount is recorded.
  const rows = detail.orders.map(({ order, number, supplier, dept, state, received_minor, est_minor }) => ({
    main: [joinPresent([number ?? 'An order', supplier])],
    sub: [joinPresent([deptWord(dept), state.replaceAll('_', ' ')])],
    amt: [money2(received_minor ?? est_minor, currencyOf(detail))],
    act: { a: 'order', order } as const,
  }));
  return card<ApaAct>(`Orders on the APA · ${rows.length}`, [
    rows.length > 0 ? { k: 'list', rows } : p('No order on this APA yet.', 'note'),
  ]);
}

function groupsCard({ today }: ApaFacts, detail: CharterDetail): ApaNode {
  const { period, figures, open_orders } = detail;
  const money = (minor: number) => money0(minor, currencyOf(detail));
  const { by_group_minor: groups, estimated_minor } = statementOf(detail).statement;
  // A group missing from the statement counts as 0, here and in the list, so the sum matches the
  // rows shown.
  const spent = sumBy(GROUPS, (group) => groups[group] ?? 0);
  // Orders without a number drop out. Only when none has a number do the general words below take
  // their place.
  const numbers = open_orders.flatMap(({ number }) => number ?? []).join(', ');
  const unnumbered = open_orders.length > 0 ? 'open orders' : 'bills to come';
  // Dates are compared as text, which works because year, month and day stand in that order. On
  // the first day itself nothing is added, and the words are used only while nothing is spent.
  const begins = period.starts_on > today ? `: the charter starts on ${dayLong(period.starts_on)}` : '';
  // What came without its bill is committed too, and stands among the groups already.
  const ahead = figures.committed_minor - estimated_minor;
  // With 5,000 committed, of which 2,000 is estimated and already among the groups, this names
  // 3,000. At zero or below the sentence is left out.
  const committed = ahead > 0 && `${money(ahead)} is committed (${numbers || unnumbered}).`;
  return card('Spent by group', [
    kv(GROUPS.map((group) => ({ k: GROUP_SHORT[group], v: money(groups[group] ?? 0) }))),
    p(joinPresent([spent === 0 ? `Nothing spent yet${begins}.` : `${money(spent)} spent.`, committed], ' '), 'note'),
  ]);
}

/**
 * The top-up button needs an open advance and is hidden from whoever may not close one; a person
 * who may, but may not invoice, sees it disabled with the reason.
 */
function closeActions(facts: ApaFacts, detail: CharterDetail, topUps: readonly CharterCard[]): Nodes<ApaAct> {
  const { period, apa } = detail;
  const isOpen = apaState(apa) === 'open';
  // One wording serves twice: as the reason on the disabled close button and in the note under it.
  // The button is off while the advance is open and the last day has not passed, so it is still
  // off on `ends_on` itself.
  const opens = `opens once the charter has ended (${dayLong(period.ends_on)})`;
  // Takes the end of the list as the latest, which holds because tripsScreen sorts by start date
  // before it filters.
  const last = topUps.at(-1);
  const lastWords = last && `; the last one was ${nameOf(last.period, 'the charter')}’s ${topUpOf(last)}`;
  return [
    acts<ApaAct>(
      [
        isOpen && chargedButton(facts, detail),
        !facts.notYours && isOpen && btn('Ask for an APA top-up…', { a: 'topup-sheet' }, { off: facts.notInvoicing }),
        btn(
          'Close APA…',
          { a: 'charter', period: period.qzid },
          { off: isOpen && period.ends_on >= facts.today ? opens : null },
        ),
      ],
      false,
    ),
    p(
      `Close APA… ${opens}. An APA top-up is asked of the charterer when the APA runs short${lastWords ?? ''}.`,
      'note',
    ),
  ];
}

/** `topUps` are the year's charters that had any. */
export function charterCards(facts: ApaFacts, detail: CharterDetail, topUps: readonly CharterCard[]): Nodes<ApaAct> {
  return [
    {
      k: 'cols',
      cols: [
        [advanceCard(detail), ordersCard(detail)],
        [allowanceCard(detail), groupsCard(facts, detail)],
      ],
    },
    ...closeActions(facts, detail, topUps),
  ];
}

/**
 * `earlier` are last year's charters whose advance is still to close, and `later` are next year's. The advances of the `cancelled`
 * ones are still to close, too.
 */
export function tripsScreen(
  facts: ApaFacts,
  year: CharterYear,
  chosen: CharterDetail | null,
  sheet: TopupSheet | null,
  { earlier = [], later = [], cancelled = [] }: Partial<Record<'earlier' | 'later' | 'cancelled', CharterCard[]>> = {},
): Screen<ApaAct> {
  // The order matters below: the first entry sets the year in the title and the last top-up is
  // taken as the latest.
  const charters = inOrder(year.charters);
  // Without a charter this year, the year of today stands in the title.
  const shownYear = String(dayParts(charters[0]?.period.starts_on ?? facts.today).year);
  const topUps = withTopUps(charters);
  const more = topUps.length > 0 ? ` (top-ups ${sumsOf(topUps, (apa) => apa.topups_minor)})` : '';
  // Covers only the year's own charters; those in `earlier`, `later` and `cancelled` are listed on
  // the screen but stay out of this sum.
  const received = sumsOf(charters, (apa) => apa.received_minor);
  const title = 'Trips & APA';
  return {
    crumbs: [`${facts.company} · Vessel`, 'Provisioning', title],
    title,
    chips: [
      chosen &&
        chip(
          joinPresent([nameOf(chosen.period), spanOf(chosen.period), stateWords(apaState(chosen.apa))]),
          stateTone(apaState(chosen.apa)),
        ),
      nowWords(facts),
    ],
    actions: [],
    ...sourceWords(facts),
    body: [
      card(APART, [p(`APA received this year ${received}${more}. It never counts in the budget or in Cash.`)]),
      cancelledCard(cancelled, chosen),
      ...toCloseCard(earlier, chosen),
      chartersCard(charters, chosen, shownYear),
      ...nextYearCard(later, chosen),
      ...(chosen ? charterCards(facts, chosen, topUps) : []),
    ],
    sheet: sheet && chosen ? topupSheet(facts, chosen, sheet) : null,
  };
}
