/** The two sections beside the top-ups: what the year needs, and what the forecast leaves out. */

import type { CashAnswer, ExcludedItem } from '#shared/cash/forecast';
import { joinWords } from '#shared/text';
import { dayIn } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import type { KeyValue } from '../records';
import { firstName } from '../words';

export interface FundedSection {
  title: string;
  kvs: KeyValue[];
  note: string;
  /**
   * The line under the figures, or null when there is nothing to add.
   */
  after: string | null;
}

export interface ExcludedSection {
  title: string;
  rows: { value: string; text: string }[];
  total: string;
  note: string;
}

/**
 * Money received settles the matter first: with 500 received and 0 asked this year, "nothing has
 * been asked" would read oddly beside the figure, so no line is given.
 */
function fundedAfter({ asked_minor, received_minor }: CashAnswer['funded'], owner: string | null): string | null {
  // What was asked for in December may come in January.
  if (received_minor > 0) return null;
  return asked_minor === 0 ? 'Nothing has been asked yet this year.' : `Received counts once ${firstName(owner)} pays.`;
}

/**
 * The needed amount comes ready from the answer; the note spells out its parts and does not
 * calculate it. The three names on the left depend on the order of the list they are taken from.
 */
export function fundedSection({ funded, fiscal_year, currency }: CashAnswer, owner: string | null): FundedSection {
  const { projected_minor, reserve_minor, charter_net_minor } = funded;
  const [projection, reserve, charters] = [projected_minor, reserve_minor, charter_net_minor].map((minor) =>
    money2(minor, currency),
  );
  return {
    title: `Funded and needed · ${fiscal_year}`,
    kvs: [
      { k: 'Received from the owner this fiscal year', v: money2(funded.received_minor, currency) },
      { k: 'Asked so far', v: money2(funded.asked_minor, currency) },
      { k: `Needed for ${fiscal_year}`, v: money2(funded.needed_minor, currency) },
    ],
    note: `Needed = the projection ${projection} + the reserve ${reserve} − charter net income ${charters}.`,
    after: fundedAfter(funded, owner),
  };
}

/**
 * The known reasons are worded from their days: a renewal names the first day, a payment names
 * them all. If the days are missing, the bracket at the end of the item's own words is used.
 */
function whyLeftOut({ why, days, words }: ExcludedItem): string {
  const named = days.map((day) => dayIn(day));
  if (why === 'renewed' && named.length > 0) return `(renewed ${named[0]})`;
  if (why === 'paid_on' && named.length > 0) return `(paid ${joinWords(named)})`;
  // The match runs from the first opening bracket to a closing one at the very end, so "Fee (a)
  // (b)" gives "(a) (b)". Words that do not end in a bracket give an empty string.
  return /\(.*\)$/s.exec(words)?.[0] ?? '';
}

/**
 * Null when nothing is excluded, so no empty card is drawn.
 */
export function excludedView({ excluded, excluded_minor, currency }: CashAnswer): ExcludedSection | null {
  if (excluded.length === 0) return null;
  const total = money0(excluded_minor, currency);
  // The reason may be empty, which would leave a space at the end of the row's text; trimEnd
  // removes it.
  return {
    title: `Left out of Cash · ${total}`,
    rows: excluded.map((item) => ({
      value: `${money0(item.minor, currency)} · ${item.name}`,
      text: `not expected to be paid this year ${whyLeftOut(item)}`.trimEnd(),
    })),
    total,
    note: 'Kept in the budget’s projection (decision 4), left out of Cash. The budget still counts them; the cash forecast does not.',
  };
}
