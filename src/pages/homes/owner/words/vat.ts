/** One sentence on a company's VAT of the quarter that has ended. */
import type { VatGlance } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { fmtMoney } from '#pages/kit/format';
import { unique } from '#shared/collections';
import { countryCodeOf, countryName } from '#shared/countries';
import { joinWords, plural } from '#shared/text';
import { FILED } from '#shared/vat-words';
import { sumByCurrency } from '../../rules/words';

/**
 * A country that cannot be recognised is told in general words, not as it was written.
 */
function countryWords(written: string): string {
  const code = countryCodeOf(written);
  return code ? countryName(code) : 'a country not identified';
}

/** `label` names the company; null where there is only one. Null when there is nothing to say. */
export function vatSentence(label: string | null, vat: VatGlance | null, today: string): string | null {
  // The quarter must have ended before today: one that ends on 31 March is first told on 1 April.
  if (!vat || vat.isBeingJudged || vat.to >= today) return null;
  const quarter = vat.period.split(' ')[0];
  const subject = label === null ? `The ${quarter} VAT` : `${label}’s ${quarter} VAT`;
  const amounts = amountsOf(vat).join(', ');
  // Asked before the documents to check, so a kept run is told as kept whatever is still open. It
  // is also the one case that speaks without amounts.
  if (vat.kept) {
    const kept = `${subject} run is kept${vat.signed ? ' and signed' : ''}`;
    return amounts ? `${kept}: ${amounts}.` : `${kept} — nothing to pay or claim.`;
  }
  if (vat.toCheck > 0) return `${subject} run has ${plural(vat.toCheck, 'document')} to check before it is ready.`;
  return amounts ? `${subject} return is ready: ${amounts}.` : null;
}

function amountsOf({ returns, refunds }: VatGlance): string[] {
  // The sign picks the words and the amount is shown without it: a `netDue` of -250 reads as 250
  // "to get back from" the country. Zero is left out.
  const due = returns.flatMap(({ country, currency, netDue, otherFiling }) => {
    if (netDue === 0) return [];
    const amount = fmtMoney(Math.abs(netDue), currency);
    const where = `${netDue > 0 ? 'to pay in' : 'to get back from'} ${countryWords(country)}`;
    return `${amount} ${where}${otherFiling ? ` (${FILED[otherFiling]})` : ''}`;
  });
  // Refunds are added up by currency, and each country is named once: 100 and 50 from France and
  // 30 from Spain, all in euros, make one claim of 180 from both.
  const claims = Object.entries(sumByCurrency(refunds, ({ vat }) => vat)).flatMap(([currency, sum]) => {
    const countries = unique(refunds.filter((one) => one.currency === currency).map(({ country }) => country));
    return sum > 0 ? `${wholeMoney(sum, currency)} to claim back from ${joinWords(countries.map(countryWords))}` : [];
  });
  return [...due, ...claims];
}
