/** In the owner's view-only edition, a bill behind which the yacht asks for money is shown as that request. */

import { fundingBillView } from '#pages/cash/owner/funding-bill';
import { headlineAmount } from '#pages/kit/amount';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { table } from '#pages/kit/table';
import { eyebrow, mono, muted, strong } from '#pages/kit/text';
import { toneOf } from '#pages/kit/tone';
import type { Bill, Seat } from './models/records';
import type { ToPayRow } from './models/row';

/**
 * Rewrites a bill that carries a funding call as the request for money behind it, both as a row of
 * the list and as a page. Row and page start from the same view, built from the call, the yacht
 * kept beside it and the time zone of the seat, so they can't tell different stories. Without
 * funding there is no view: the row then comes back as it was, and the page is null.
 */
function viewOf({ funding }: Bill, { tz }: Seat) {
  return funding ? fundingBillView(funding.call, { yacht: funding.yacht, tz }) : null;
}

/**
 * Without a request the caller gets the same row object back; otherwise a copy, in which only the
 * title, the sub line and the chips differ.
 */
export function lwFundingRow(listed: ToPayRow, bill: Bill, seat: Seat): ToPayRow {
  const view = viewOf(bill, seat);
  if (!view) return listed;
  const { title, sub, chip: state } = view.row;
  // The chips are replaced, not added to: a view without a state leaves an empty list, so no chip
  // of the plain bill stays behind.
  return { ...listed, title, sub, chips: state ? [state] : [] };
}

/**
 * Told only when the single open bill is itself a request. Two open bills, an empty list or one
 * ordinary bill give null.
 */
export function lwFundingAlone(open: readonly Bill[]): string | null {
  return open.length === 1 && open[0]?.funding ? 'Nothing else waits in your personal To Pay.' : null;
}

function whyTable({ head, rows, total }: NonNullable<ReturnType<typeof fundingBillView>['why']>): HTMLElement {
  // The first heading also serves as the label of the table.
  const [what = '', sum = ''] = head;
  return table({
    label: what,
    rows,
    columns: [
      { title: what, cell: ({ k }) => k, grow: true, total: total.k },
      { title: sum, cell: ({ v }) => v, numeric: true, total: total.v },
    ],
  });
}

/** Null for a bill without such a request. */
export function lwFundingPage(bill: Bill, seat: Seat): HTMLElement | null {
  const view = viewOf(bill, seat);
  if (!view) return null;
  const { row: listed, title, amount, line, facts, pdf, why, balance, pay } = view;
  const [how, path, note] = pay;
  return stack(
    { gap: 4 },
    row(
      { justify: 'space-between' },
      eyebrow('Funding request'),
      listed.chip && chip(listed.chip.text, toneOf(listed.chip.tone)),
    ),
    stack({ gap: 1 }, el('h2', {}, title), headlineAmount(amount, { large: true }), muted(line)),
    keyValues(facts.map(({ k, v }) => [k, k === 'Reference' ? mono(v) : v])),
    pdf && card({}, stack({ gap: 0 }, strong(pdf.name), muted(pdf.sub))),
    why && card({ title: why.title, flush: true }, whyTable(why)),
    balance && el('p', {}, balance),
    stack({ gap: 1 }, el('p', {}, how), el('p', {}, strong(path)), muted(note)),
  );
}
