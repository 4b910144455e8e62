/** What a run asks about the sales and purchases that it counts. */
import { sumBy } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { moneyWord } from '#shared/written-money';
import { isAmongRates } from '../../law/countries';
import { isRateValidOn, ratesOn } from '../../law/rates';
import { isEuVatArea, vatCountryOf } from '../../law/territories';
import type { VatProfile } from '../../profile/record';
import { activeRegistrations } from '../../profile/registrations';
import { baseDeduction } from '../../recovery';
import type { RunInput } from '../build';
import type { RunDocument } from '../record';
import { counted, namesOf } from './sentences';

/**
 * Whether a sale to a client outside the EU is declared without VAT although it may bear some. Services to such clients bear none,
 * but a short charter is taxed, and so is the sale of the yacht. For a manager's company, only what is named as a charter is in
 * question.
 */
function isUntaxedAbroad({ direction, status, lines }: RunDocument, { activity, registrations }: VatProfile): boolean {
  const mayBeTaxed = isOneOf(activity, ['management_services', 'payroll_services'])
    ? ['vessel_hire']
    : ['vessel_hire', 'unknown'];
  return (
    direction === 'sale' &&
    status === 'output' &&
    registrations.some(({ country }) => isEuVatArea(country)) &&
    lines.some(({ treatment, nature }) => treatment === 'outside_scope' && mayBeTaxed.includes(nature))
  );
}

/**
 * Whether a sale that belongs into the EC sales list can't be listed, since the invoice doesn't show its client's VAT number. Those
 * issued in Tolvik may lack it, too.
 */
function lacksEcSale(document: RunDocument, { establishment }: VatProfile): boolean {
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
  isAsked(document: RunDocument, profile: VatProfile): boolean | undefined;
  one: string;
  many: string;
  /** The rest of the sentence, in which "{}" stands for the documents. */
  rest: string;
}

const QUESTIONS: readonly Question[] = [
  {
    isAsked: ({ mayRepeat }) => mayRepeat,
    one: 'sale looks',
    many: 'sales look',
    rest: 'like a copy or the correction of another ({}) — each is declared, so delete the invoice that does not stand.',
  },
  {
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
    // A business can mostly deduct the VAT that it accounts for itself. So whoever has set that none can be deducted may only have
    // wanted to settle a question.
    isAsked: ({ isSettled, status, totals }, profile) =>
      isSettled && status === 'claimable' && totals.deductibleInReturn === 0 && baseDeduction(profile).pct !== 0,
    one: 'purchase owes',
    many: 'purchases owe',
    rest: 'VAT under reverse charge, none of which is deducted, as somebody has set ({}) — of what was bought for the business, set what can be deducted.',
  },
];

export function documentGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  return QUESTIONS.flatMap(({ isAsked, one, many, rest }) => {
    const asked = documents.filter((document) => isAsked(document, profile));
    const named = rest.replace('{}', () => namesOf(asked));
    return counted(asked.length, one, many, named);
  });
}

/**
 * A state abroad to whose return a charter may belong although it is declared at home. Nothing shows the mistake, since both states
 * have that rate.
 */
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

/**
 * Asks about charters that may be in the wrong state's return. A charter is taxed where it begins, and its invoice may not tell
 * that.
 */
export function placeGaps(documents: RunDocument[], input: RunInput): string[] {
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

/**
 * Names purchases that deduct nothing only because of their paper. Some states want the company's VAT number on it, which most till
 * receipts lack, and others deduct only small sums on a receipt. A small invoice may name only the yacht. And a supplier in another
 * state charges VAT if the company's number wasn't given.
 */
export function invoiceGaps(documents: RunDocument[], { profile }: RunInput): string[] {
  const isInsufficient = ({ lines }: RunDocument) =>
    lines.some(({ vat, deductiblePct, recovery }) => vat !== 0 && deductiblePct > 0 && recovery !== 'none');
  const isWronglyTaxed = ({ isSettled, lines }: RunDocument) =>
    !isSettled && lines.some(({ vat, vatCorrect }) => vat > 0 && vatCorrect === 'no');
  const lost = documents.filter(
    (document) => document.status === 'not-recoverable' && (isInsufficient(document) || isWronglyTaxed(document)),
  );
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
