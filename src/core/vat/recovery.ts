/** How much of a purchase line's VAT the company may deduct, and by which route it comes back. */
import { isOneOf } from '#shared/values';
import { rounderFor } from './amounts';
import type { DeterminationLine } from './determinations';
import type { VatLineItem } from './document';
import { C, type Citation, cite } from './law/citations';
import { type DeductionRule, deductionRule, type RestrictedCategory } from './law/deductions';
import { ALCOHOL } from './law/markers';
import { standardRateOn } from './law/rates';
import { refundRoute } from './law/refund-routes';
import { isEuVatArea } from './law/territories';
import type { Nature } from './natures';
import { percentOrNull } from './profile/clean';
import type { VatProfile } from './profile/record';
import type { LineCase } from './treatment/line';

interface BaseDeduction {
  /** Null while the profile does not settle it. */
  pct: number | null;
  note: string;
  cite: Citation;
}

const ALWAYS_RESTRICTED = [
  'restaurant',
  'entertainment',
  'accommodation',
  'gift',
  'passenger_car',
  'car_hire',
  'passenger_transport',
] as const;
const RUNNING_A_YACHT = ['fuel', 'berth', 'repair', 'vessel_hire'] as const;

export function baseDeduction({ taxable, activity, deduction, proRataPct }: VatProfile): BaseDeduction {
  const right = (pct: number | null, note: string, citation = C.art168) => ({ pct, note, cite: citation });
  if (!taxable || activity === 'private_use') {
    return right(0, 'The company is not a taxable person for this use (private use) — no VAT can be deducted.');
  }
  if (deduction === 'full') return right(100, '');
  if (deduction === 'pro_rata') {
    const pct = percentOrNull(proRataPct);
    return right(
      pct,
      pct === null ? 'Pro-rata deduction without a percentage.' : `Pro-rata deduction ${proRataPct}%.`,
      C.art173,
    );
  }
  if (activity === 'holding') return right(0, 'A holding with no economic activity of its own deducts no VAT.');
  if (deduction === 'none') return right(0, 'The company’s activity gives no right to deduct.');
  return right(null, 'The company’s right to deduct is not set (its VAT profile).');
}

export function restrictedOf(nature: Nature, line: VatLineItem, profile: VatProfile): RestrictedCategory | null {
  if (isOneOf(nature, ALWAYS_RESTRICTED)) return nature;
  if (nature === 'provisions') return ALCOHOL.test(line.description) ? 'tobacco_alcohol' : null;
  return isOneOf(nature, RUNNING_A_YACHT) && profile.activity === 'mixed' ? 'pleasure_craft' : null;
}

function citationOf(rule: DeductionRule, expense: string): Citation {
  const ref = rule.citation || C.art176.ref;
  const condition = rule.condition ? ` (${rule.condition})` : '';
  if (rule.deductible === 'none') return cite(ref, `No deduction of VAT on ${expense}${condition}.`);
  if (rule.deductible === 'partial')
    return cite(ref, `${rule.pct}% of the VAT on ${expense} is deductible${condition}.`);
  return cite(ref, C.art176.text);
}

/** What national law leaves of a share. A refund must also be allowed where the company is established. */
function restrictedShare(purchase: LineCase, country: string, category: RestrictedCategory, fullShare: number): number {
  const { line, built, establishment, registrations, input } = purchase;
  const isGuess = built.byCategory && line.nature === category;
  const needsBothStates = !registrations.has(country) && establishment && establishment !== country;
  const expense = category.replace('_', ' ');
  let share = fullShare;
  for (const state of needsBothStates ? [country, establishment] : [country]) {
    const rule = deductionRule(state, category, input.profile);
    line.cites.push(citationOf(rule, expense));
    if (rule.deductible === 'partial') share = Math.min(share, rule.pct);
    if (rule.deductible === 'unknown') {
      line.review.push(`Whether ${state} allows deducting VAT on ${expense} is not encoded — check.`);
    }
    if (rule.deductible !== 'none') continue;

    if (isGuess) {
      line.review.push(
        `Only the category of this line is known, and ${state} does not allow deducting VAT on ${expense} — set what the line is, or what can be deducted.`,
      );
    } else if (share !== 0) {
      const condition = rule.condition ? ` (${rule.condition.replace(/\.$/, '')})` : '';
      const refund = state === country ? '' : '; a refund covers only what both states allow (Dir. 2008/9/EC art. 5)';
      line.notes.push(`${state} does not allow deducting VAT on ${expense}${condition} — ${rule.citation}${refund}.`);
      share = 0;
    }
  }
  return share;
}

function deductibleShare(purchase: LineCase, country: string): number {
  const { line, built, input } = purchase;
  const base = baseDeduction(input.profile);
  line.cites.push(base.cite);
  const override = percentOrNull(input.overrides?.deductiblePct);
  if (override !== null) {
    const reason = input.overrides?.reason;
    line.notes.push(`Deduction set by a person: ${override}%${reason ? ` — ${reason}` : ''}.`);
    return override;
  }
  if (base.pct === null) line.review.push(base.note);
  const category = base.pct ? restrictedOf(line.nature, built.line, input.profile) : null;
  const share = category ? restrictedShare(purchase, country, category, base.pct ?? 0) : (base.pct ?? 0);
  // The first note is given as the reason when nothing comes back, and then a national rule is the reason.
  if (base.note) line.notes.push(base.note);
  return share;
}

function recoverBy(
  { line, input }: LineCase,
  route: DeterminationLine['recovery'],
  country: string | null,
  vat: number,
): void {
  line.recovery = route;
  line.recoveryCountry = country;
  line.recoverable = rounderFor(input.doc.currency)((vat * line.deductiblePct) / 100);
}

function selfAssess(purchase: LineCase, country: string): void {
  const { line, built, sign, date, registrations, input } = purchase;
  const rate = standardRateOn(country, date);
  line.selfAssessedRate = rate;
  if (rate === null) line.review.push(`No VAT rate known for ${country}.`);
  else line.selfAssessed = rounderFor(input.doc.currency)((sign * built.net * rate) / 100);
  if (!registrations.has(country)) {
    line.review.push(
      `The company must account for ${country} VAT (reverse charge) but has no VAT registration there on ${date ?? 'that date'}.`,
    );
  }
  recoverBy(purchase, 'return', country, line.selfAssessed);
}

function claimRefund(purchase: LineCase, country: string): void {
  const { line, built, sign, date, establishment } = purchase;
  const { route, conditions, citation, deadlineFor } = refundRoute(country, establishment);
  if (route === 'unknown') {
    line.review.push(`How ${country} VAT is recovered is not known: ${conditions}`);
    return;
  }
  const ref = citation || (route === 'refund-8th' ? C.dir2008_9 : C.dir86_560).ref;
  if (route === 'none') {
    line.cites.push(cite(ref, `${country} VAT cannot be recovered by this company${conditions && ` — ${conditions}`}`));
    line.notes.push(`${country} VAT cannot be recovered: ${conditions || 'no route'}`);
    return;
  }
  recoverBy(purchase, route, country, sign * built.vat);
  const scheme = {
    'refund-8th': 'EU refund, Dir. 2008/9/EC',
    'refund-13th': '13th Directive, 86/560/EEC',
    'national-refund': `${country}’s refund scheme`,
  }[route];
  const deadline = date && deadlineFor(date);
  line.cites.push(cite(ref, `${country} VAT is recovered by refund claim — ${conditions}`));
  line.notes.push(
    `${country} VAT is not deducted in the company’s own return: it is reclaimed from ${country} (${scheme})${deadline ? `, by ${deadline}` : ''}.`,
  );
}

function recoverWithoutRegistration(purchase: LineCase, country: string): void {
  if (purchase.input.profile.registrations.length === 0 && isEuVatArea(purchase.establishment)) {
    purchase.line.notes.push(
      'The company has no VAT registration: it can neither deduct VAT nor reclaim it (an EU refund needs a VAT-registered business, Dir. 2008/9/EC art. 3).',
    );
  } else {
    claimRefund(purchase, country);
  }
}

/** The deduction step of a purchase line whose treatment is settled. */
export function deduct(purchase: LineCase): void {
  const { line, hasVat, deductIn, selfAssessIn } = purchase;
  const country = deductIn ?? selfAssessIn;
  if (!country || (!hasVat && !selfAssessIn)) return;
  line.deductiblePct = deductibleShare(purchase, country);

  // VAT that was not legally due comes back from the supplier, never from a state.
  if (hasVat && line.vatCorrect === 'no') return;
  if (selfAssessIn) selfAssess(purchase, selfAssessIn);
  else if (purchase.registrations.has(country))
    recoverBy(purchase, 'return', country, purchase.sign * purchase.built.vat);
  else if (line.deductiblePct > 0) recoverWithoutRegistration(purchase, country);
}
