/** How much of a purchase line's VAT the company may deduct, and by which route it comes back. */
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { rounderFor } from './amounts';
import type { DeterminationLine } from './determinations';
import { isBusiness } from './law/activities';
import { C, type Citation, cite } from './law/citations';
import { type DeductionRule, deductionRule, type RestrictedCategory } from './law/deductions';
import { ALCOHOL, ROAD, YACHT } from './law/markers';
import { standardRateOn } from './law/rates';
import { refundRoute } from './law/refund-routes';
import { isSmallPaper } from './law/simplified-invoices';
import { isEuVatArea } from './law/territories';
import type { NaturedLine } from './lines/nature';
import { natureByCategory } from './natures';
import { percentOrNull } from './profile/clean';
import type { VatProfile } from './profile/record';
import type { LineCase } from './treatment/line';

interface BaseDeduction {
  /** Null while the profile does not settle it. */
  pct: number | null;
  /**
   * Empty for a full right, in which case `deductibleShare` adds no note to the line.
   */
  note: string;
  cite: Citation;
}

/**
 * Each of these natures is also the name of a restricted category, so `restrictedOf` can return it
 * as it is. Being listed means that the national rule is looked up, not that deduction is refused.
 */
const ALWAYS_RESTRICTED = [
  'restaurant',
  'entertainment',
  'accommodation',
  'gift',
  'passenger_car',
  'car_hire',
  'passenger_transport',
] as const;
/**
 * These count as yacht costs whatever the description says; other natures have to name her.
 */
const RUNNING_A_YACHT = ['fuel', 'berth', 'repair', 'vessel_hire'] as const;

/**
 * The order decides conflicts. Private use gives 0 even if the profile says `full`, and a stated
 * `full` or `pro_rata` right comes before the holding test, so a holding with `full` gets 100.
 */
export function baseDeduction(profile: VatProfile): BaseDeduction {
  const { activity, deduction, proRataPct } = profile;
  const right = (pct: number | null, note: string, citation = C.art168) => ({ pct, note, cite: citation });
  if (!isBusiness(profile)) {
    return right(0, 'The company is not a taxable person for this use (private use) — no VAT can be deducted.');
  }
  if (deduction === 'full') return right(100, '');
  if (deduction === 'pro_rata') {
    // A missing percentage stays null, which `deductibleShare` turns into a question for a person;
    // a 0 here would pass for a settled answer.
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

/** Also the yacht herself, her import, and goods that name her. */
function isForYacht({ nature, description }: Pick<DeterminationLine, 'nature' | 'description'>): boolean {
  return isOneOf(nature, RUNNING_A_YACHT) || (isOneOf(nature, ['goods', 'tax', 'unknown']) && YACHT.test(description));
}

function restrictedOf({ line, documentText, input: { profile } }: LineCase): RestrictedCategory | null {
  const { nature, description } = line;
  // Must come before the next test, since `passenger_transport` is also in `ALWAYS_RESTRICTED` and
  // would be returned under its own name. The whole document's text is searched because the line
  // itself may not mention the road.
  if (nature === 'passenger_transport' && ROAD.test(`${description ?? ''} ${documentText}`)) return 'road_use';
  if (isOneOf(nature, ALWAYS_RESTRICTED)) return nature;
  if (nature === 'provisions') return ALCOHOL.test(description) ? 'tobacco_alcohol' : null;
  // Yacht costs are restricted only under mixed use; for a pure charter business the base share
  // stands.
  return isForYacht(line) && profile.activity === 'mixed' ? 'pleasure_craft' : null;
}

/**
 * Refusals and partial rules are cited in words of their own. Full and unknown rules get the
 * general text of article 176, and so does its reference when the rule has none.
 */
function citationOf(rule: DeductionRule, expense: string): Citation {
  const ref = rule.citation || C.art176.ref;
  const condition = rule.condition ? ` (${rule.condition})` : '';
  if (rule.deductible === 'none') return cite(ref, `No deduction of VAT on ${expense}${condition}.`);
  if (rule.deductible === 'partial')
    return cite(ref, `${rule.pct}% of the VAT on ${expense} is deductible${condition}.`);
  return cite(ref, C.art176.text);
}

/** A "café table" is filed with the repairs. */
function isFiledAsDeductible({ from, line }: NaturedLine): boolean {
  // True when the words of the line gave a nature, yet its category maps to a nature outside the
  // restricted ones. The two disagree, so `restrictedShare` asks before it cuts. A category
  // without a nature is no disagreement.
  const filed = natureByCategory(line.category);
  return from === 'words' && filed !== null && !isOneOf(filed, ALWAYS_RESTRICTED);
}

/**
 * No table tells how this state treats a yacht that is also used privately. So the company's own share holds, and the run asks
 * once whether it may.
 */
export function isByOwnShare(line: DeterminationLine, state: string, profile: VatProfile): boolean {
  // An `unknown` rule is required: where the state has a definite rule for pleasure craft, that
  // rule applies despite the pro-rata share.
  const isOfMixedYacht = isForYacht(line) && profile.activity === 'mixed';
  const isUnknown = deductionRule(state, 'pleasure_craft', profile).deductible === 'unknown';
  return isOfMixedYacht && profile.deduction === 'pro_rata' && isUnknown;
}

/** Malta and Germany, for instance, allow nothing on a yacht unless chartering her is the company's business. */
export function isBlockedYacht(line: DeterminationLine, profile: VatProfile): boolean {
  // Reads `deductiblePct` and `selfAssessed`, so it has to run after `deduct` has filled them in.
  const isOwed = line.vatCorrect !== 'no' && (line.vat !== 0 || line.selfAssessed !== 0);
  return profile.activity === 'mixed' && isOwed && line.deductiblePct === 0 && isForYacht(line);
}

/** What national law leaves of a share. A refund between member states must also be allowed where the company is established. */
function restrictedShare(purchase: LineCase, country: string, category: RestrictedCategory, fullShare: number): number {
  const { line, built, establishment, registrations, input } = purchase;
  // The reader files nothing but restaurants with the dining. Those who cater for guests send larger bills.
  const isMeal = category === 'restaurant' && built.from === 'reader-category' && isSmallPaper(input.doc);
  // Comparing nature with category leaves out derived categories such as `road_use` or
  // `pleasure_craft`, which come from the text and are applied without this doubt.
  const isDoubtful = line.nature === category && !isMeal && (built.byCategory || isFiledAsDeductible(built));
  // The second state counts only for an EU refund: a registration in the country of purchase means
  // that the VAT goes through a return there, under that state's law alone.
  const needsBothStates =
    !registrations.has(country) && establishment && refundRoute(country, establishment).route === 'refund-8th';
  const expense = category.replace('_', ' ');
  // The country of purchase comes first, so when both states refuse, the note names that one.
  const rules = (needsBothStates ? [country, establishment] : [country]).map((state) => ({
    state,
    rule: deductionRule(state, category, input.profile),
  }));
  line.cites.push(...rules.map(({ rule }) => citationOf(rule, expense)));
  // What remains are the rules that may lower the share. If none do, no question is asked and the
  // full share is returned.
  const limits = rules.filter(
    ({ rule, state }) => rule.deductible !== 'full' && !isByOwnShare(line, state, input.profile),
  );
  // A doubtful line keeps its full share and gets one question per limiting state, instead of
  // losing deduction over a guess.
  if (isDoubtful) {
    const askedIn = (state: string) =>
      `This may come under “${expense}”, on which ${state} may not allow deducting all VAT — set what the line is, or what can be deducted.`;
    line.review.push(...limits.map(({ state }) => askedIn(state)));
    return fullShare;
  }
  // Where one state allows nothing, it doesn't matter what the other does.
  const block = limits.find(({ rule }) => rule.deductible === 'none');
  if (block) {
    const { state, rule } = block;
    const condition = rule.condition ? ` (${rule.condition.replace(/\.$/, '')})` : '';
    const refund = state === country ? '' : '; a refund covers only what both states allow (Dir. 2008/9/EC art. 5)';
    line.notes.push(`${state} does not allow deducting VAT on ${expense}${condition} — ${rule.citation}${refund}.`);
    return 0;
  }
  // An unknown rule asks a question but does not lower the share.
  for (const { state, rule } of limits) {
    if (rule.deductible !== 'unknown') continue;
    const question = `Whether ${state} allows deducting VAT on ${expense} is not encoded — check.`;
    line.review.push(joinPresent([question, rule.condition], ' '));
  }
  // The lowest limit wins; shares are not multiplied. A pro-rata of 60 with a national limit of 50
  // gives 50, and with a second state at 40 gives 40.
  return Math.min(fullShare, ...limits.flatMap(({ rule }) => (rule.deductible === 'partial' ? rule.pct : [])));
}

function deductibleShare(purchase: LineCase, country: string): number {
  const { line, input } = purchase;
  const base = baseDeduction(input.profile);
  line.cites.push(base.cite);
  // A person's percentage, 0 included, returns before the profile's open question and the national
  // rules are looked at, so neither adds a review to the line.
  const override = percentOrNull(input.overrides?.deductiblePct);
  if (override !== null) {
    const reason = input.overrides?.reason;
    line.notes.push(`Deduction set by a person: ${override}%${reason ? ` — ${reason}` : ''}.`);
    return override;
  }
  if (base.pct === null) line.review.push(base.note);
  // At a base of 0 or null there is nothing left to restrict, so no category is sought. A null
  // base has raised its question above and counts as 0 until it is answered.
  const category = base.pct ? restrictedOf(purchase) : null;
  const share = category ? restrictedShare(purchase, country, category, base.pct ?? 0) : (base.pct ?? 0);
  // The first note is given as the reason when nothing comes back, and then a national rule is the reason.
  if (base.note) line.notes.push(base.note);
  return share;
}

/**
 * Takes `deductiblePct` from the line, so the share must be set first. `vat` carries the
 * document's sign: 220 at 50% gives 110, and −220 gives −110.
 */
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

/** Customs have worked out that of an import. */
function selfAssess(purchase: LineCase, country: string): void {
  const { line, built, hasVat, sign, date, registrations, input } = purchase;
  // Without a registration the tax is still worked out, with a question beside it. A person's 0%
  // answers that question: the line then gets no self-assessed VAT at all.
  if (!registrations.has(country)) {
    if (input.overrides?.deductiblePct === 0) return;
    line.review.push(
      `The company must account for ${country} VAT (reverse charge) but has no VAT registration there on ${date ?? 'that date'}. If it owes none there, set that none can be deducted.`,
    );
  }
  // With a net of 1000 and a rate of 22, 220 is self-assessed, and at a 50% share 110 of it is
  // recoverable. The amount is rounded before the share is taken. Without a known rate the line's
  // amount is left as it was.
  const rate = standardRateOn(country, date);
  line.selfAssessedRate = rate;
  if (rate === null) line.review.push(`No VAT rate known for ${country}.`);
  else line.selfAssessed = rounderFor(input.doc.currency)(sign * (hasVat ? built.vat : (built.net * rate) / 100));
  recoverBy(purchase, 'return', country, line.selfAssessed);
}

function claimRefund(purchase: LineCase, country: string): void {
  const { line, built, sign, date, establishment } = purchase;
  const { route, conditions, citation, deadlineFor } = refundRoute(country, establishment);
  // The recovery fields stay untouched here and for the route `none`; a route is written to the
  // line only once it is known to exist.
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
  // `unknown` and `none` have returned by now, so the remaining routes are the ones that need a
  // name here.
  const scheme = {
    'refund-8th': 'EU refund, Dir. 2008/9/EC',
    'refund-13th': '13th Directive, 86/560/EEC',
    'national-refund': `${country}’s refund scheme`,
  }[route];
  // Without a document date no deadline can be worked out, and the note leaves it out.
  const deadline = date && deadlineFor(date);
  line.cites.push(cite(ref, `${country} VAT is recovered by refund claim — ${conditions}`));
  line.notes.push(
    `${country} VAT is not deducted in the company’s own return: it is reclaimed from ${country} (${scheme})${deadline ? `, by ${deadline}` : ''}.`,
  );
}

function recoverWithoutRegistration(purchase: LineCase, country: string): void {
  // Looks at the profile's whole list, not at the registrations active on the day: a company whose
  // registration has lapsed still goes on to the refund route, as does one established outside the
  // EU.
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
  // When both are set, the share follows the law of `deductIn`, while the self-assessment below is
  // made in `selfAssessIn`.
  const country = deductIn ?? selfAssessIn;
  // With no VAT on the line and none to self-assess there is nothing to deduct, and the line is
  // left as it is.
  if (!country || (!hasVat && !selfAssessIn)) return;
  // Has to come before the branches below, since `recoverBy` multiplies by this percentage.
  line.deductiblePct = deductibleShare(purchase, country);

  // VAT that was not legally due comes back from the supplier, never from a state.
  if (hasVat && line.vatCorrect === 'no') return;
  // Self-assessment runs even at 0%, because the tax is owed whether or not it can be deducted. A
  // registered company uses its return at any share, with 0 recoverable at 0%. A refund is looked
  // into only when there is something to claim.
  if (selfAssessIn) selfAssess(purchase, selfAssessIn);
  else if (purchase.registrations.has(country))
    recoverBy(purchase, 'return', country, purchase.sign * purchase.built.vat);
  else if (line.deductiblePct > 0) recoverWithoutRegistration(purchase, country);
}
