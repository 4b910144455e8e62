/** The sentences that say what to bring up to date before a run is relied on, by what else is known of the company. */
import { countImprovable } from '#core/ai-jobs/reread/documents';
import { brokenOffBank, oldestBankAnswered } from '#core/bank/entity/answered';
import { atOnce } from '#core/base/steps';
import { apaOf, periodsOf } from '#core/budget/store';
import { FISCAL_TYPES } from '#core/documents/rows';
import { companyOf } from '#core/invoicing/kept';
import { lastRead } from '#core/invoicing/read';
import { proformasWithoutInvoice } from '#core/payments/bills/filing/proformas';
import { scopeIds } from '#core/store/companies';
import { unique } from '#shared/collections';
import { addDays, addMonths, localDay } from '#shared/days';
import { namesNumber } from '#shared/papers/invoice-numbers';
import { bankDay } from '#shared/stamps';
import { supplierKey } from '#shared/supplier-names';
import { joinPresent, joinWords } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf, text } from '#shared/values';
import { longDayText } from '#shared/written-days';
import { APA } from '../bank-rows/words';
import { registrationsOnCard } from '../company-identity';
import { REFUND_ROUTES } from '../determinations';
import { EU, lookupVatCountry } from '../law/countries';
import { vatCountryOf } from '../law/territories';
import { linkedDocuments } from '../linked-documents';
import { baseDeduction } from '../recovery';
import { checkTaxId } from '../tax-numbers';
import { freshlyCheckedNumbers } from '../vies/answers';
import { datedAnswers } from './answers';
import type { RunInput } from './build';
import { counted, namesOf } from './gaps/sentences';
import { lacksRegistration } from './kept';
import { countedIn, type Period, type RunDocument, UNDECIDED } from './record';
import { areAlike, keptRuns, otherReturns } from './returns';

/**
 * Whether a charter of these days has an advance (APA). The banks' movements may not show that: it may have come earlier, together
 * with the fee, or to the captain’s card.
 */
function hasCharterWithAdvance({ mcId, from, to }: RunInput): boolean {
  const paidAhead = new Set(apaOf(mcId).flatMap(({ body }) => (body.received?.length ? body.period : [])));
  return periodsOf(mcId).some(
    ({ qzid, body: { status, starts_on, ends_on } }) =>
      status !== 'cancelled' && starts_on <= to && from <= ends_on && paidAhead.has(qzid),
  );
}

/**
 * Warns of purchases that were paid from a charterer's advance. Whoever is repaid a cost, and charges no VAT on that, can't deduct
 * the VAT of that cost either.
 */
function advanceGap(documents: RunDocument[], input: RunInput): string[] {
  const isUntaxedAdvance = ({ direction, lines }: RunDocument) =>
    direction === 'sale' && lines.some(({ vat, description }) => vat === 0 && APA.test(description ?? ''));
  const hasAdvance =
    input.transactions.some(({ type }) => type === 'apa') ||
    documents.some(isUntaxedAdvance) ||
    hasCharterWithAdvance(input);
  if (!hasAdvance || !documents.some(({ status }) => isOneOf(status, ['claimable', 'refund']))) return [];
  return [
    'Charterers’ advances (APA) usually bear no VAT — then none can be deducted of what they paid for, such as the guests’ fuel, berths and food: set that on those purchases.',
  ];
}

/**
 * Does the same for bills that were passed on to a client at cost. Each is a line of the client’s invoice, and that line begins
 * with the payee of the bill.
 */
function passedOnGap(documents: RunDocument[], { mcId }: RunInput): string[] {
  const company = companyOf(mcId);
  const invoices = company ? lastRead(company) : [];
  const atCost = invoices
    .filter(({ sent, state, source }) => sent && state !== 'canceled' && source?.type === 'bills')
    .flatMap(({ lines = [] }) => lines.flatMap(({ name, tax_minor }) => (tax_minor === 0 ? name : [])));
  const byPayee = Map.groupBy(atCost, (name) => supplierKey(name.split(' · ')[0]));
  const passedOn = documents.filter(
    ({ vendor, number, status, isSettled, totals }) =>
      isOneOf(status, ['claimable', 'refund']) &&
      !isSettled &&
      totals.vat > 0 &&
      byPayee.get(supplierKey(vendor))?.some((name) => namesNumber(name, number)),
  );
  return counted(
    passedOn.length,
    'purchase was',
    'purchases were',
    `passed on to clients at cost, without VAT (${namesOf(passedOn)}) — then none can be deducted either: set that, or cancel the invoice to the client and charge the cost by hand, with VAT.`,
  );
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

/**
 * Warns of VAT that is reclaimed from a state in which the company is registered. That state refuses the claim, and the deduction
 * is missing in the company's return there.
 */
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

/**
 * Names what a new company bought before its VAT number began to hold. Most states allow it to deduct that in its first return, but
 * no period's run counts it.
 */
function firstReturnGap({ mcId, profile, from, to }: RunInput): string[] {
  const home = vatCountryOf(profile.establishment) ?? '';
  const [first = ''] = profile.registrations
    .flatMap(({ country, validFrom }) => (vatCountryOf(country) === home ? [validFrom ?? ''] : []))
    .sort();
  if (first < from || first > to || baseDeduction(profile).pct === 0) return [];
  const isOfHome = (document: RunDocument) =>
    lacksRegistration(document) && document.lines.some(({ placeOfSupply }) => placeOfSupply === home);
  const before = { from: addMonths(first, -12), to: addDays(first, -1) };
  return counted(
    atOnce(datedAnswers(mcId, before, isOfHome)).length,
    'purchase has',
    'purchases have',
    `VAT from before the company’s ${home} VAT number held (${longDayText(first)}), which no return deducts — of what was bought for the business, most states allow it in the first return: add it there by hand.`,
  );
}

/**
 * Names the documents of a period that was left out since the last kept run, since a run only looks back at days that have one.
 * Nothing is said if no run was kept before, as the earlier returns were then filed without Tolvik, nor if the last run was of
 * another length: to a company that files once a year, a quarter is a mere look.
 */
function leftOutGap({ mcId, from, to }: RunInput): string[] {
  const returns = keptRuns(mcId).filter(({ isNoReturn }) => !isNoReturn);
  const last = otherReturns({ from, to }, returns).find((run) => run.to < from);
  if (!last || !areAlike(last, { from, to })) return [];
  const between = { from: addDays(last.to, 1), to: addDays(from, -1) };
  const hasVat = ({ status }: RunDocument) => isOneOf(status, ['claimable', 'refund', 'output', ...UNDECIDED]);
  return counted(
    between.from > between.to ? 0 : atOnce(datedAnswers(mcId, between, hasVat)).length,
    'document is',
    'documents are',
    `of days that were left out (${longDayText(between.from)} to ${longDayText(between.to)}), as no run of them was kept — if no return has that VAT, prepare those days and keep the run.`,
  );
}

/**
 * Names payments for sales whose invoice belongs to a later period. The sale is in the return of its invoice's day, but most states
 * want the VAT as soon as the money has come.
 */
function billedLaterGap({ mcId, from, to, transactions }: RunInput): string[] {
  const day = `CASE WHEN NOT json_valid(d.parsed_json) THEN NULL WHEN d.parsed_json ->> 'vatAmount' > 0
    THEN min(d.issue_date, coalesce(d.parsed_json ->> 'supplyDate', d.issue_date)) END AS day`;
  const linked = linkedDocuments<{ day: string | null; type: string | null }>(
    mcId,
    `${day}, d.document_type AS type`,
    '',
    from,
    to,
  );
  const billed = transactions.filter(({ mcId: bank, transferId, direction, type, documented }) => {
    // A pro forma or a contract may be matched to the payment beside the invoice. Only invoices decide.
    const invoices = linked.get(txnKey(bank, transferId))?.filter((document) => isOneOf(document.type, FISCAL_TYPES));
    const isSale = direction === 'in' && type === 'sale' && documented;
    return isSale && invoices?.every((invoice) => (invoice.day ?? '') > to);
  });
  return counted(
    billed.length,
    'payment received for a sale has',
    'payments received for sales have',
    'an invoice of a later period, whose return has its VAT — most states want that in the period in which the money came: add it to this return by hand, and make a note to leave it out of the later one, whose run counts it, too.',
  );
}

/**
 * Names pro formas that were paid and have no invoice yet. Once they are paid, nobody waits for the invoice, and without it no VAT
 * is deducted.
 */
function proformaGap({ mcId, profile, from, to }: RunInput): string[] {
  const paid = baseDeduction(profile).pct ? proformasWithoutInvoice(mcId, from, to) : [];
  const named = paid
    .map(({ vendor_name, invoice_number }) => joinPresent([vendor_name, invoice_number], ' '))
    .join(', ');
  return counted(
    paid.length,
    'paid pro forma has',
    'paid pro formas have',
    `no invoice in Records yet (${named}) — VAT is deducted only from an invoice, so ask for it if it hasn’t come.`,
  );
}

/**
 * Says if the bank wasn't read to the end of the period. Bills count only once they are paid, and only the bank shows which
 * payments lack a paper.
 */
function unreadGap({ mcId, from, to }: RunInput): string[] {
  const day = bankDay(oldestBankAnswered(scopeIds(mcId), from));
  const wayOn = 'refresh it in Banking on the Mac that is connected to it.';
  if (!day && brokenOffBank(scopeIds(mcId), { from, to }) !== undefined) {
    return [`The bank broke off before all payments of these days were read — ${wayOn}`];
  }
  if (!day || day > to || to >= localDay()) return [];
  return [`The bank was last read on ${longDayText(day)} — what was paid later is missing here: ${wayOn}`];
}

export function preconditions(input: RunInput): string[] {
  const { mcId, from, to } = input;
  // Whether a kept run has some of these days. Quarters may begin in any month, so these may overlap. A run that has all of these
  // days is only a look at the year so far.
  const sharesDays = (run: Period) => run.from <= to && from <= run.to && (from < run.from || run.to < to);
  const inRun = countedIn(input.documents, input);
  return [
    ...unreadGap(input),
    ...registrationGap(input, inRun),
    ...advanceGap(inRun, input),
    ...passedOnGap(inRun, input),
    ...firstReturnGap(input),
    ...leftOutGap(input),
    ...billedLaterGap(input),
    ...proformaGap(input),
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
