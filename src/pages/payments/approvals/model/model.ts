/** The approvals inbox: what waits for the person across their companies, what waits for others, and what was done. */

import type { DoneItem, InboxCompany, InboxItem, InboxKind } from '#core/payments/inbox/records';
import { firstName } from '#pages/budget/words/people';
import { say } from '#shared/budget/words/fill';
import { say0250, word0250 } from '#shared/budget/words/screen-formats';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, local, timeIn, zoneCity } from '#shared/zones';
import { billCard, type InboxCard, moveCard, orderCard } from './cards';
import { DEFAULT_RULES, sidePanels } from './side-panels';
import { dateTimeChip, isHod, readAtWords, roleWords } from './words';

/**
 * The position in this list is the sorting rank. A kind left out would get -1 and come first.
 */
const KIND_ORDER: readonly InboxKind[] = ['order', 'bill', 'move'];

/**
 * Follows from what inboxModel returns, so a field changed there reaches the columns and the page
 * through the type.
 */
export type InboxModel = ReturnType<typeof inboxModel>;
/**
 * The filter of a kind is its name with an "s"; filtered relies on exactly that when it compares.
 */
export type InboxFilter = 'all' | `${InboxKind}s` | 'budgets';

/**
 * Makes a card of each order and move. A bill becomes one only when it is to be decided here, and
 * unknown kinds give an empty list that flatMap drops. A company without rules of its own uses the
 * default limit.
 */
function cardsOf(company: InboxCompany, items: readonly InboxItem[], isWaiting: boolean): InboxCard[] {
  const { move_captain_minor } = company.rules ?? DEFAULT_RULES;
  return items.flatMap((item) => {
    if (item.kind === 'order') return orderCard(company, item, isWaiting);
    if (item.kind === 'move') return moveCard(company, item, isWaiting, move_captain_minor);
    return item.kind === 'bill' && !isWaiting ? billCard(company, item) : [];
  });
}

/** Among several companies, each card says whose it is. */
function gathered(live: readonly InboxCompany[], cardsIn: (company: InboxCompany) => InboxCard[]): InboxCard[] {
  // The name is put in front only if the small print lacks it: "Aurelia’s rule" stays as it is,
  // while an empty one becomes "Aurelia". With a single company that could be read nothing is
  // added.
  return live.flatMap((company) =>
    cardsIn(company).map((card) =>
      live.length > 1 && !card.meta.includes(company.name)
        ? { ...card, meta: joinPresent([company.name, card.meta]) }
        : card,
    ),
  );
}

function budgetBanner({ mcId, tz, abilities }: InboxCompany, item: InboxItem) {
  const fiscal_year = item.fiscal_year ?? 0;
  // The service names one owner, and any of them may approve it.
  const isYours = abilities.includes('budget.approve');
  // Falls through from "you" to the first name and then to "the owner"; the || also catches an
  // empty name.
  const name = isYours ? 'you' : firstName(item.waiting_for_name ?? '') || 'the owner';
  // The type check keeps a total of 0 as an amount, where a plain truth test would drop it.
  // Missing parts fall away, and the rest is joined with spaces into one sentence.
  const proposed = [
    typeof item.total_minor === 'number' && money2(item.total_minor, item.currency ?? 'EUR'),
    `proposed by ${item.asked_by_me ? 'you' : item.by_label || 'the captain'}`,
    item.at && `on ${dayLong(item.at, tz)}`,
  ];
  return {
    mcId,
    fiscal_year,
    title: say0250('proposed.banner', { fiscal_year, name }),
    text: `${joinPresent(proposed, ' ')}. The owner approves the budget; it is not a card here.`,
  };
}

/**
 * Both counts at 0 end it at once. After that, the part on others also appears at 0 if an ask was
 * answered: with 2 to decide, 0 waiting and an answer, both parts are shown.
 */
function headChip(decide: number, waiting: number, wasAnswered: boolean) {
  if (decide === 0 && waiting === 0) return { text: say('inbox.nothing'), tone: 'ok' };
  const text = joinPresent([
    decide > 0 ? say('inbox.waiting', { n: decide }) : word0250('inbox.nothing_to_decide'),
    (waiting > 0 || wasAnswered) && say('inbox.waiting_others', { n: waiting }),
  ]);
  return { text, tone: decide > 0 ? 'rose' : 'line' };
}

/**
 * One readable company with the ability is enough to offer its filter. Orders and moves are
 * offered to everyone, as anyone may ask for them.
 */
function filtersOf(live: readonly InboxCompany[]): InboxFilter[] {
  const given = (ability: string, filter: InboxFilter) =>
    live.some(({ abilities }) => abilities.includes(ability)) ? [filter] : [];
  return ['all', 'orders', ...given('payments.approve', 'bills'), 'moves', ...given('budget.read', 'budgets')];
}

/**
 * A null title makes mainColumn write one quiet line instead of the full empty state.
 */
function decideSection(cards: InboxCard[], onlyAsks: boolean) {
  const empty = onlyAsks
    ? { title: null, text: 'Nothing to decide. Orders and moves you ask for are decided by the captain.' }
    : {
        title: 'Nothing waiting',
        text: 'Orders, bills and moves that need you show here. A push says only that something waits.',
      };
  // toSorted leaves the given array alone and is stable, so cards of one kind keep the order of
  // the companies and of their answers. A null empty tells mainColumn that any emptiness comes
  // from the filter.
  return {
    title: `You decide · ${cards.length}`,
    right: cards.length > 0 ? 'at your level · in the order of the rules' : null,
    cards: cards.toSorted((one, other) => KIND_ORDER.indexOf(one.kind) - KIND_ORDER.indexOf(other.kind)),
    empty: cards.length > 0 ? null : empty,
  };
}

/**
 * Answers to the person's own moves have no card, so they are told in the empty text, and only
 * while no card waits. 50_000 applied at 22:05 UTC reads "your €500 move at 00:05" in Monaco.
 */
function waitingSection(cards: InboxCard[], onlyAsks: boolean, today: readonly DoneItem[], timeZone: string) {
  const resolved = today
    .filter(({ kind, mine_asked }) => kind === 'move' && mine_asked)
    .map(
      ({ by_label, verb, amount_minor, currency, at }) =>
        `${by_label || 'someone'} ${verb ?? 'decided'} your ${money0(amount_minor, currency)} move at ${timeIn(at, timeZone)}`,
    );
  const empty =
    resolved.length > 0
      ? `Nothing is waiting for someone else: ${resolved.join('; ')}.`
      : 'Nothing you asked for waits for someone else.';
  return {
    title: `Waiting for someone else · ${cards.length}`,
    right: cards.length > 0 && onlyAsks ? 'yours · you are told when it is decided' : null,
    cards,
    empty: cards.length > 0 ? null : empty,
  };
}

/**
 * Leaves out the rows the person asked for, which waitingSection tells. Null without rows, so that
 * no box is drawn. Morning is judged by the hour of now in the given zone: 00:30 counts as hour 0.
 */
function doneSection(today: readonly DoneItem[], now: string, timeZone: string) {
  const rows = today.filter(({ mine_asked }) => !mine_asked);
  if (rows.length === 0) return null;
  return {
    title: `Done today · ${dayLong(now, timeZone)} · ${rows.length}`,
    right: `decided by you ${Number(local(now, timeZone).hour) < 12 ? 'this morning' : 'today'}`,
    rows,
  };
}

/**
 * Everything is derived from the arguments, the time included, so the same input gives the same
 * model. Cards come from companies that could be read; the others serve only as a fallback for
 * name, zone and side panels.
 */
export function inboxModel(companies: readonly InboxCompany[], done: readonly DoneItem[], now: string) {
  const live = companies.filter(({ ok, answer }) => ok && answer);
  const first = live[0] ?? companies[0];
  // One zone sets the times and the limits of today for the whole inbox: that of the first
  // readable company, else of the first one, else UTC.
  const timeZone = first?.tz || 'UTC';
  const waitingIn = ({ answer }: InboxCompany) => answer?.waiting_for_others ?? [];
  const toDecide = gathered(live, (company) =>
    cardsOf(company, company.answer?.items.filter((item) => item.can_decide) ?? [], false),
  );
  // A proposed budget waits too, but it is drawn as a banner, so it is taken out here and picked
  // up again for banners below.
  const waiting = gathered(live, (company) =>
    cardsOf(
      company,
      waitingIn(company).filter((item) => !item.banner),
      true,
    ),
  );
  // These are the service's counts and not the number of cards. A waiting budget is counted though
  // it has no card, so the chip can say 2 where the section says 1.
  const count = sumBy(live, ({ answer }) => answer?.count.decide ?? 0);
  const waitingCount = sumBy(live, ({ answer }) => answer?.count.waiting_for_others ?? 0);
  // The length check matters: every is true for an empty list, and without it someone whose
  // companies could not be read would pass for a person who only asks.
  const onlyAsks = live.length > 0 && live.every(isHod);
  // Both times are turned into days of the zone before they are compared. At 22:30 UTC on the 19th
  // it is the 20th in Monaco, so a row from 21:00 UTC belongs to yesterday.
  const today = done.filter(({ at }) => dayOf(at, timeZone) === dayOf(now, timeZone));
  const upToDate = readAtWords(live);
  return {
    count,
    chip: headChip(
      count,
      waitingCount,
      done.some((row) => row.mine_asked),
    ),
    dateChip: dateTimeChip(now, timeZone),
    upToDate,
    filters: filtersOf(live),
    context: joinPresent([
      `As of ${dateLong(now, timeZone)}, ${timeIn(now, timeZone)} ${zoneCity(timeZone)}`,
      live.length > 1 ? `${live.length} companies` : first?.name,
      first?.personName && `${first.personName}, ${roleWords(first.role, first.dept, first.lead)}`,
      'each card names the rule it applied',
    ]),
    banners: live.flatMap((company) =>
      waitingIn(company).flatMap((item) => (item.banner ? budgetBanner(company, item) : [])),
    ),
    decide: decideSection(toDecide, onlyAsks),
    waiting: waitingSection(waiting, onlyAsks, today, timeZone),
    done: doneSection(today, now, timeZone),
    side: sidePanels(live.length > 0 ? live : companies),
    footer: `From this Mac’s log · ${upToDate ?? 'not read yet'}`,
  };
}

/**
 * Each kind is compared with an "s" added, so 'budgets' matches no card and leaves both lists
 * empty with only the banners on. The model itself is not changed, so switching back needs no new
 * one.
 */
export function filtered({ decide, waiting }: InboxModel, filter: InboxFilter) {
  const isShown = ({ kind }: InboxCard) => filter === 'all' || filter === `${kind}s`;
  return {
    decide: decide.cards.filter(isShown),
    waiting: waiting.cards.filter(isShown),
    banners: filter === 'all' || filter === 'budgets',
  };
}
