/** What came of an order, and what the supplier is asked to credit. */

import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import type { TimeZone } from '#shared/budget/words/formats';
import type { OrderLine } from '#shared/provisioning/records';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { qtyWords } from '../../words/amounts';
import { dayTime } from '../../words/time';
import { differing, type OrderDetail, sum } from './context';

type CameLine = OrderDetail['answer']['receipts'][number]['lines'][number];

interface ReceivedRow {
  /** Null for the lines that came as ordered. */
  n: number | null;
  item: string;
  what: string;
  state: string;
  credit: string;
}

interface ReceivedCard {
  title: string;
  rows: ReceivedRow[];
  credit: string;
  facts: [label: string, value: string][];
}

function lineOf({ answer }: OrderDetail, { n }: CameLine): OrderLine | undefined {
  return answer.order.lines.find((line) => line.n === n);
}

function itemOf(page: OrderDetail, came: CameLine): string {
  return lineOf(page, came)?.text || came.sub?.text || `Line ${came.n}`;
}

function substituteWords(page: OrderDetail, line: OrderLine | undefined, { sub }: CameLine, ordered: string): string {
  if (!sub) return 'substituted';
  const milli = sub.qty_milli ?? 0;
  const came = joinPresent([sub.text, qtyWords(milli, sub.unit ?? line?.unit)], ' ');
  const worth = sum(page, valueMilli(milli, sub.price_minor ?? 0));
  return `${ordered} → ${came} substituted · ${worth} instead of ${sum(page, line?.est_minor ?? 0)}`;
}

function rowOf(page: OrderDetail, came: CameLine): ReceivedRow {
  const line = lineOf(page, came);
  const figures = page.answer.received?.lines[came.n];
  const [milli, got] = [line?.qty_milli ?? 0, came.received_milli ?? 0];
  const qty = (of: number) => qtyWords(of, line?.unit);
  const gotOf = `${qty(got)} of ${qty(milli)}`;
  const shown = { n: came.n, item: itemOf(page, came), credit: sum(page, figures?.credit_minor ?? 0) };
  switch (came.outcome) {
    case 'short':
      return { ...shown, what: `${gotOf} · short ${qty(milli - got)}`, state: 'Short' };
    case 'to_follow': {
      const credit = `stays committed · ${sum(page, figures?.open_minor ?? 0)}`;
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
      const refused = came.refused_milli ? `${qtyWords(came.refused_milli, null)} refused` : null;
      return {
        ...shown,
        what: joinPresent([gotOf, refused && joinPresent([refused, came.note], ', ')]),
        state: 'Damaged',
      };
    }
    default: {
      const outcome = (came.outcome ?? '').replaceAll('_', ' ');
      return { ...shown, what: outcome, state: capitalize(outcome) };
    }
  }
}

function stillToCome(page: OrderDetail, came: CameLine, at: string | null | undefined, zone: TimeZone): string {
  const line = lineOf(page, came);
  const left = qtyWords((line?.qty_milli ?? 0) - (came.received_milli ?? 0), line?.unit);
  const open = sum(page, page.answer.received?.lines[came.n]?.open_minor ?? 0);
  return joinPresent([
    `${itemOf(page, came)} ${left}`,
    `${open} stays committed`,
    at && `to follow ${dayTime(at, zone)}`,
  ]);
}

/** The last delivery, when some of it came otherwise than ordered. */
export function receivedWords(page: OrderDetail, zone?: TimeZone): ReceivedCard | null {
  const { order, receipts } = page.answer;
  const last = receipts.at(-1);
  const different = differing(last?.lines ?? []);
  if (!last || different.length === 0) return null;
  const credit = sum(page, last.credit_minor);
  const marked = new Set(different.map(({ n }) => n));
  const asOrdered = order.lines.filter(({ n }) => !marked.has(n)).length;
  const rows = different.map((came) => rowOf(page, came));
  if (asOrdered > 0) {
    const item = `${plural(asOrdered, 'line')} as ordered`;
    rows.push({ n: null, item, what: '', state: 'As ordered', credit: '—' });
  }
  const facts: ([string, string] | null)[] = [
    ['Ordered', sum(page, order.est_minor)],
    ['Credit asked', credit],
    ['Committed now', sum(page, last.committed_after_minor)],
    ...different
      .filter(({ outcome }) => outcome === 'to_follow')
      .map((came): [string, string] => ['Still to come', stillToCome(page, came, last.to_follow_at, zone)]),
    last.locations?.default_label ? ['Received into', last.locations.default_label] : null,
  ];
  return {
    title: `Received · ${plural(order.lines.length, 'line')} · ${different.length} differ`,
    rows,
    credit,
    facts: facts.filter(isPresent),
  };
}
