/** Small phrases in the owner's voice. */

import { pointer } from '#shared/budget/words/screen-formats';
import type { CashCall } from '#shared/cash/forecast';
import { joinPresent } from '#shared/text';
import { money2 } from '#shared/written-money';
import { lastReceiptDay } from '../funding/card-model';
import type { KeyValue } from '../records';
import { when } from '../words';

export const PAY_WHERE = pointer('pay_elsewhere');

export function payPath(yacht: string): string {
  return `Personal › To Pay › Funding request from ${yacht}`;
}

/** "Mon 19 Oct 08:30 by Marco Bellandi"; null without a time. */
export function stampWords(stamp: CashCall['sent'], tz: string, beforeName = ' by '): string | null {
  // A stamp with a time but no name gives the time alone, without the separator.
  return stamp?.at ? joinPresent([when(stamp.at, tz), stamp.name], beforeName) : null;
}

/**
 * Empty for any state but part paid, so the result can be used as a list without a check. The
 * received row joins the sum so far with the day of the latest receipt; the second row is what is
 * left.
 */
export function partPaidFacts(call: CashCall): KeyValue[] {
  if (call.state !== 'part_paid') return [];
  return [
    { k: 'Received', v: joinPresent([money2(call.received_minor, call.currency), lastReceiptDay(call)]) },
    { k: 'To come', v: money2(call.left_minor, call.currency) },
  ];
}
