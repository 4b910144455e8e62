/** Turns each activity into at most one row, or into a counted reason why not. */
import type { BankTransaction } from '#shared/bank-records';
import { countBy, unique, uniqueBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { isKeyOf, type JsonRecord, record, text } from '#shared/values';
import { blankTxn } from '../../api-connector/rows';
import { type Balance, balanceForCurrency, rowFieldsOf } from '../balances/balance';
import { dayAndTime, roleOf, signedAmount } from '../ledger/rows';
import {
  BATCH_KINDS,
  MONEY_KINDS,
  type MoneyKind,
  NOT_MONEY_KINDS,
  OWN_CONVERSION_KINDS,
  TRANSFER_IN,
  TRANSFER_KINDS,
} from './kinds';
import { cardLast4FromText, type Direction, parseWiseAmount, stripTags, tagDirections, type WiseAmount } from './texts';

/**
 * Shared by two statuses as it stands, while REQUIRES_ATTENTION changes only the narrative. The
 * PENDING state is also what makes a row provisional.
 */
const PENDING = { state: 'PENDING', label: ' (pending)', narrative: ' — pending in Wise' };
/** A row's state and the ends of its words, by the activity's status. */
const STATUSES = {
  COMPLETED: { state: 'COMPLETED', label: '', narrative: '' },
  CANCELLED: { state: 'CANCELLED', label: ' (not executed)', narrative: ' — cancelled, no money moved' },
  IN_PROGRESS: PENDING,
  UPCOMING: PENDING,
  REQUIRES_ATTENTION: { ...PENDING, narrative: ' — waiting for you in Wise' },
};

/** As in a statement's reference numbers, so that a movement has one id from both. */
const REF_PREFIX = { CARD_TRANSACTION: 'CARD', TRANSFER: 'TRANSFER', BALANCE_TRANSACTION: 'BALANCE' };

/**
 * Skipping is a decision about a type or about another source that has the money already; an
 * unreadable activity is one that should have given a row but lacked something. The two are
 * counted apart.
 */
type SkipReason =
  | 'covered-by-transfers'
  | 'own-conversion'
  | 'not-money'
  | 'unknown-type'
  | 'outgoing-transfer-not-listed'
  | 'covered-by-statement';
type UnreadableReason = 'status' | 'date' | 'amount' | 'currency' | 'direction' | 'id';

interface ActivityOutcome {
  row?: BankTransaction;
  skip?: SkipReason;
  unreadable?: UnreadableReason;
}

export interface ActivityContext {
  balances: Balance[];
  listedTransferIds: ReadonlySet<string>;
  /** The balances whose statements were read in full. */
  statementBalanceIds: ReadonlySet<string>;
}

/** The counts are in the order first met. */
export interface ActivityMapping {
  rows: BankTransaction[];
  unreadable: Map<UnreadableReason, number>;
  unreadableCount: number;
  skipped: Map<SkipReason, number>;
  byType: Map<string, number>;
  unknownTypes: string[];
}

/**
 * `booked` is in the currency of `balance`, and it alone sets the row's amount.
 */
interface Booking {
  balance: Balance;
  booked: WiseAmount;
  /** The same money in another currency. */
  original: WiseAmount | null;
}

/**
 * All that a row needs once every check has passed. `direction` may be null only for a cancelled
 * activity.
 */
interface Movement extends Booking {
  kind: MoneyKind;
  status: keyof typeof STATUSES;
  direction: Direction | null;
  reference: string;
}

const codeOf = (value: unknown) => text(value).trim().toUpperCase();
/**
 * False for an empty id as well, so a missing id can never become a reference.
 */
const isOneWord = (id: string) => /^\S+$/.test(id);

/**
 * Gathers every direction that the texts claim, without repeats: none, one, or both when they
 * contradict each other. Markup counts in all three texts, but a plus or minus only in the primary
 * amount. "-3 EUR" under a title marked positive gives both.
 */
function directionsSaid({ title, primaryAmount, secondaryAmount }: JsonRecord): Direction[] {
  const said = [title, primaryAmount, secondaryAmount].flatMap(tagDirections);
  const sign = parseWiseAmount(primaryAmount)?.sign;
  if (sign) said.push(sign > 0 ? 'in' : 'out');
  return unique(said);
}

/**
 * Answers a kind when the activity may become a row, and otherwise the reason to skip it, which
 * the caller tells apart by its being a string. Transfers come last because they need the context.
 */
function kindOf(activity: JsonRecord, said: Direction[], context: ActivityContext): MoneyKind | SkipReason {
  const type = codeOf(activity.type);
  if (BATCH_KINDS.includes(type)) return 'covered-by-transfers';
  if (OWN_CONVERSION_KINDS.includes(type)) return 'own-conversion';
  if (NOT_MONEY_KINDS.includes(type)) return 'not-money';
  if (isKeyOf(type, MONEY_KINDS)) return MONEY_KINDS[type];
  if (!TRANSFER_KINDS.includes(type)) return 'unknown-type';
  const resource = record(activity.resource);
  // A resource without a type is taken for a transfer, so that its id is still looked up among the
  // listed ones.
  const isTransfer = (codeOf(resource.type) || 'TRANSFER') === 'TRANSFER';
  if (isTransfer && context.listedTransferIds.has(text(resource.id))) return 'covered-by-transfers';
  // An unlisted transfer is booked only when the texts say "in" and nothing else. With no mark, or
  // with both, it is skipped as outgoing.
  return said.length === 1 && said[0] === 'in' ? TRANSFER_IN : 'outgoing-transfer-not-listed';
}

/** A purchase in a currency that the profile does not hold is booked by its second amount. */
function bookingOf(primary: WiseAmount, secondary: WiseAmount | null, balances: Balance[]): Booking | null {
  // A second amount in the same currency tells nothing new and is dropped.
  const other = secondary?.currency === primary.currency ? null : secondary;
  const balance = balanceForCurrency(balances, primary.currency);
  // The primary currency wins whenever it is held. With only EUR and GBP held, "-14 USD" beside
  // "12.90 EUR" is booked as 12.90 on the EUR balance and keeps 14 USD as the original.
  if (balance) return { balance, booked: primary, original: other };
  const otherBalance = other && balanceForCurrency(balances, other.currency);
  return otherBalance ? { balance: otherBalance, booked: other, original: primary } : null;
}

/**
 * The resource's id comes first, because other sources can name the same movement by it: resource
 * 9 of a card payment gives CARD-9. Without a usable resource the activity's own id serves, as in
 * ACTIVITY-a, and null means that there is no stable id at all.
 */
function activityRef(activity: JsonRecord, isCard: boolean): string | null {
  const resource = record(activity.resource);
  const resourceId = text(resource.id).trim();
  const type = codeOf(resource.type) || (isCard ? 'CARD_TRANSACTION' : '');
  // A resource type without a prefix of its own is put before the id as it is.
  if (type && isOneWord(resourceId)) return `${isKeyOf(type, REF_PREFIX) ? REF_PREFIX[type] : type}-${resourceId}`;
  const ownId = text(activity.id).trim();
  return isOneWord(ownId) ? `ACTIVITY-${ownId}` : null;
}

function rowOf(activity: JsonRecord, movement: Movement): BankTransaction {
  const { kind, status, direction, balance, booked, original, reference } = movement;
  const words = STATUSES[status];
  const title = stripTags(activity.title);
  // The original amount loses its sign here, so "-14 USD" reads "Bakery · 14 USD".
  const what = joinPresent([
    title || kind.label,
    stripTags(activity.description),
    original?.text.replace(/^[+\-−] ?/, ''),
  ]);
  // A cancelled activity keeps its role but moves nothing: its direction becomes neutral and its
  // amount 0.
  const moved = status === 'CANCELLED' ? null : direction;
  const isCard = kind.mark === 'card';
  // Only card kinds are searched, so digits in other texts are not taken for a card.
  const cardLast4 = isCard ? cardLast4FromText(activity.title, activity.description) : null;
  return {
    ...blankTxn(),
    ...rowFieldsOf(balance, reference),
    ...dayAndTime(text(activity.createdOn).trim()),
    type: kind.type,
    typeLabel: `${kind.label}${words.label}`,
    role: direction && roleOf(direction),
    direction: moved ?? 'neutral',
    state: words.state,
    amount: moved ? signedAmount(booked.value, moved, booked.currency) : 0,
    currency: booked.currency,
    partnerName: title || null,
    narrative: `${what}${words.narrative}`,
    ...(isCard && { cardSettlement: 'debit', cardLast4, merchant: title || null }),
    feeName: kind.mark === 'fee' ? title || kind.label : null,
    raw: {
      source: 'activity',
      activity,
      balanceId: balance.raw.id,
      status,
      cardLast4,
      originalAmount: original && { value: original.value, currency: original.currency },
      ...(words.state === 'PENDING' && { provisional: true }),
    },
  };
}

/**
 * The checks run in a fixed order, and the first that fails names the outcome. Skips by type come
 * before any reading, so an activity without money is never counted as unreadable.
 */
export function mapActivity(activity: JsonRecord, context: ActivityContext): ActivityOutcome {
  const said = directionsSaid(activity);
  const kind = kindOf(activity, said, context);
  if (typeof kind === 'string') return { skip: kind };
  const status = codeOf(activity.status);
  if (!isKeyOf(status, STATUSES)) return { unreadable: 'status' };
  // Day, hour and minute must all be there, since the row's date and time are cut from this text.
  if (!/^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/.test(text(activity.createdOn).trim())) return { unreadable: 'date' };
  const primary = parseWiseAmount(activity.primaryAmount);
  if (!primary) return { unreadable: 'amount' };
  const booking = bookingOf(primary, parseWiseAmount(activity.secondaryAmount), context.balances);
  if (!booking) return { unreadable: 'currency' };
  // This can be asked only once the balance is known, and it comes before the direction, which a
  // statement has anyway.
  if (context.statementBalanceIds.has(booking.balance.id)) return { skip: 'covered-by-statement' };
  // One claim in the texts beats the kind's usual direction, so a card payment of "+ 3 EUR" comes
  // in. Contradicting claims give null and do not fall back to the usual direction.
  const direction = said.length > 1 ? null : (said[0] ?? kind.direction);
  // A cancelled activity may lack a direction, as its amount is 0 either way.
  if (!direction && status !== 'CANCELLED') return { unreadable: 'direction' };
  const reference = activityRef(activity, kind.mark === 'card');
  if (!reference) return { unreadable: 'id' };
  return { row: rowOf(activity, { ...booking, kind, status, direction, reference }) };
}

/**
 * An activity without an id is its own key, so two such activities are both kept unless they are
 * the same object.
 */
export function mapActivities(activities: JsonRecord[], context: ActivityContext): ActivityMapping {
  // The feed may repeat one from page to page. A refund is another activity under its payment's reference.
  const outcomes = uniqueBy(activities, (each) => text(each.id) || each).map((activity) => ({
    type: codeOf(activity.type) || '(none)',
    ...mapActivity(activity, context),
  }));
  const rows = outcomes.flatMap(({ row }) => row ?? []);
  const unreadable = outcomes.flatMap((outcome) => outcome.unreadable ?? []);
  // All counts are taken after repeats are removed. `byType` covers skipped and unreadable
  // activities too, with "(none)" for a missing type.
  return {
    rows,
    unreadable: countBy(unreadable),
    unreadableCount: unreadable.length,
    skipped: countBy(outcomes.flatMap(({ skip }) => skip ?? [])),
    byType: countBy(outcomes.map(({ type }) => type)),
    unknownTypes: unique(outcomes.filter(({ skip }) => skip === 'unknown-type').map(({ type }) => type)),
  };
}
