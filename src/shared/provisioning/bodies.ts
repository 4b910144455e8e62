/**
 * Reads the bodies of provisioning's records. A member can write anything into one, and one odd order must not break
 * the list of all, so every field that is computed with is brought to its kind. Other fields stay as they are: a body
 * is also written back, and a newer version may have added to it.
 */
import { flag, listOf, type Reader } from '#shared/shapes';
import { isRecord, numberOrNull, record, recordOrNull, records, text, textOrNull, texts } from '#shared/values';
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

type Readers<Body> = { [Name in keyof Body]?: Reader<Body[Name]> };

/** `always` are read even when absent; `whenGiven` stay absent. */
function tidy<Body>(always: Readers<NoInfer<Body>>, whenGiven: Readers<NoInfer<Body>>): Reader<Body> {
  const required = Object.entries(always) as [string, Reader<unknown>][];
  const others = Object.entries(whenGiven) as [string, Reader<unknown>][];
  return (value) => {
    const body = { ...record(value) };
    for (const [name, read] of required) body[name] = read(body[name]);
    for (const [name, read] of others) if (body[name] !== undefined) body[name] = read(body[name]);
    return body as Body;
  };
}

/** A record within a body. */
function inner<Fields>(whenGiven: Readers<NoInfer<Fields>>): Reader<Fields | null> {
  const read = tidy<Fields>({}, whenGiven);
  return (value) => (isRecord(value) ? read(value) : null);
}

function each<Entry>(read: Reader<Entry>): Reader<Entry[]> {
  const readAll = listOf(read);
  return (value) => readAll(records(value));
}

/** Far above any real amount or quantity, and low enough that their products and sums stay exact. */
export const LARGEST = 1e12;

function exactOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isInteger(value) && Math.abs(value) <= LARGEST ? value : null;
}

function wholeOrNull(value: unknown): number | null {
  return typeof value === 'number' ? exactOrNull(Math.trunc(value)) : null;
}

function whole(value: unknown): number {
  return wholeOrNull(value) ?? 0;
}

/** A time, or a day. */
function timeOrNull(value: unknown): string | null {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : null;
}

const STAMP = { by: textOrNull, at: timeOrNull };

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

export const readOrder = tidy<OrderBody>(
  { state: text, dept: text, kind: text, funding: text, currency: text, lines: each(readLine), est_minor: whole },
  {
    number: textOrNull,
    for: inner({ period: textOrNull, label: textOrNull, maint: textOrNull, due_on: timeOrNull }),
    supplier: textOrNull,
    supplier_name: textOrNull,
    deliver: inner({ from: timeOrNull, to: timeOrNull, place: textOrNull }),
    fees_minor: wholeOrNull,
    pay_by: textOrNull,
    made: inner(STAMP),
    by: textOrNull,
    submitted: inner({ ...STAMP, name: textOrNull }),
    check: inner({}),
    approvals: each(tidy<Approval>({}, { ...STAMP, received_at: timeOrNull })),
    supplier_changes: each(tidy<SupplierChange>({ before_minor: whole, after_minor: whole }, { at: timeOrNull })),
    send: inner({ ...STAMP, via: texts }),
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

export const readStockMove = tidy<StockMoveBody>(
  { item: text, qty_milli: whole },
  { from: textOrNull, to: textOrNull, at: textOrNull },
);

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
