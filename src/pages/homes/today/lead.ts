/** The line under the operator's heading, and what it shares with the day's list. */
import type { VatGlance } from '#core/homes/records';
import { type Content, el } from '#pages/kit/el';
import { sumBy } from '#shared/collections';
import { plural } from '#shared/text';
import type { HomeReading } from '../frame/reading';
import type { billsToPay } from '../frame/to-pay';
import { hasEnded, type LeadPhrase, leadPhrases, nextPayDay, quarterWord } from '../models/day';
import { firstDue, type PayRow, type TodayCompany } from './rows';

interface LeadFacts extends Pick<HomeReading<unknown>, 'at' | 'setup'>, Awaited<ReturnType<typeof billsToPay>> {
  companies: readonly TodayCompany[];
  rows: readonly PayRow[];
}

/**
 * While setup is on, the line counts the steps left and the rest is not looked at. With five
 * steps, the bank and one more done, it says "The bank is in — 3 steps and this page fills
 * itself."
 */
export function lead({ at, companies, rows, setup, bills, isUnread }: LeadFacts): Content {
  if (setup.isOn) {
    const isBankIn = setup.rows.some(({ key, done }) => key === 'bank' && done);
    const left = setup.rows.filter(({ done }) => !done).length;
    return `Welcome aboard. ${isBankIn ? 'The bank is in — ' : ''}${plural(left, 'step')} and this page fills itself.`;
  }
  const receipts = companies.flatMap(({ crew }) => crew);
  const ended = companies.map(({ vat }) => vat).filter((vat) => isVatToKeep(vat, at));
  // The quarter is named after the first company whose ended VAT is still to be kept, while the
  // papers to check are summed over all such companies.
  const phrases = leadPhrases({
    toPay: rows.length,
    bills: bills?.open,
    isUnread,
    firstDue: firstDue(rows),
    crew: receipts.length,
    toMatch: receipts.filter(({ matched }) => !matched).length,
    vat: ended[0] ? { quarter: quarterWord(ended[0]), toCheck: sumBy(ended, ({ toCheck }) => toCheck) } : null,
    payrollDue: nextPayDay(companies, at),
    now: at,
  });
  return [...phrases.flatMap(phraseWords), '.'];
}

function phraseWords({ text, warn }: LeadPhrase, place: number): (string | HTMLElement)[] {
  // Later phrases bring their own separator, so "A" and "B" with the warning "C" read "A · B — C",
  // and the caller adds the full stop.
  const words = place === 0 ? text : ` · ${text}`;
  return warn ? [`${words} — `, el('span', { class: 'rh-warn' }, warn)] : [words];
}

/** Whether its quarter has ended, and the run is still to be kept. */
function isVatToKeep(vat: TodayCompany['vat'], at: number): vat is VatGlance {
  // The null check comes first because hasEnded needs a real VAT record, and it lets callers use
  // the result as VatGlance.
  return vat !== null && hasEnded(vat, at) && !vat.kept;
}
