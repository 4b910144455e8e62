/** The sentences that say why a run is not ready to be filed, by what is in the run. */
import { sumBy, unique } from '#shared/collections';
import { joinWords, plural } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { longMonthText } from '#shared/written-days';
import { moneyWord } from '#shared/written-money';
import type { TxnVatClassification } from '../bank-rows/record';
import { BESIDE_APA } from '../bank-rows/words';
import { activeRegistrations } from '../determine';
import { isAmongRates, lookupVatCountry } from '../law/countries';
import { isRateValidOn, ratesOn } from '../law/rates';
import { isEuVatArea, vatCountryOf } from '../law/territories';
import type { VatProfile } from '../profile/record';
import { baseDeduction, isBlockedYacht, isByOwnShare } from '../recovery';
import type { RunInput } from './build';
import { filedByOtherRuns } from './filings';
import { countedIn, type Movements, type ReturnDraft, type RunDocument, type VatRunSummary } from './record';

/**
 * Compared with the bare amount, whatever its currency. The sentence in `typingGaps` writes the
 * figure out, so the two have to be changed together.
 */
const LARGE_MOVEMENT = 1000;

/** "3 documents have" and the rest of the sentence; nothing for a count of 0. */
export function counted(count: number, one: string, many: string, rest: string): string[] {
  // An array of one sentence or none, so that callers can spread the results into a list without
  // checking for empty ones.
  return count > 0 ? [`${plural(count, one, many)} ${rest}`] : [];
}

/**
 * Each entry is either false or a sentence, and the filter drops the false ones. A company without
 * registrations that is established outside the EU isn't told about them. If its establishment
 * isn't set, it gets both sentences.
 */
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

/**
 * Begins in lower case, as it follows a dash or a comma in the sentences below.
 */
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
  // The sentences come in the order of the keys of `LATE_GAPS`, not in that of the documents. A
  // kind of `late` that has no entry there is passed over without a word.
  return Object.entries(LATE_GAPS).flatMap(([kind, [one, many, what, way]]) => {
    const documents = late.filter((document) => document.late === kind);
    // Sorted before the days become months, so the months are named in order of time: 2026-05-03,
    // 2026-03-09 and 2026-03-20 give March 2026 and May 2026. A document without a date adds no
    // month, but is still counted.
    const days = documents.flatMap(({ date }) => date ?? []).sort();
    return counted(documents.length, one, many, `${what} (${joinWords(unique(days.map(longMonthText)))}) — ${way}`);
  });
}

/** What is in no figure of this run. */
function openGaps(byStatus: VatRunSummary['byStatus'], input: RunInput): string[] {
  // These are all the documents given, not the counted ones, because undated and late papers may
  // be missing from those. Only the numbers of unread and undecided papers come from `byStatus`,
  // which holds counted ones.
  const { documents, profile } = input;
  const undated = documents.filter(({ date, direction }) => !date && direction !== 'none');
  const late = documents.filter((document) => document.late);
  // Late papers whose VAT goes wholly to states that file for other periods are left to the runs
  // of those periods. If this period is a return period of none of the company's registrations,
  // the set is empty and every late paper is named here. The same holds for a paper that is still
  // to be decided: it has no postings, so it is never in the set.
  const ofOtherRuns = filedByOtherRuns(late, profile, input);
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
    ...counted(undated.length, 'document has', 'documents have', 'no date — they cannot be placed in a period.'),
    ...lateGaps(late.filter(({ invoiceId }) => !ofOtherRuns.has(invoiceId))),
  ];
}

/**
 * An empty invoice number falls back to the date as well, which is why this is `||` and not `??`.
 */
export const namesOf = (documents: readonly RunDocument[]) =>
  documents.map(({ number, date }) => number || date).join(', ');

/**
 * Services to clients outside the EU have no VAT, but a short charter is none of those, and neither is the yacht herself. What a
 * manager sells under other names is.
 */
function isUntaxedAbroad({ direction, status, lines }: RunDocument, { activity, registrations }: VatProfile): boolean {
  // A sale of unknown nature is asked about, since it may be a charter. For a company that sells
  // management or payroll services it is taken for one of those, and only a line that is plainly
  // vessel hire raises the question.
  const mayBeTaxed = isOneOf(activity, ['management_services', 'payroll_services'])
    ? ['vessel_hire']
    : ['vessel_hire', 'unknown'];
  // Only a sale that is already declared is asked about, and only if the company has a
  // registration in the EU. One line outside the scope is enough, even if the others are taxed.
  return (
    direction === 'sale' &&
    status === 'output' &&
    registrations.some(({ country }) => isEuVatArea(country)) &&
    lines.some(({ treatment, nature }) => treatment === 'outside_scope' && mayBeTaxed.includes(nature))
  );
}

/** An invoice may name its client without a VAT number, as those issued in Tolvik do. */
function lacksEcSale(document: RunDocument, { establishment }: VatProfile): boolean {
  // A client whose country is not known passes the test against `home`, too. That agrees with the
  // returns, where a reverse-charge sale without a known place of supply is put among the services
  // to EU businesses.
  const { status, ecSale, customerCountry, lines } = document;
  const home = vatCountryOf(establishment);
  return (
    status === 'output' &&
    !ecSale &&
    isEuVatArea(home) &&
    customerCountry !== home &&
    lines.some(({ treatment, placeRule }) => treatment === 'reverse_charge' || placeRule === 'art. 138')
  );
}

/** What a run asks about documents that it counts. */
interface Question {
  /**
   * Undefined counts as no. So a question can hand back an optional flag of the document as it is.
   */
  isAsked(document: RunDocument, profile: VatProfile): boolean | undefined;
  /**
   * This and `many` carry the verb along with the noun, so that the sentence agrees with its
   * count.
   */
  one: string;
  many: string;
  /** The rest of the sentence, in which "{}" stands for the documents. */
  rest: string;
}

/**
 * The sentences come in this order. The questions don't exclude each other, so one document may be
 * counted in several of them.
 */
const QUESTIONS: readonly Question[] = [
  {
    // Set when the answers are loaded, for a sale that seems to repeat another and about which
    // nobody has decided. Such a sale is declared meanwhile, whereas a purchase would wait for
    // review.
    isAsked: ({ mayRepeat }) => mayRepeat,
    one: 'sale looks',
    many: 'sales look',
    rest: 'like a copy or the correction of another ({}) — each is declared, so delete the invoice that does not stand.',
  },
  {
    // Without output VAT on the sale, no VAT can be declared twice. Testing for "not 0" rather
    // than "above 0" includes negative sums.
    isAsked: ({ depositInvoice, totals }) => totals.outputVat !== 0 && Boolean(depositInvoice),
    one: 'sale lists',
    many: 'sales list',
    rest: 'as paid what another invoice had asked for with VAT ({}) — where VAT is charged on the whole, correct the total and VAT in Documents to what was left. One issued in Tolvik keeps its figures: take the deposit’s VAT off the return by hand.',
  },
  {
    isAsked: isUntaxedAbroad,
    one: 'sale has',
    many: 'sales have',
    rest: 'no VAT, as the client is outside the EU ({}) — a charter is taxed where it begins, and a yacht where she is sold: if that was in the EU, VAT may be due.',
  },
  {
    isAsked: lacksEcSale,
    one: 'sale is',
    many: 'sales are',
    rest: 'declared as made to a business in another member state, whose VAT number is not known ({}) — add it to the EC sales list by hand.',
  },
  {
    // Purchases under review are left out, as `openGaps` already names them among those that need
    // a decision.
    isAsked: ({ status, inNextRun }) => inNextRun && isOneOf(status, ['claimable', 'refund']),
    one: 'purchase',
    many: 'purchases',
    rest: 'came after this period’s run was first kept — deducted here only if this run is kept too, and else in the next.',
  },
  {
    isAsked: ({ hasOtherShare }) => hasOtherShare,
    one: 'purchase deducts',
    many: 'purchases deduct',
    rest: 'another share of the VAT than in the kept run — if the company’s right to deduct has changed since, set the one of that time in its VAT profile before this run is kept.',
  },
  {
    // A business mostly deducts what it accounts for itself, so "none" may only have been said to settle a question.
    isAsked: ({ isSettled, status, totals }, profile) =>
      isSettled && status === 'claimable' && totals.deductibleInReturn === 0 && baseDeduction(profile).pct !== 0,
    one: 'purchase owes',
    many: 'purchases owe',
    rest: 'VAT under reverse charge, none of which is deducted, as somebody has set ({}) — of what was bought for the business, set what can be deducted.',
  },
];

/**
 * The names are put in by a function, because in a plain replacement string a "$&" or "$1" within
 * an invoice number would be read as a pattern. It runs only where the sentence has a "{}", and
 * only the first one is filled.
 */
function documentGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  return QUESTIONS.flatMap(({ isAsked, one, many, rest }) => {
    const asked = documents.filter((document) => isAsked(document, profile));
    const named = rest.replace('{}', () => namesOf(asked));
    return counted(asked.length, one, many, named);
  });
}

/** A state abroad in whose return a charter that is declared at home may belong, as both have its rate. */
function otherStateOf(document: RunDocument, { profile }: RunInput): string | undefined {
  // Looks for a second state that could claim a charter taxed at home. Purchases are of no
  // interest here, so they leave at once.
  const { direction, date, lines } = document;
  if (direction !== 'sale') return undefined;
  const home = vatCountryOf(profile.establishment);
  const charters = lines.filter(
    ({ treatment, recoveryCountry, nature }) =>
      treatment === 'taxable' && recoveryCountry === home && isOneOf(nature, ['vessel_hire', 'unknown']),
  );
  // The state must have the rate on the day of the sale, and not among its regional ones. If a
  // charter is taxed at 21% at home, a state with 21% as a general rate is a candidate, but one
  // that lists 21% for a region is not.
  const hasRate = (state: string, rate: number | null) =>
    isRateValidOn(state, rate, date) && !isAmongRates(ratesOn(state, date)?.regional ?? [], rate);
  // Only states where the company is registered on the date of the document are tried. The first
  // that fits is taken, so a sale is named in one sentence at most, even if several states share
  // the rate.
  const states = [...activeRegistrations(profile, date).keys()];
  return states.find((state) => state !== home && charters.some(({ rate }) => hasRate(state, rate)));
}

/** A charter is taxed where it begins, which its invoice may not tell. */
function placeGaps(documents: RunDocument[], input: RunInput): string[] {
  const home = vatCountryOf(input.profile.establishment);
  const byState = Map.groupBy(documents, (document) => otherStateOf(document, input));
  // Sales without a candidate state are grouped under undefined. Their count is passed as 0, which
  // makes `counted` return nothing for them.
  return [...byState].flatMap(([state, sales]) =>
    counted(
      state ? sales.length : 0,
      'sale is',
      'sales are',
      `in the ${home} return at a rate that ${state} has, too (${namesOf(sales)}) — if the yacht was handed over there, that VAT belongs to the ${state} return.`,
    ),
  );
}

/**
 * Most till receipts lack the company's VAT number, which some states want, and others are too large to deduct on. Small invoices
 * may name only the yacht. Who sells to other states charges VAT wherever that number isn't given.
 */
function invoiceGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  // VAT was charged, the company could deduct a share of it and there is a way to recover it, yet
  // the document as a whole counts as lost. What stands in the way is then taken to be the invoice
  // itself.
  const isInsufficient = ({ lines }: RunDocument) =>
    lines.some(({ vat, deductiblePct, recovery }) => vat !== 0 && deductiblePct > 0 && recovery !== 'none');
  // Once a person has settled the document, their answer stands, and a wrong charge of VAT is no
  // longer brought up.
  const isWronglyTaxed = ({ isSettled, lines }: RunDocument) =>
    !isSettled && lines.some(({ vat, vatCorrect }) => vat > 0 && vatCorrect === 'no');
  // Both tests apply only to documents that are wholly lost. One that loses a part of its VAT is
  // listed in the run under what is not recoverable, but not here.
  const lost = documents.filter(
    (document) => document.status === 'not-recoverable' && (isInsufficient(document) || isWronglyTaxed(document)),
  );
  // If the company may deduct nothing, a better invoice would not help, so there are no groups and
  // no sentence. Otherwise each currency gets its own, since sums in different ones can't be
  // added: losses of 40 and 60 in euros and 30 in pounds give one sentence about 100 and another
  // about 30.
  const byCurrency = Map.groupBy(baseDeduction(profile).pct ? lost : [], ({ currency }) => currency);
  return [...byCurrency].flatMap(([currency, purchases]) => {
    const vat = sumBy(purchases, ({ totals }) => totals.notRecoverable);
    return counted(
      purchases.length,
      'purchase deducts',
      'purchases deduct',
      `no VAT (${moneyWord(vat, currency)}) without an invoice that shows the company’s VAT number — ask the suppliers for one, and match it to the same payment.`,
    );
  });
}

/**
 * Asks for confirmation where the company's own share was applied to costs of the yacht. It is
 * decided line by line, as one invoice may mix such costs with others.
 */
function mixedUseGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  const states = documents.flatMap(({ lines }) =>
    lines.flatMap((line) => {
      const { recoverable, recoveryCountry: state } = line;
      // "Not 0" keeps credit notes in, whose recoverable VAT is negative. Each line gives its
      // state, and repeated ones are dropped when the sentence is written.
      return state && recoverable !== 0 && isByOwnShare(line, state, profile) ? [state] : [];
    }),
  );
  // Without this, the sentence would be shown in every run, with no state named in it.
  if (states.length === 0) return [];
  return [
    `${profile.proRataPct}% of the VAT on the yacht, her berths, fuel and repairs is deducted, the company’s usual share — confirm that this is allowed in ${joinWords(unique(states))} for a yacht that is also used privately.`,
  ];
}

/** Most yachts that a company also uses privately are chartered, which a profile of "Private and commercial" doesn't say. */
function blockedYachtGap(documents: RunDocument[], { profile }: RunInput): string[] {
  // One blocked line is enough to count the purchase. Settled ones are left out, since a person
  // has already said what is deducted of them.
  const blocked = documents.filter(
    ({ direction, isSettled, lines }) =>
      direction === 'purchase' && !isSettled && lines.some((line) => isBlockedYacht(line, profile)),
  );
  // If the company deducts nothing at all, the count is set to 0 and `noDeductionGap` speaks
  // instead. That one is silent whenever the basic share is not 0, so the two are never shown
  // together.
  return counted(
    baseDeduction(profile).pct ? blocked.length : 0,
    'purchase for the yacht deducts',
    'purchases for the yacht deduct',
    'nothing, as some states allow that only of one that is chartered — if she is, choose “Commercial — chartering” under “What it does” in the VAT profile, and the share of her charters as “Pro-rata”.',
  );
}

/** A company that sells mostly deducts, but one called "… Holdings" is first taken for a mere holding, and "private" is soon said. */
function noDeductionGap(documents: RunDocument[], { profile, transactions }: RunInput): string[] {
  // A sale seen in the bank rows alone is enough, as its invoice may not be here.
  const sells =
    documents.some(({ direction }) => direction === 'sale') || transactions.some(({ type }) => type === 'sale');
  // Private use or a mere holding explains why nothing is deducted, but no longer once the company
  // has sold something.
  const isExplained = !sells && isOneOf(profile.activity, ['private_use', 'holding']);
  if (baseDeduction(profile).pct !== 0 || profile.registrations.length === 0 || isExplained) return [];
  // Purchases under reverse charge need the second test, as their status need not be
  // "not-recoverable": one that owes 210 and deducts 0 is counted, and one that owes 210 and
  // deducts 210 is not.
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

/**
 * Called once for each entry of the undocumented supplies. The amount is that of the whole entry,
 * so it stands inside the noun phrase, for one payment as for many.
 */
function undocumentedGap({ count, amount, currency }: Movements['undocumentedSupplies'][number]): string[] {
  const supplies = `for supplies (${moneyWord(amount, currency)})`;
  return counted(
    count,
    `payment ${supplies} has`,
    `payments ${supplies} have`,
    'no VAT document — their VAT cannot be determined or deducted.',
  );
}

/**
 * Sorts the bank rows into four groups, each with its own sentence. A row can be in two of them,
 * as a deposit without an invoice whose scope is still under review.
 */
function typingGaps(rows: TxnVatClassification[]): string[] {
  const unknown = rows.filter(({ type }) => type === 'unknown');
  // Whoever pays half of a charter ahead calls it a deposit, too, and the rest mostly comes with the advance.
  const mayBeSale = ({ type, source, narrative }: TxnVatClassification) =>
    type === 'sale' ||
    (source !== 'override' && (type === 'deposit' || (type === 'apa' && BESIDE_APA.test(text(narrative)))));
  // Only incoming rows without a document are asked about. A deposit that a person has typed as
  // such is not, but a sale is, even if a person has typed it, since it needs its invoice all the
  // same.
  const unbilled = rows.filter((row) => row.direction === 'in' && !row.documented && mayBeSale(row));
  // Rows of unknown type have a sentence of their own, so they are left out here and not counted
  // twice.
  const untyped = rows.filter(({ type, scope }) => scope === 'review' && type !== 'unknown');
  // The amount is taken without its sign, so a payment of -1,500 counts as much as a receipt of
  // 1,500. One of 999.99 does not.
  const presumed = rows.filter(
    ({ scope, confidence, amount }) =>
      scope === 'outside' && confidence === 'probable' && Math.abs(amount) >= LARGE_MOVEMENT,
  );
  return [
    ...counted(
      unbilled.length,
      'payment received for a sale or as a deposit has',
      'payments received for sales or as deposits have',
      'no invoice — match each to the company’s own. A sale whose invoice is not here is in no return, though VAT may be due.',
    ),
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

/**
 * There is one draft for each country and currency, so a state whose return has papers in two
 * foreign currencies gets two sentences. Nothing is said if the state is not found or the draft is
 * already in its currency.
 */
function conversionGap({ country, currency }: ReturnDraft): string[] {
  const national = lookupVatCountry(country)?.currency;
  if (!national || national === currency) return [];
  return [
    `Documents in ${currency} go to the ${country} return: convert them to ${national} at the rate ${country} prescribes (art. 91).`,
  ];
}

/**
 * Puts all sentences together in the order in which they are shown: the profile first, then the
 * documents, the bank rows and the conversions. Those of the caller in `extraGaps` come last, as
 * they are.
 */
export function gapsOf(input: RunInput, run: Pick<VatRunSummary, 'byStatus' | 'returns' | 'transactions'>): string[] {
  // The same call as in `buildRun`, so the questions are about the very documents that are in the
  // figures. Only `openGaps` works on the whole input, because it speaks of what is left out.
  const counting = countedIn(input.documents, input);
  return [
    ...profileGaps(input),
    ...noDeductionGap(counting, input),
    ...openGaps(run.byStatus, input),
    ...documentGaps(counting, input),
    ...placeGaps(counting, input),
    ...invoiceGaps(counting, input),
    ...mixedUseGaps(counting, input),
    ...blockedYachtGap(counting, input),
    ...run.transactions.undocumentedSupplies.flatMap(undocumentedGap),
    ...typingGaps(input.transactions),
    ...run.returns.flatMap(conversionGap),
    ...input.extraGaps,
  ];
}
