/** What a statement says, and what the bills that come after it change. */
import { heldFor, servedLate } from '#pages/budget/charter/advance/after';
import { lateDayWords } from '#pages/budget/charter/advance/after-words';
import { card, kv, money, p } from '#pages/kit/screens/nodes';
import { sumBy } from '#shared/collections';
import type { CharterDetail, Statement, TrueUpDue } from '#shared/provisioning/charter';
import { trueUpOf } from '#shared/provisioning/close-out';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { money0, money2 } from '#shared/written-money';
import { type ApaNode, GROUP_SHORT, GROUPS } from '../words';

/**
 * Works out what a charter's close-out comes to and puts it into words. Bills that arrived after
 * the first statement go from servedLate through lateBills, and dueOf adds them up against what
 * was held back. The statement itself becomes a card of labelled amounts, with small helpers
 * wording the group marks, the held-back note and the guest-day line. Nothing here keeps state or
 * calls the service.
 */
export interface LateBill {
  /** "Caves de la Garoupe CG-4471" */
  what: string;
  /** "arrived Tue 12 Aug" */
  came: string;
  minor: number;
  /**
   * Set when the bill's order is exactly null; an undefined order would not count.
   */
  isUnordered: boolean;
}

/** The bills for what was held back, which came after the first statement. */
export function lateBills(detail: CharterDetail): LateBill[] {
  // What is left of a bill after the named fields goes on as `days`. The `||` also catches an
  // empty string, so a bill with neither payee nor number is still called "A bill".
  return servedLate(detail).bills.map(({ payee, number, minor, order, ...days }) => {
    const what = joinPresent([payee, number], ' ') || 'A bill';
    return { what, came: lateDayWords(days), minor, isUnordered: order === null };
  });
}

/** What a second statement settles. The service's own figures come first. An estimate whose bill never comes stands. */
export function dueOf(detail: CharterDetail, { holdback_minor, estimated_minor }: Statement): TrueUpDue {
  const bills = lateBills(detail);
  // With late bills of 30000 and 15000 the actual cost is 45000. With none, the estimate is
  // compared with itself, which is how it stands.
  const actual = bills.length > 0 ? sumBy(bills, ({ minor }) => minor) : estimated_minor;
  return servedLate(detail).due ?? trueUpOf(holdback_minor, estimated_minor, actual);
}

function groupMark({ lines }: Statement, group: string): string {
  // One line with the evidence marks its whole group, and an estimate outranks a lost receipt when
  // a group has both.
  const has = (kind: string) => lines.some((line) => line.group === group && line.evidence === kind);
  if (has('estimate')) return ' (estimate)';
  return has('lost_receipt_note') ? ' (lost receipt)' : '';
}

/** "wine invoice to come", of "The wine invoice is to come." */
export function heldWords(note: string | null | undefined): string | undefined {
  // A note that heldFor finds nothing in is shown as written, less one final full stop; a missing
  // note gives undefined.
  const thing = heldFor(note);
  return thing ? `${thing} to come` : note?.replace(/\.$/, '');
}

function guestDayWords({ food_bar_per_guest_day_minor: perDay, guest_days, crew_food_minor, currency }: Statement) {
  // No line at all without a rate or without guest days, so the card never shows a rate over zero
  // days.
  if (!isPresent(perDay) || guest_days <= 0) return null;
  const food = `crew food ${money0(crew_food_minor, currency)}${crew_food_minor === 0 ? ', in the fee' : ''}`;
  return `Food and bar ${money2(perDay, currency)} a guest-day (${guest_days} guest-days) · ${food}.`;
}

export function statementCard(statement: Statement, title: string, currency: string): ApaNode {
  const { by_group_minor: groups, leftovers_minor, crew_food_minor, holdback_minor, note } = statement;
  const amount = (minor: number) => money(minor, currency);
  // A group that is missing or zero adds no row; the others follow the order of GROUPS.
  const spent = GROUPS.flatMap((group) => {
    const minor = groups[group] ?? 0;
    return minor === 0 ? [] : { k: `Spent · ${GROUP_SHORT[group]}${groupMark(statement, group)}`, v: amount(minor) };
  });
  const guestDay = guestDayWords(statement);
  return card(title, [
    kv([
      { k: 'Received', v: amount(statement.received_minor) },
      ...spent,
      leftovers_minor !== 0 && { k: 'Leftovers bought back', v: amount(-leftovers_minor) },
      crew_food_minor !== 0 && { k: 'Crew food', v: amount(crew_food_minor) },
      { k: 'Spent', v: amount(statement.spent_minor), tot: true },
      { k: 'Due back', v: amount(statement.due_back_minor), tot: true },
      holdback_minor > 0 && { k: joinPresent(['Held back', heldWords(note)]), v: amount(holdback_minor) },
      { k: 'Refund now', v: money(statement.refund_now_minor, currency, true), tot: true },
    ]),
    guestDay && p(guestDay, 'note'),
  ]);
}
