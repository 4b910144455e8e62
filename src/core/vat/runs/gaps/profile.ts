/** What a run says of the company's VAT profile: what it lacks, and what it does to the run's purchases. */
import { unique } from '#shared/collections';
import { joinWords } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { isEuVatArea } from '../../law/territories';
import { baseDeduction, isBlockedYacht, isByOwnShare } from '../../recovery';
import type { RunInput } from '../build';
import type { RunDocument } from '../record';
import { counted } from './sentences';

export function profileGaps({ profile, profileConfirmed }: RunInput): string[] {
  return [
    !profileConfirmed &&
      'The company’s VAT profile (establishment, registrations, activity, right to deduct) is read from its records and has not been confirmed by a person.',
    !profile.establishment &&
      'Where the company is established is not set — the place of supply of most services it buys depends on it.',
    profile.registrations.length === 0 &&
      (!profile.establishment || isEuVatArea(profile.establishment)) &&
      'The company has no VAT registration on its profile — nothing can be deducted or reclaimed.',
  ].filter((gap) => gap !== false);
}

/**
 * Names a pro-rata share that was last confirmed in an earlier year. Otherwise it would be used for years without anybody noticing.
 */
export function oldShareGap({ profile, to }: RunInput): string[] {
  const { deduction, proRataPct, updatedAt } = profile;
  const savedIn = text(updatedAt).slice(0, 4);
  const isOld = savedIn !== '' && savedIn < to.slice(0, 4);
  if (deduction !== 'pro_rata' || !baseDeduction(profile).pct || !isOld) return [];
  return [
    `The VAT profile’s pro-rata share of ${proRataPct}% was saved in ${savedIn} — it is worked out anew for each year: save the new one there, and correct last year’s deductions by it.`,
  ];
}

export function mixedUseGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  const states = documents.flatMap(({ lines }) =>
    lines.flatMap((line) => {
      const { recoverable, recoveryCountry: state } = line;
      return state && recoverable !== 0 && isByOwnShare(line, state, profile) ? [state] : [];
    }),
  );
  if (states.length === 0) return [];
  return [
    `${profile.proRataPct}% of the VAT on the yacht, her berths, fuel and repairs is deducted, the company’s usual share — confirm that this is allowed in ${joinWords(unique(states))} for a yacht that is also used privately.`,
  ];
}

/**
 * Names purchases that deduct nothing because the profile says "Private and commercial". Most yachts that a company also uses
 * privately are chartered, which that doesn't tell.
 */
export function blockedYachtGap(documents: RunDocument[], { profile }: RunInput): string[] {
  const blocked = documents.filter(
    ({ direction, isSettled, lines }) =>
      direction === 'purchase' && !isSettled && lines.some((line) => isBlockedYacht(line, profile)),
  );
  return counted(
    baseDeduction(profile).pct ? blocked.length : 0,
    'purchase for the yacht deducts',
    'purchases for the yacht deduct',
    'nothing, as some states allow that only of one that is chartered — if she is, choose “Commercial — chartering” under “What it does” in the VAT profile, and the share of her charters as “Pro-rata”.',
  );
}

/**
 * Asks whether a company that makes sales really deducts nothing. One called "… Holdings" is first taken for a mere holding, and
 * people easily choose "private".
 */
export function noDeductionGap(documents: RunDocument[], { profile, transactions }: RunInput): string[] {
  const sells =
    documents.some(({ direction }) => direction === 'sale') || transactions.some(({ type }) => type === 'sale');
  const isExplained = !sells && isOneOf(profile.activity, ['private_use', 'holding']);
  if (baseDeduction(profile).pct !== 0 || profile.registrations.length === 0 || isExplained) return [];
  const undeducted = documents.filter(
    ({ status, totals }) =>
      status === 'not-recoverable' || (totals.selfAssessedOutput !== 0 && totals.deductibleInReturn === 0),
  );
  return counted(
    undeducted.length,
    'purchase has',
    'purchases have',
    'VAT, none of which the company deducts — if it charters or trades, correct “A taxable business”, “What it does” and “Right to deduct” in its VAT profile. If not, say there what it does.',
  );
}
