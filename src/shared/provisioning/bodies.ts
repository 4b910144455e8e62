/** Reads the bodies of provisioning's records, so that one odd order does not break the list of all. */
import { flag } from '#shared/shapes';
import { each, exactOrNull, inner, STAMP, tidy, timeOrNull, whole, wholeOrNull } from '#shared/tidy';
import { numberOrNull, recordOrNull, text, textOrNull, texts } from '#shared/values';
import type {
  Approval,
  CountBody,
  CountLine,
  ItemBody,
  LeftOut,
  OrderBody,
  OrderLine,
  PlaceBody,
  QuoteBody,
  ReceiptBody,
  ReceiptLine,
  StockMoveBody,
  SupplierBody,
  SupplierChange,
} from './records';

/**
 * Has to stay above `readOrder`, which uses it while the module loads: a `const` cannot be read
 * before its own line has run, so the other order would throw.
 */
const readLine = tidy<OrderLine>(
  { n: whole, text, qty_milli: whole, est_minor: whole },
  {
    item: textOrNull,
    unit: textOrNull,
    price_minor: exactOrNull,
    line: textOrNull,
    allergens: texts,
    not_for: texts,
    received_milli: wholeOrNull,
  },
);

/**
 * `state`, `kind` and `funding` are read as plain text with no list of known values, so code that
 * branches on them must cope with one it does not know. `STAMP` is spread where an event has
 * fields of its own, such as the reason of a rejection, and passed alone where it has none. A
 * field that neither object names has no reader here.
 */
export const readOrder = tidy<OrderBody>(
  { state: text, dept: text, kind: text, funding: text, currency: text, lines: each(readLine), est_minor: whole },
  {
    number: textOrNull,
    for: inner({ period: textOrNull, label: textOrNull, maint: textOrNull, due_on: timeOrNull }),
    supplier: textOrNull,
    supplier_name: textOrNull,
    deliver: inner({ from: timeOrNull, to: timeOrNull, place: textOrNull, berth: textOrNull, contact: textOrNull }),
    fees_minor: wholeOrNull,
    pay_by: textOrNull,
    made: inner(STAMP),
    by: textOrNull,
    submitted: inner({ ...STAMP, name: textOrNull }),
    review: inner({ ...STAMP, state: textOrNull, comment: textOrNull }),
    check: inner({ kind: text, level: text, label: text, note: text }),
    approvals: each(tidy<Approval>({}, { ...STAMP, received_at: timeOrNull })),
    supplier_changes: each(tidy<SupplierChange>({ before_minor: whole, after_minor: whole }, { at: timeOrNull })),
    send: inner({ ...STAMP, via: texts }),
    rejected: inner({ ...STAMP, reason: textOrNull }),
    cancelled: inner({ ...STAMP, reason: textOrNull }),
    links: inner({ bills: texts, txns: texts, cash_moves: texts }),
    intl: inner({ eta: timeOrNull, incoterm: textOrNull, ship_to_text: textOrNull }),
    received_minor: wholeOrNull,
    est_open_minor: wholeOrNull,
    credit: inner({ requested_minor: wholeOrNull }),
    quote_reason: textOrNull,
    left_out: each(tidy<LeftOut>({}, { allergen: textOrNull, text: textOrNull, guests: texts })),
  },
);

/** Also reads the differences that a receiver marks. */
export const readReceiptLine = tidy<ReceiptLine>(
  { n: whole },
  {
    outcome: textOrNull,
    received_milli: wholeOrNull,
    refused_milli: wholeOrNull,
    reason: textOrNull,
    note: textOrNull,
    sub: inner({ text: textOrNull, qty_milli: wholeOrNull, unit: textOrNull, price_minor: exactOrNull }),
    serials: texts,
  },
);

/**
 * The lines carry `n` but not the item that was ordered, so telling what arrived takes the order
 * named in `order` as well. The stamp lies on the receipt itself, not in a nested part as in an
 * order.
 */
export const readReceipt = tidy<ReceiptBody>(
  {
    order: text,
    lines: each(readReceiptLine),
    credit_minor: whole,
    to_follow_minor: whole,
    committed_after_minor: whole,
  },
  { ...STAMP, photos: texts, locations: inner({ default: textOrNull }), to_follow_at: timeOrNull },
);

/**
 * `names` is read only as a record, without a reader for its entries, so whoever uses one must
 * check its value. The last price keeps its currency beside it, and either can be null.
 */
export const readItem = tidy<ItemBody>(
  { name: text },
  {
    names: recordOrNull,
    unit: textOrNull,
    pack: inner({ size: numberOrNull }),
    bin: textOrNull,
    par: inner({ min_milli: wholeOrNull, max_milli: wholeOrNull }),
    critical: flag,
    high_value: flag,
    allergens: texts,
    tenths: flag,
    fits: texts,
    last_price: inner({ minor: exactOrNull, currency: textOrNull }),
    budget_head: textOrNull,
  },
);

export const readPlace = tidy<PlaceBody>({ name: text }, { count: inner({ every: textOrNull }) });

/**
 * The three day counts can be null, so a missing term stays apart from a term of 0 days.
 */
export const readSupplier = tidy<SupplierBody>(
  { name: text },
  {
    types: texts,
    ports: texts,
    currency: textOrNull,
    language: textOrNull,
    lead_days: exactOrNull,
    payment_days: exactOrNull,
    terms_days: exactOrNull,
    counterparty: textOrNull,
  },
);

/**
 * No field is in the first object: a quote can be asked for and not yet received, and then has no
 * amount to read.
 */
export const readQuote = tidy<QuoteBody>(
  {},
  {
    for: inner({ order: textOrNull }),
    amount_minor: exactOrNull,
    currency: textOrNull,
    asked: inner(STAMP),
    received: inner(STAMP),
  },
);

/**
 * Either end can be null, so code that books a move must handle one without a `from` or a `to`.
 */
export const readStockMove = tidy<StockMoveBody>(
  { item: text, qty_milli: whole },
  { from: textOrNull, to: textOrNull, at: textOrNull },
);

/**
 * Each line holds both quantities, so its difference can be worked out again: 4,500 counted
 * against 5,000 expected is 500 short. Nothing here compares `variance.total_minor` with the
 * lines, and it can be null.
 */
export const readCount = tidy<CountBody>(
  {
    location: text,
    lines: each(
      tidy<CountLine>(
        { item: text, counted_milli: whole, expected_milli: whole, cost_minor: whole },
        { reason: textOrNull },
      ),
    ),
  },
  { ...STAMP, note: textOrNull, variance: inner({ total_minor: wholeOrNull }), approved: inner(STAMP) },
);
