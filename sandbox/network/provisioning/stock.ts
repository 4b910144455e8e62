/** Counts, which the crew make on their phones, and the moves that follow from them. */
import type { Row } from '#shared/budget/plan/records';
import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { sumBy } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { countNeedsApproval, differingLines } from '#shared/provisioning/counts';
import { OrderError } from '#shared/provisioning/order/states';
import type { CountBody } from '#shared/provisioning/records';
import type { Books } from './books';

/**
 * Works out stock from moves and corrects it through counts. No total is stored: onHand adds up
 * the `prov.move` records whenever it is asked. countPlace sets what was counted beside that sum
 * and stores both, and moveDifferences then adds moves that bring the sum to the counted amount.
 * If the count needs approval, those moves wait for approveCount. Approvals are kept in a map
 * beside the counts, and countsAt joins the two again.
 */
export interface Counted {
  item: string;
  /**
   * In thousandths, like the quantities of moves: 1500 is one and a half.
   */
  counted_milli: number;
  /** Why it differs: "broken", "owner" and so on. */
  reason?: string;
}

function approvalsOf({ office }: Books) {
  return office.network.keep('provisioning.count-approvals', () => new Map<string, { by: string; at: string }>());
}

/** By item: at one place, or in the whole yacht. */
export function onHand(books: Books, place?: string): Map<string, number> {
  const held = new Map<string, number>();
  // Gives 1 or 0, so that the sum below can add and subtract sides. Without a place, any named
  // side counts as on board.
  const isHere = (side: string | null | undefined) => Number(place ? side === place : Boolean(side));
  for (const { body } of books.all('prov.move')) {
    // A move of 2000 from one place to another gives -2000 at the first, +2000 at the second and 0
    // for the whole yacht. A move with just a `to` adds 2000 in total.
    held.set(body.item, (held.get(body.item) ?? 0) + body.qty_milli * (isHere(body.to) - isHere(body.from)));
  }
  return held;
}

/** Dated a moment before the count, which thereby has seen them. */
function moveDifferences(books: Books, { qzid, body }: Row<CountBody>): string[] {
  // A count at 10:00:00 gives moves at 09:59:59. Cutting at 19 characters drops the milliseconds.
  const at = `${new Date(Date.parse(body.at ?? books.now()) - SECOND_MS).toISOString().slice(0, 19)}Z`;
  return differingLines(body).map(({ item, counted_milli, expected_milli }) => {
    // The quantity is stored without a sign, so the side carries the direction. Expected 5000 and
    // counted 3000 gives 2000 `from` the place, after which onHand answers 3000 there.
    const side = counted_milli > expected_milli ? { to: body.location } : { from: body.location };
    const qty_milli = Math.abs(counted_milli - expected_milli);
    return books.add('prov.move', { item, ...side, qty_milli, at, count: qzid }).qzid;
  });
}

function needsApproval(books: Books, count: CountBody): boolean {
  return countNeedsApproval(count, (item) => books.find('prov.item', item));
}

/** Answers the count's id. Its differences move stock at once, unless they are on something of high value. */
export function countPlace(books: Books, location: string, counted: readonly Counted[], kind = 'scheduled'): string {
  // Read before the count is stored and its moves are added, and written onto the lines, so a
  // later approval works with the stock as it was at the count.
  const expected = onHand(books, location);
  const lines = counted.map((line) => ({
    ...line,
    expected_milli: expected.get(line.item) ?? 0,
    cost_minor: books.find('prov.item', line.item)?.body.last_price?.minor ?? 0,
  }));
  const total_minor = sumBy(lines, (line) => valueMilli(line.counted_milli - line.expected_milli, line.cost_minor));
  // A count is blind unless its location says otherwise, also when the location isn't found.
  const blind = books.find('prov.location', location)?.body.count?.blind ?? true;
  const count = books.add('prov.count', { ...books.stamp(), location, kind, blind, lines, variance: { total_minor } });
  if (!needsApproval(books, count.body)) moveDifferences(books, count);
  return count.qzid;
}

export function approveCount(books: Books, qzid: string) {
  const { elevated, abilities } = books.viewer;
  if (elevated || !abilities.includes('budget.edit')) throw new OrderError(2897, 'This is not yours to approve.');
  const count = books.find('prov.count', qzid);
  if (!count) throw new OrderError(2900, 'No such count.');
  // Settled once, before the approval is written, and used again for the moves. A second approval
  // finds the first in the map, adds no moves and answers with the first approver. A count that
  // needed no approval gets null for both fields.
  const isWaiting = !approvalsOf(books).has(qzid) && needsApproval(books, count.body);
  if (isWaiting) approvalsOf(books).set(qzid, books.stamp());
  const { by = null, at = null } = approvalsOf(books).get(qzid) ?? {};
  return { count: qzid, approved_by: by, approved_at: at, moves: isWaiting ? moveDifferences(books, count) : [] };
}

export function countsAt(books: Books, location: string | undefined) {
  const counts = books.all('prov.count').filter(({ body }) => !location || body.location === location);
  // `approved_at` is null both for a count that still waits and for one that needed no approval.
  return counts.reverse().map(({ qzid, body }) => {
    const { by = null, at = null } = approvalsOf(books).get(qzid) ?? {};
    const approval = { approved_by: by, approved_by_label: books.nameOf(by), approved_at: at };
    return { ...body, count: qzid, variance_minor: body.variance?.total_minor ?? null, ...approval };
  });
}
