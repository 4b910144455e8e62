/** The sentences that say why a run is not ready to be filed. */
import { countImprovable } from '#core/ai-jobs/reread/documents';
import { unique } from '#shared/collections';
import { joinWords, plural } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { longMonthText } from '#shared/written-days';
import { moneyWord } from '#shared/written-money';
import type { TxnVatClassification } from '../bank-rows/record';
import { registrationsOnCard } from '../company-identity';
import { REFUND_ROUTES } from '../determinations';
import { activeRegistrations } from '../determine';
import { EU, isAmongRates, lookupVatCountry } from '../law/countries';
import { isRateValidOn, ratesOn } from '../law/rates';
import { isEuVatArea, vatCountryOf } from '../law/territories';
import { baseDeduction, isByOwnShare } from '../recovery';
import { checkTaxId } from '../tax-numbers';
import { freshlyCheckedNumbers } from '../vies/answers';
import type { RunInput } from './build';
import { filedByOtherRuns } from './filings';
import { keptRuns } from './kept';
import {
  countedIn,
  type Movements,
  type Period,
  type ReturnDraft,
  type RunDocument,
  type VatRunSummary,
} from './record';

const LARGE_MOVEMENT = 1000;

/** "3 documents have" and the rest of the sentence; nothing for a count of 0. */
function counted(count: number, one: string, many: string, rest: string): string[] {
  return count > 0 ? [`${plural(count, one, many)} ${rest}`] : [];
}

function profileGaps({ profile, profileConfirmed }: RunInput): string[] {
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

const PREPARE_AGAIN = 'prepare that period again, keep it and correct its return.';

/** What is said of documents that other periods' returns should have, or have. */
const LATE_GAPS: Partial<
  Record<NonNullable<RunDocument['late']>, [one: string, many: string, what: string, way: string]>
> = {
  'to-correct': [
    'document with VAT to pay',
    'documents with VAT to pay',
    'came after the run of an earlier period was kept',
    PREPARE_AGAIN,
  ],
  'to-decide': [
    'document of an earlier period is',
    'documents of an earlier period are',
    'to be decided',
    'what VAT is to pay is not known before: open that period, decide it there, keep the run and correct its return.',
  ],
  corrected: [
    'document has',
    'documents have',
    'other VAT than in the kept run of an earlier period, or must be checked again',
    PREPARE_AGAIN,
  ],
  removed: ['document was', 'documents were', 'removed since the run of an earlier period was kept', PREPARE_AGAIN],
  unkept: [
    'document is',
    'documents are',
    'invoiced or supplied in these days, but part of earlier ones',
    'no run of that time was kept, and this one does not count that VAT. If no return has it, prepare that period, keep it and correct its return.',
  ],
  'counted-elsewhere': [
    'document is',
    'documents are',
    'in the kept run of another period, and not counted twice',
    `if the date it has now is right, ${PREPARE_AGAIN}`,
  ],
};

/** "3 documents were removed … (March 2026 and May 2026) — prepare …": the months tell which period to open. */
function lateGaps(late: readonly RunDocument[]): string[] {
  return Object.entries(LATE_GAPS).flatMap(([kind, [one, many, what, way]]) => {
    const documents = late.filter((document) => document.late === kind);
    const days = documents.flatMap(({ date }) => date ?? []).sort();
    return counted(documents.length, one, many, `${what} (${joinWords(unique(days.map(longMonthText)))}) — ${way}`);
  });
}

const namesOf = (documents: readonly RunDocument[]) => documents.map(({ number, date }) => number || date).join(', ');

function documentGaps(byStatus: VatRunSummary['byStatus'], input: RunInput): string[] {
  const { documents } = input;
  const undated = documents.filter(({ date, direction }) => !date && direction !== 'none');
  const inRun = countedIn(documents, input);
  const deducted = inRun.filter(({ status }) => isOneOf(status, ['claimable', 'refund']));
  const likeOthers = inRun.filter(({ mayRepeat }) => mayRepeat);
  const afterDeposits = inRun.filter(({ depositInvoice, totals }) => depositInvoice && totals.outputVat !== 0);
  const late = documents.filter((document) => document.late);
  const ofOtherRuns = filedByOtherRuns(late, input.profile, input);
  const toTell = late.filter(({ invoiceId }) => !ofOtherRuns.has(invoiceId));
  return [
    ...counted(
      byStatus['not-read'],
      'document is',
      'documents are',
      'not read from the file yet — their VAT is not determined.',
    ),
    ...counted(
      byStatus.review,
      'document needs',
      'documents need',
      'a decision (listed under “To check”) — their VAT is not counted until then.',
    ),
    ...lateGaps(toTell),
    ...counted(
      deducted.filter(({ inNextRun }) => inNextRun).length,
      'purchase',
      'purchases',
      'came after this period’s run was first kept — deducted here only if this run is kept too, and else in the next.',
    ),
    ...counted(
      inRun.filter(({ hasOtherShare }) => hasOtherShare).length,
      'purchase deducts',
      'purchases deduct',
      'another share of the VAT than in the kept run — if the company’s right to deduct has changed since, set the one of that time in its VAT profile before this run is kept.',
    ),
    ...counted(
      likeOthers.length,
      'sale looks',
      'sales look',
      `like a copy or the correction of another (${namesOf(likeOthers)}) — each is declared, so delete the invoice that does not stand.`,
    ),
    ...counted(
      afterDeposits.length,
      'sale lists',
      'sales list',
      `as paid what another invoice had asked for with VAT (${namesOf(afterDeposits)}) — where VAT is charged on the whole, correct the total and VAT in Documents to what was left. One issued in Tolvik keeps its figures: take the deposit’s VAT off the return by hand.`,
    ),
    ...counted(undated.length, 'document has', 'documents have', 'no date — they cannot be placed in a period.'),
  ];
}

/** A state abroad in whose return a charter that is declared at home may belong, as both have its rate. */
function otherStateOf(document: RunDocument, { profile }: RunInput): string | undefined {
  const { direction, date, lines } = document;
  if (direction !== 'sale') return undefined;
  const home = vatCountryOf(profile.establishment);
  const charters = lines.filter(
    ({ treatment, recoveryCountry, nature }) =>
      treatment === 'taxable' && recoveryCountry === home && isOneOf(nature, ['vessel_hire', 'unknown']),
  );
  const hasRate = (state: string, rate: number | null) =>
    isRateValidOn(state, rate, date) && !isAmongRates(ratesOn(state, date)?.regional ?? [], rate);
  const states = [...activeRegistrations(profile, date).keys()];
  return states.find((state) => state !== home && charters.some(({ rate }) => hasRate(state, rate)));
}

/** A charter is taxed where it begins, which its invoice may not tell. */
function placeGaps(documents: RunDocument[], input: RunInput): string[] {
  const home = vatCountryOf(input.profile.establishment);
  const byState = Map.groupBy(documents, (document) => otherStateOf(document, input));
  return [...byState].flatMap(([state, sales]) =>
    counted(
      state ? sales.length : 0,
      'sale is',
      'sales are',
      `in the ${home} return at a rate that ${state} has, too (${namesOf(sales)}) — if the yacht was handed over there, that VAT belongs to the ${state} return.`,
    ),
  );
}

function mixedUseGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  const states = documents.flatMap(({ lines }) =>
    lines.flatMap(({ nature, recoverable, recoveryCountry: state }) =>
      state && recoverable !== 0 && isByOwnShare(nature, state, profile) ? [state] : [],
    ),
  );
  if (states.length === 0) return [];
  return [
    `${profile.proRataPct}% of the VAT on the yacht’s berths, fuel and repairs is deducted, the company’s usual share — confirm that this is allowed in ${joinWords(unique(states))} for a yacht that is also used privately.`,
  ];
}

/** A business mostly deducts what it accounts for itself, so "none" may only have been said to settle a question. */
function undeductedGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  if (baseDeduction(profile).pct === 0) return [];
  const undeducted = documents.filter(
    ({ isSettled, status, totals }) => isSettled && status === 'claimable' && totals.deductibleInReturn === 0,
  );
  return counted(
    undeducted.length,
    'purchase owes',
    'purchases owe',
    `VAT under reverse charge, none of which is deducted, as somebody has set (${namesOf(undeducted)}) — of what was bought for the business, set that all can be deducted.`,
  );
}

function undocumentedGap({ count, amount, currency }: Movements['undocumentedSupplies'][number]): string[] {
  const supplies = `for supplies (${moneyWord(amount, currency)})`;
  return counted(
    count,
    `payment ${supplies} has`,
    `payments ${supplies} have`,
    'no VAT document — their VAT cannot be determined or deducted.',
  );
}

function typingGaps(rows: TxnVatClassification[]): string[] {
  const unknown = rows.filter(({ type }) => type === 'unknown');
  const untyped = rows.filter(({ type, scope }) => scope === 'review' && type !== 'unknown');
  const presumed = rows.filter(
    ({ scope, confidence, amount }) =>
      scope === 'outside' && confidence === 'probable' && Math.abs(amount) >= LARGE_MOVEMENT,
  );
  return [
    ...counted(
      unknown.length,
      'incoming payment is',
      'incoming payments are',
      'of unknown nature — a sale needs the company’s invoice (VAT may be due), funding needs its agreement.',
    ),
    ...counted(
      untyped.length,
      'movement',
      'movements',
      '(group transfers, unmarked own transfers …) must be typed: funding is outside VAT, a recharge is a supply.',
    ),
    ...counted(
      presumed.length,
      'movement',
      'movements',
      'of 1,000 or more taken as outside VAT from their wording or the reader’s category — confirm them.',
    ),
  ];
}

function conversionGap({ country, currency }: ReturnDraft): string[] {
  const national = lookupVatCountry(country)?.currency;
  if (!national || national === currency) return [];
  return [
    `Documents in ${currency} go to the ${country} return: convert them to ${national} at the rate ${country} prescribes (art. 91).`,
  ];
}

export function gapsOf(input: RunInput, run: Pick<VatRunSummary, 'byStatus' | 'returns' | 'transactions'>): string[] {
  return [
    ...profileGaps(input),
    ...documentGaps(run.byStatus, input),
    ...placeGaps(countedIn(input.documents, input), input),
    ...mixedUseGaps(countedIn(input.documents, input), input),
    ...undeductedGaps(countedIn(input.documents, input), input),
    ...run.transactions.undocumentedSupplies.flatMap(undocumentedGap),
    ...typingGaps(input.transactions),
    ...run.returns.flatMap(conversionGap),
    ...input.extraGaps,
  ];
}

/** The other parties' EU numbers that have no fresh answer from VIES. */
export function uncheckedNumbers(documents: RunDocument[]): Set<string> {
  const numbers = documents.flatMap(({ direction, supplierVat, customerVat }) => {
    const { normalized, country, valid } = checkTaxId(
      { purchase: supplierVat, sale: customerVat, none: null }[direction],
    );
    return normalized && EU.has(country ?? '') && valid !== false ? [normalized] : [];
  });
  return new Set(numbers).difference(freshlyCheckedNumbers());
}

/** A claim of VAT from a state where the company is registered is refused, and its return there lacks the deduction. */
function registrationGap({ mcId, profile }: RunInput, documents: RunDocument[]): string[] {
  const held = profile.registrations.map(({ country }) => vatCountryOf(country));
  const lacking = registrationsOnCard(mcId).filter(
    ({ country, vat_number, status }) =>
      vat_number && status === 'active' && !held.includes(vatCountryOf(text(country))),
  );
  const isRegistered = (state: string, day: string) =>
    lacking.some(
      ({ country, valid_from, valid_to }) =>
        vatCountryOf(text(country)) === state && text(valid_from) <= day && (text(valid_to) || day) >= day,
    );
  const reclaimed = documents.flatMap(({ date, lines }) =>
    lines.flatMap(({ recovery, recoverable, recoveryCountry: state }) =>
      state && recoverable && isOneOf(recovery, REFUND_ROUTES) && isRegistered(state, date ?? '') ? [state] : [],
    ),
  );
  if (reclaimed.length === 0) return [];
  const states = joinWords(unique(reclaimed).map((state) => lookupVatCountry(state)?.name ?? state));
  return [
    `VAT of ${states} is reclaimed, though the company card has a VAT registration there — add it to the VAT profile with its first day, and VAT since then is deducted in the return there.`,
  ];
}

/** What should be brought up to date before a run is relied on. */
export function preconditions(input: RunInput): string[] {
  const { mcId, from, to } = input;
  // Quarters may begin in any month. One that has all of these days is a look at the year so far.
  const sharesDays = (run: Period) => run.from <= to && from <= run.to && (from < run.from || run.to < to);
  const inRun = countedIn(input.documents, input);
  return [
    ...registrationGap(input, inRun),
    ...counted(
      keptRuns(mcId).filter(sharesDays).length,
      'kept run shares',
      'kept runs share',
      'days with this one — what was filed or claimed back there is not to be filed twice.',
    ),
    ...counted(
      countImprovable(mcId, from, to),
      'document of the period was',
      'documents of the period were',
      'read by an earlier reader — read them again (VAT report → Read the rest) for the most precise answer.',
    ),
    ...counted(
      uncheckedNumbers(inRun).size,
      'EU VAT number of the period has',
      'EU VAT numbers of the period have',
      'not been checked with VIES in the last 90 days — run the check (it gives each a consultation number).',
    ),
  ];
}
