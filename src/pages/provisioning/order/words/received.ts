/** What came of an order, and what the supplier is asked to credit. */

import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { receivedFigures } from '#shared/provisioning/receiving';
import type { OrderLine } from '#shared/provisioning/records';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayTime } from '#shared/written-days';
import type { TimeZone } from '#shared/zones';
import { openLines } from '../../receiving/model';
import { qtyWords } from '../../words/amounts';
import { differing, type OrderDetail, sum } from './context';

type CameLine = OrderDetail['answer']['receipts'][number]['lines'][number];

interface ReceivedRow {
  /** Null for the lines that came as ordered. */
  n: number | null;
  item: string;
  what: string;
  state: string;
  /**
   * Words ready for display: a sum, a dash where no credit applies, or what stays committed for
   * goods that are to follow.
   */
  credit: string;
}

interface ReceivedCard {
  title: string;
  rows: ReceivedRow[];
  credit: string;
  facts: [label: string, value: string][];
}

/** One line of the last delivery that came otherwise than ordered. */
interface Difference {
  came: CameLine;
  /** With what was still to come of it. Missing for goods that were not ordered. */
  line: OrderLine | undefined;
  /**
   * What this one delivery adds to the credit on the line, not the line's total.
   */
  credit_minor: number;
  /** What is to come after it. */
  open_minor: number;
  /** Two people may each have noted what a part of one delivery left to come. */
  hasAllCome: boolean;
}

/** An earlier delivery has its own differences and credit. */
function lastDelivery({ answer: { order, receipts, received } }: OrderDetail) {
  // With one receipt or none this is empty, and everything below is then measured against the
  // order as it was placed.
  const earlier = receipts.slice(0, -1);
  const open = openLines({ order, receipts: earlier });
  // Where two people noted the same delivery, nothing was open any more for the second.
  const expected = open.length > 0 ? open : order.lines;
  // The credit that had already arisen before the last delivery, worked out anew from the earlier
  // receipts so that it can be taken off the totals.
  const before = receivedFigures(order, earlier).lines;
  const differences = differing(receipts.at(-1)?.lines ?? []).map((came): Difference => {
    // open_milli has no default on purpose. Where no figures are known it stays undefined, which
    // isn't 0, so the line isn't taken for complete.
    const { credit_minor = 0, open_minor = 0, open_milli } = received?.lines[came.n] ?? {};
    // The lines still open are searched first and then the whole order, so that a line already
    // completed earlier keeps its text and unit.
    const line = [...expected, ...order.lines].find(({ n }) => n === came.n);
    const hasAllCome = came.outcome === 'to_follow' && open_milli === 0;
    // The figures cover all deliveries, so the earlier credit comes off: 5000 in total with 2000
    // from before leaves 3000 for this one.
    return { came, line, credit_minor: credit_minor - (before[came.n]?.credit_minor ?? 0), open_minor, hasAllCome };
  });
  return { expected, differences };
}

function itemOf({ line, came: { sub, n } }: Difference): string {
  // `||` passes over empty texts too, so a line without any wording still shows its number.
  return line?.text || sub?.text || `Line ${n}`;
}

function substituteWords(page: OrderDetail, line: OrderLine | undefined, { sub }: CameLine, ordered: string): string {
  if (!sub) return 'substituted';
  // Quantities are in thousandths. A missing quantity or price counts as zero, so the worth then
  // shows as nothing and not as an error.
  const milli = sub.qty_milli ?? 0;
  // The substitute keeps the unit of the ordered line unless it has its own.
  const came = joinPresent([sub.text, qtyWords(milli, sub.unit ?? line?.unit)], ' ');
  const worth = sum(page, valueMilli(milli, sub.price_minor ?? 0));
  return `${ordered} → ${came} substituted · ${worth} instead of ${sum(page, line?.est_minor ?? 0)}`;
}

function rowOf(page: OrderDetail, difference: Difference): ReceivedRow {
  const { came, line, credit_minor, open_minor, hasAllCome } = difference;
  // For goods that weren't ordered there is no line, and the ordered quantity becomes 0.
  const [milli, got] = [line?.qty_milli ?? 0, came.received_milli ?? 0];
  const qty = (of: number) => qtyWords(of, line?.unit);
  const gotOf = `${qty(got)} of ${qty(milli)}`;
  const shown = { n: came.n, item: itemOf(difference), credit: sum(page, credit_minor) };
  // Must come before the switch: the recorded outcome is still 'to_follow', and its case would
  // promise goods that have already come.
  if (hasAllCome) return { ...shown, what: 'all of it has come', state: 'Received', credit: '—' };
  switch (came.outcome) {
    case 'short':
      // With 6000 ordered and 4000 received, in thousandths, the row shows 4 of 6 and 2 short.
      return { ...shown, what: `${gotOf} · short ${qty(milli - got)}`, state: 'Short' };
    case 'to_follow': {
      // Replaces the sum of the credit, because goods that are still expected are held as a
      // commitment and not claimed back.
      const credit = `stays committed · ${sum(page, open_minor)}`;
      return {
        ...shown,
        what: `${gotOf} · ${qty(milli - got)} to follow · stays committed`,
        state: 'To follow',
        credit,
      };
    }
    case 'substituted':
      return { ...shown, what: substituteWords(page, line, came, qty(milli)), state: 'Substituted' };
    case 'damaged': {
      // The note is tied to the refused quantity: if nothing was refused, the note isn't shown
      // either.
      const refused = came.refused_milli ? `${qtyWords(came.refused_milli, null)} refused` : null;
      return {
        ...shown,
        what: joinPresent([gotOf, refused && joinPresent([refused, came.note], ', ')]),
        state: 'Damaged',
      };
    }
    default: {
      // Other outcomes show their own code with spaces for underscores, so one like "not_ordered"
      // reads "Not ordered". A missing outcome gives empty words.
      const outcome = (came.outcome ?? '').replaceAll('_', ' ');
      return { ...shown, what: outcome, state: capitalize(outcome) };
    }
  }
}

function stillToCome(page: OrderDetail, difference: Difference, at: string | null | undefined, zone: TimeZone): string {
  const { came, line, open_minor } = difference;
  const left = qtyWords((line?.qty_milli ?? 0) - (came.received_milli ?? 0), line?.unit);
  return joinPresent([
    `${itemOf(difference)} ${left}`,
    `${sum(page, open_minor)} stays committed`,
    at && `to follow ${dayTime(at, zone)}`,
  ]);
}

/** The last delivery, when some of it came otherwise than ordered. */
export function receivedWords(page: OrderDetail, zone?: TimeZone): ReceivedCard | null {
  const { order, receipts, billed_in_part: billed } = page.answer;
  const last = receipts.at(-1);
  // Works without any receipt too: there are then no differences, and the guard below ends the
  // matter.
  const { expected, differences } = lastDelivery(page);
  if (!last || differences.length === 0) return null;
  const credit = sum(page, last.credit_minor);
  // Gathered as a set of line numbers, so that a line with more than one difference is left out of
  // the count below just once.
  const marked = new Set(differences.map(({ came }) => came.n));
  // Counted among the lines expected at this delivery: of 5 expected with 2 marked, 3 came as
  // ordered. Goods that weren't ordered match no expected line and don't lower the number.
  const asOrdered = expected.filter(({ n }) => !marked.has(n)).length;
  const rows = differences.map((difference) => rowOf(page, difference));
  if (asOrdered > 0) {
    const item = `${plural(asOrdered, 'line')} as ordered`;
    rows.push({ n: null, item, what: '', state: 'As ordered', credit: '—' });
  }
  // 'Committed now' leaves out what was billed, 90000 less 30000 giving 60000, and is missing when
  // the bills stand for the whole. Lines that have come completely in the meantime get no 'Still
  // to come'.
  const facts: ([string, string] | null)[] = [
    ['Ordered', sum(page, order.est_minor)],
    ['Credit asked', credit],
    billed === null ? null : ['Committed now', sum(page, last.committed_after_minor - billed)],
    ...differences
      .filter(({ came, hasAllCome }) => came.outcome === 'to_follow' && !hasAllCome)
      .map((difference): [string, string] => ['Still to come', stillToCome(page, difference, last.to_follow_at, zone)]),
    last.locations?.default_label ? ['Received into', last.locations.default_label] : null,
  ];
  // The first number is that of the lines expected at this delivery, which after an earlier one
  // can be fewer than the order has.
  return {
    title: `Received · ${plural(expected.length, 'line')} · ${plural(differences.length, 'differs', 'differ')}`,
    rows,
    credit,
    facts: facts.filter(isPresent),
  };
}
