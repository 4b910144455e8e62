/** How the quotes for an order compare. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { suppliers } from '#core/provisioning/suppliers';
import { UNSUBMITTED } from '#shared/provisioning/order/states';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import { nearTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { TimeZone } from '#shared/zones';
import { typeWords } from '../words/order';

type Quote = OrderDetail['answer']['quotes'][number];
export type Supplier = Pick<
  ReturnType<typeof suppliers>['suppliers'][number],
  'supplier' | 'name' | 'ports' | 'types' | 'email'
>;

export interface QuoteRow {
  quote: string;
  name: string;
  sub: string;
  /** Null until the supplier answers. */
  amount: string | null;
  state: string;
  /** The state that the mark stands for. */
  tag: string;
  /**
   * It needs both an order that has not gone out and a quote in the state "received", so an
   * expired quote that has an amount still cannot be chosen.
   */
  choosable: boolean;
}

interface QuotesWords {
  head: string;
  rows: QuoteRow[];
  note: string;
}

export const MOST_PORTS = 2;
/**
 * The sentences in noteOf spell this number out as "two", so the two must change together.
 */
export const ENOUGH_QUOTES = 2;

/**
 * An amount alone is not enough: a quote that was declined or has expired may carry one and is
 * still left out. Quotes marked "chosen" or "not_chosen" go on counting, so the number received
 * stays the same once a choice is made.
 */
export function isIn({ amount_minor, state }: Quote): boolean {
  return isPresent(amount_minor) && !isOneOf(state, ['requested', 'declined', 'expired']);
}

/** Asked, and nothing came back. */
function isSilent({ amount_minor, received, state }: Quote): boolean {
  // A supplier that never answered can end as "not_chosen" when another is taken. The missing
  // amount and missing date tell it from one that did answer and lost.
  return !isPresent(amount_minor) && !received?.at && isOneOf(state, ['requested', 'not_chosen']);
}

function stateWords(quote: Quote, isDecided: boolean): string {
  // The silent case comes first, since a silent quote in the state "not_chosen" would otherwise
  // read "Not chosen" rather than "No answer". Other states are spelled from their key:
  // "not_chosen" gives "Not chosen".
  if (isSilent(quote) || quote.state === 'requested') return isDecided ? 'No answer' : 'Asked';
  return capitalize((quote.state ?? '').replaceAll('_', ' '));
}

function answerWords(quote: Quote, isDecided: boolean, zone: TimeZone): string | null {
  if (isSilent(quote)) {
    return isDecided && quote.asked?.at ? `asked ${nearTime(quote.asked.at, zone)}, no answer` : 'asked, no answer yet';
  }
  // Null here drops out of the line under the name, as does a null from comparison.
  return isPresent(quote.amount_minor) && quote.received?.at ? `received ${nearTime(quote.received.at, zone)}` : null;
}

/** Against the lowest of those that are in the same currency. */
function comparison({ amount_minor }: Quote, rivals: readonly Quote[], currency: string): string | null {
  // The rivals include the quote itself when it counts as received, so its own amount may be the
  // minimum.
  const amounts = rivals.map((rival) => rival.amount_minor).filter(isPresent);
  if (!isPresent(amount_minor) || amounts.length === 0) return null;
  // With amounts of 10000 and 12500, the second is 2500 more and the first comes to 0. The
  // difference is negative only for a quote outside the rivals, such as an expired one below them
  // all, and then nothing is said.
  const more = amount_minor - Math.min(...amounts);
  if (more > 0) return `${money2(more, currency)} more`;
  // A single quote is not called the lowest, as there is nothing to compare it with. Two equal
  // quotes at the bottom both are.
  return more === 0 && amounts.length > 1 ? 'lowest' : null;
}

function noteOf(isDecided: boolean, isOpen: boolean, received: number, reason?: string | null): string {
  const isEnough = received >= ENOUGH_QUOTES;
  // Tested first, because an order that is past choosing must not be told how to choose. Below
  // this line an undecided order is an open one.
  if (!isDecided && !isOpen) return 'The order went on without choosing a quote.';
  if (!isDecided) {
    const choosing = 'Choosing with fewer than two quotes asks for a reason, kept on the order.';
    return isEnough ? `With two quotes in, you can choose one now. ${choosing}` : choosing;
  }
  if (isEnough) {
    return 'Two quotes were in, so no reason is needed for the choice. The other suppliers are told the order went elsewhere when it is sent.';
  }
  const kept = 'Fewer than two quotes were in: the reason given is kept on the order.';
  return reason ? `${kept} “${reason}”` : kept;
}

/** The cheapest first, those without an amount last. */
export function quotesWords(
  { answer }: Pick<OrderDetail, 'answer'>,
  suppliers: readonly Supplier[],
  zone: TimeZone,
): QuotesWords {
  const { quotes, order } = answer;
  const known = (quote: Quote) => suppliers.find(({ supplier }) => supplier === quote.supplier);
  // An empty currency falls back to the order's as well as a missing one does.
  const currencyOf = ({ currency }: Quote) => currency || order.currency;
  const received = quotes.filter(isIn);
  const chosen = quotes.find(({ state }) => state === 'chosen');
  // Decided means that a quote is marked as chosen, whatever the state of the order. An order can
  // therefore be closed to choosing and still undecided, which noteOf words separately.
  const isDecided = chosen !== undefined;
  const isOpen = isOneOf(order.state, UNSUBMITTED);

  const rowOf = (quote: Quote): QuoteRow => {
    const supplier = known(quote);
    const currency = currencyOf(quote);
    // Amounts are set against each other only within one currency, so a lone quote in another
    // currency gets no comparison.
    const rivals = received.filter((rival) => currencyOf(rival) === currency);
    return {
      quote: quote._qzid,
      name: supplier?.name ?? 'A supplier',
      sub: joinPresent([
        ...whereWords(supplier),
        answerWords(quote, isDecided, zone),
        comparison(quote, rivals, currency),
      ]),
      amount: isPresent(quote.amount_minor) ? money2(quote.amount_minor, currency) : null,
      state: stateWords(quote, isDecided),
      tag: isSilent(quote) ? 'requested' : (quote.state ?? ''),
      choosable: isOpen && quote.state === 'received',
    };
  };

  // A missing amount ranks as the largest safe integer, which puts it last. The sort is stable, so
  // quotes of equal rank keep the order they came in, and toSorted leaves the answer's own list
  // untouched.
  const rank = ({ amount_minor }: Quote) => amount_minor ?? Number.MAX_SAFE_INTEGER;
  const asked = `Asked of ${plural(quotes.length, 'supplier')}`;
  return {
    head: joinPresent([asked, `${received.length} received`, chosen && `${known(chosen)?.name ?? 'one'} chosen`]),
    rows: quotes.toSorted((a, b) => rank(a) - rank(b)).map(rowOf),
    note: noteOf(isDecided, isOpen, received.length, order.quote_reason),
  };
}

/** The first ports that a supplier serves, and what kind it is. */
function whereWords(supplier: Supplier | undefined): string[] {
  return supplier ? [...supplier.ports.slice(0, MOST_PORTS), ...supplier.types.map(typeWords)] : [];
}
