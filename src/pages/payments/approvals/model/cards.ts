/** One order, bill or move as a card of the approvals inbox. */

import type { DoneItem, InboxCompany, InboxItem, InboxKind } from '#core/payments/inbox/records';
import { firstName } from '#pages/budget/words/people';
import { arrivedBy } from '#shared/bills/words';
import { joinPresent, plural } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { isHod, levelWords, waitingChip } from './words';

/**
 * 'line' marks a neutral chip: chipsEl uses it to tell the budget chip from the rest.
 */
type Chip = { text: string; tone: 'ok' | 'amber' | 'bad' | 'line' };
type CardAction = {
  id: 'approve' | 'send-back' | 'ask' | 'reject' | 'apply' | 'decline';
  label: string;
  primary?: true;
  /** Why it cannot be pressed. */
  off?: string | null;
};

/**
 * Plain data on purpose of use: paintDetail compares cards by their JSON text. A new field takes
 * part in that comparison, and a function or other value that JSON drops would change unnoticed.
 */
export interface InboxCard {
  mcId: number;
  kind: InboxKind;
  id: string;
  tag: string;
  title: string;
  sub: string;
  chips: Chip[];
  note: string | null;
  /** What speaks against it. */
  cautions: readonly string[];
  /** The fingerprint of the bill or the order that the card shows. */
  seen?: string | null;
  /** The small print: who asked, and the rule that applied. */
  meta: string;
  /**
   * In the smallest unit of the currency: 150_000 in EUR is written €1,500.
   */
  amount_minor: number;
  currency: string;
  /** Whose money it is to be: the supplier of an order. */
  payee: string | null;
  /**
   * Empty when the card waits for someone else or is already decided; cardEl takes that as the
   * sign to draw no buttons.
   */
  actions: readonly CardAction[];
  fiscal_year?: number | null;
  done?: { by_you: boolean; by_label: string | null; verb: 'applied' | 'declined' };
}

const TAGS = { order: 'Order', bill: 'Bill', move: 'Move' };
/**
 * billCard finds this action by identity, so the bill list must hold this very object. A copy with
 * the same id would never receive the reason why it is blocked.
 */
const APPROVE: CardAction = { id: 'approve', label: 'Approve', primary: true };
const ACTIONS: Record<InboxKind, readonly CardAction[]> = {
  order: [APPROVE, { id: 'send-back', label: 'Send back…' }],
  bill: [APPROVE, { id: 'ask', label: 'Ask…' }, { id: 'reject', label: 'Reject…' }],
  move: [
    { id: 'apply', label: 'Apply', primary: true },
    { id: 'decline', label: 'Decline…' },
  ],
};

const OVER: Chip = { text: 'Over', tone: 'bad' };
/**
 * Two levels share one chip. A level that is not listed gives no chip.
 */
const BUDGET_CHIPS: Partial<Record<string, Chip>> = {
  ok: { text: 'Within plan', tone: 'ok' },
  amber: { text: 'Near the plan', tone: 'amber' },
  red: OVER,
  over: OVER,
};

/**
 * The level sets the tone, while the budget's own label, if it is not empty, replaces the words. A
 * level of 'red' without a label reads "Over". Without a budget both parts are null.
 */
export function budgetChip(budget: InboxItem['budget']): { chip: Chip | null; note: string | null } {
  const chip = BUDGET_CHIPS[budget?.level ?? ''];
  return { chip: chip ? { ...chip, text: budget?.label || chip.text } : null, note: budget?.note ?? null };
}

/**
 * The part that all kinds share. The callers spread it first and then add title, sub and meta, so
 * what they set afterwards wins; billCard replaces the cautions, the fingerprint and the actions
 * that way.
 */
function plainCard({ mcId }: InboxCompany, kind: InboxKind, item: InboxItem, isWaiting: boolean, chip: Chip | null) {
  const waiting: Chip | null = isWaiting ? { text: waitingChip(item), tone: 'line' } : null;
  // The id is read from the field named after the kind: a bill with bill 7 gets '7', and a missing
  // field gives an empty id. Missing amounts count as 0 and a missing currency as EUR.
  return {
    mcId,
    kind,
    id: String(item[kind] ?? ''),
    tag: TAGS[kind],
    chips: [chip, waiting].filter((each) => each !== null),
    note: budgetChip(item.budget).note,
    cautions: [],
    amount_minor: item.amount_minor ?? 0,
    currency: item.currency ?? 'EUR',
    payee: item.payee ?? item.supplier ?? null,
    seen: item.seen,
    actions: isWaiting ? [] : ACTIONS[kind],
  };
}

export function orderCard(company: InboxCompany, item: InboxItem, isWaiting: boolean): InboxCard {
  const { asked_words, needs, lines } = item;
  // Added only when the asker's words do not already say what it is waiting for, so that the small
  // print does not say it twice.
  const waitsFor = isWaiting && needs && !asked_words?.includes('waiting for') && `waiting for ${levelWords(needs)}`;
  return {
    ...plainCard(company, 'order', item, isWaiting, budgetChip(item.budget).chip),
    title: joinPresent([item.number || 'Order', isWaiting && 'yours']),
    sub: joinPresent([item.supplier, item.for, item.dept, typeof lines === 'number' && plural(lines, 'line')]),
    meta: joinPresent([asked_words, waitsFor, item.rule]),
  };
}

export function billCard(company: InboxCompany, item: InboxItem): InboxCard {
  // The record of the bill is looked up by its id. Without one everything here is undefined, so
  // the card has no cautions and Approve is not blocked.
  const { issue_date, channel, received_at, order, ...bill } = company.bills[String(item.bill)] ?? {};
  const when = (at: string) => dayTime(at, company.tz);
  // The arrival in the bill's record comes first, as it also knows the channel. Otherwise the time
  // of the item is used, and with neither the part drops out.
  const arrived = received_at
    ? `arrived by ${arrivedBy(channel)} ${when(received_at)}`
    : item.at && `arrived ${when(item.at)}`;
  // Only Approve takes the reason of a blocked bill; asking and rejecting stay possible. The
  // reason reaches cardEl as off, which disables the button and prints the words on the card.
  return {
    ...plainCard(company, 'bill', item, false, budgetChip(item.budget).chip),
    title: item.payee || 'A bill',
    cautions: bill.cautions ?? [],
    seen: bill.fingerprint,
    actions: ACTIONS.bill.map((action) => (action === APPROVE ? { ...action, off: bill.blocked } : action)),
    sub: joinPresent([
      item.invoice_number,
      'To Pay',
      item.due && `due ${dayLong(item.due, company.tz)}`,
      // One that is blocked may be from an order that nobody has confirmed yet.
      order ? `From ${order}` : !bill.blocked && 'Not from an order',
    ]),
    meta: joinPresent([issue_date && `dated ${dayLong(issue_date, company.tz)}`, arrived, item.rule]),
  };
}

export function moveCard(company: InboxCompany, item: InboxItem, isWaiting: boolean, captainLimit: number): InboxCard {
  const currency = item.currency ?? 'EUR';
  const askerRole = item.asked?.role;
  // The amount is not compared with the limit here. That a captain's move needs a manager is taken
  // as the sign that it went above, and a limit of 0 shows no chip.
  const isAboveLimit = !isWaiting && item.needs === 'manager' && askerRole === 'captain' && captainLimit > 0;
  const above: Chip = { text: `Above the captain’s ${money0(captainLimit, currency)} limit`, tone: 'amber' };
  // One's own waiting move is marked "yours" for a head of department. A move to decide names its
  // asker only when that is crew.
  return {
    ...plainCard(company, 'move', item, isWaiting, isAboveLimit ? above : null),
    title: joinPresent([
      `Move ${money0(item.amount_minor ?? 0, currency)}`,
      isWaiting ? isHod(company) && 'yours' : askerRole === 'crew' && firstName(item.asked_by_label ?? ''),
    ]),
    sub: joinPresent([
      `${item.from_name || 'A line'} → ${item.to_name || 'another line'}`,
      item.reason && `“${item.reason}”`,
    ]),
    meta: joinPresent([item.asked_words, item.rule]),
    fiscal_year: item.fiscal_year,
  };
}

export function doneMoveCard(row: DoneItem): InboxCard {
  // Without a fiscal year the year of the decision stands in: '2026-10-19T22:05:00Z' gives 2026.
  // The default covers undefined only, so a null stays null.
  const { mcId, id, sub, amount_minor, currency, verb, fiscal_year = Number(row.at.slice(0, 4)) } = row;
  const tag = joinPresent([`Move ${money0(amount_minor, currency)}`, firstName(row.asked_by_label ?? '')]);
  // Already decided, so it has no actions, chips or small print; the panel learns who decided from
  // done.
  return {
    mcId,
    kind: 'move',
    id,
    tag,
    title: `${tag} · ${verb ?? 'decided'}`,
    sub,
    chips: [],
    note: null,
    cautions: [],
    meta: '',
    amount_minor,
    currency,
    payee: null,
    actions: [],
    fiscal_year,
    done: { by_you: !row.mine_asked, by_label: row.by_label ?? null, verb: verb ?? 'applied' },
  };
}
