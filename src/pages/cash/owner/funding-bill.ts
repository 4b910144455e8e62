/** A funding request as a bill in the owner's To Pay. */

import { span0250 } from '#shared/budget/words/screen-formats';
import type { CashCall, TopUpCovers } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayLong, nearTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { pdfName } from '../funding/card-model';
import { breakdownOrder, roundingStep, rowWords } from '../funding/working';
import { type CashChip, type KeyValue, present } from '../records';
import { stateChip } from '../words';
import { PAY_WHERE, partPaidFacts, payPath, stampWords } from './words';

interface Reader {
  yacht: string;
  /**
   * Matters only for a request that is sent and unpaid, where it takes away the "New" chip.
   */
  tz: string;
  /** The owner has opened it before. */
  seen?: boolean;
}

export function fundingBillView(call: CashCall, { yacht, tz, seen = false }: Reader) {
  const { reference, covers, currency } = call;
  const title = `Funding request from ${yacht}`;
  const amount = money2(call.amount_minor, currency);
  const due = dayLong(call.due_on);
  const sent = stampWords(call.sent, tz);
  // After a part payment the row in the list shows what is left, while `amount` remains the full
  // request. With €30,000 left of €50,000, the row says €30,000.00 and the bill is headed
  // €50,000.00.
  const toPay = call.state === 'part_paid' ? money2(call.left_minor, currency) : amount;
  const facts = present<KeyValue>(
    { k: 'Pay to', v: `${yacht} · operating account (locked)` },
    reference && { k: 'Reference', v: reference },
    covers && { k: 'Covers', v: capitalize(coversWords(covers)) },
    { k: 'Kind', v: 'Not an invoice: owner funding' },
    ...partPaidFacts(call),
  );
  // Carries its own leading comma, so the sentence on paying reads on without a gap when there is
  // no reference.
  const withReference = reference ? `, with the reference ${reference}` : '';
  return {
    row: { title, sub: joinPresent([toPay, `due ${due}`, reference]), chip: chipOf(call, tz, seen) },
    title,
    amount,
    line: joinPresent([`Due ${due}`, sent && `sent ${sent}`]),
    facts,
    pdf: {
      name: pdfName(call, { yacht }),
      sub: 'the request with its working, the account and the QR',
    },
    why: whyOf(call),
    balance: balanceSentence(call),
    pay: [
      PAY_WHERE,
      payPath(yacht),
      `The Lanternwick never pays. Paying from the online bank uses your personal account${withReference}.`,
    ],
  };
}

/** "weeks 5–8 · 19 Oct – 15 Nov" */
function coversWords({ unit, first, last, from, to }: TopUpCovers): string {
  // A single period is written once, as in "week 5". The text starts in lower case, and
  // `fundingBillView` capitalizes it for the fact.
  return `${first === last ? `${unit} ${first}` : `${unit}s ${first}–${last}`} · ${span0250(from, to)}`;
}

function chipOf({ state, sent }: CashCall, tz: string, seen: boolean): CashChip | null {
  // Checked first, so a part-paid request keeps its chip even after the owner has opened it. "New"
  // also needs a sent time, since the chip shows it.
  if (state === 'part_paid') return stateChip(state);
  return state === 'sent' && sent?.at && !seen ? { text: `New · ${nearTime(sent.at, tz)}`, tone: 'rose' } : null;
}

/**
 * Order and words come from the same functions as the manager's working, so both sides read the
 * same rows. The names in brackets are always shown here, and the total is the sum of these rows.
 */
function whyOf({ breakdown, covers, next_year, currency }: CashCall) {
  if (breakdown.length === 0 || !covers) return null;
  const total = sumBy(breakdown, ({ minor }) => minor);
  return {
    title: 'Why this amount',
    head: [`Money out ${span0250(covers.from, covers.to)}`, 'Amount'],
    rows: breakdownOrder(breakdown).map((row) => ({ k: rowWords(row, next_year), v: money2(row.minor, currency) })),
    total: { k: 'Total', v: money2(total, currency) },
  };
}

function balanceSentence({ working, floor_minor, low_minor, currency }: CashCall): string | null {
  // The figures of the working come first, and those on the request itself fill in. `??` is needed
  // instead of `||`, since a floor or a lowest balance of 0 is a real figure.
  const floor = working?.floor_minor ?? floor_minor;
  const lowest = working?.lowest_minor ?? low_minor;
  // Each part stands by itself and is left out when its figure is unknown. The opening balance is
  // tested for presence, not for truth, so an account at zero is still told.
  const known = joinPresent([
    working?.as_of &&
      isPresent(working.opening_minor) &&
      `Balance on ${dayLong(working.as_of)} ${money2(working.opening_minor, currency)}`,
    floor !== null && `floor ${money0(floor, currency)}`,
    lowest !== null && `without it the account would fall to ${money2(lowest, currency)}`,
  ]);
  // With none of the three figures known there is no sentence, rather than one on rounding alone.
  return known ? `${known} · rounded up to ${roundingStep(currency)} steps.` : null;
}
