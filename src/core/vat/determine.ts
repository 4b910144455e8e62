/** The VAT engine. It reads nothing but its input, so the same input always gives the same answer. */
import { sumBy, unique, uniqueBy } from '#shared/collections';
import { hasDayShape } from '#shared/days';
import { currencyDecimals } from '#shared/money';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { moneyWord, plainAmount } from '#shared/written-money';
import { rounderFor } from './amounts';
import { vatPaperType } from './customs-paper';
import {
  type DeterminationInput,
  type DeterminationLine,
  type EcSale,
  inputsHash,
  REFUND_ROUTES,
  type VatDetermination,
  type VatStatus,
  type VatTotals,
} from './determinations';
import { FULL_TYPES, SIMPLIFIED_TYPES } from './fiscal-rules';
import { isBusiness } from './law/activities';
import { C } from './law/citations';
import { VAT_KB_VERSION } from './law/countries';
import { vatCountryOf } from './law/territories';
import { buildLines } from './lines/build';
import { documentTextOf, withNatures } from './lines/nature';
import { obstaclesOf, type Validity } from './obstacles';
import { vatSystemOf } from './parties';
import { type ActiveRegistration, activeRegistrations, registrationsFor } from './profile/registrations';
import { deduct } from './recovery';
import { type LineCase, type LineContext, openLine } from './treatment/line';
import { treatPurchase } from './treatment/purchase';
import { treatSale } from './treatment/sale';
import { VAT_ENGINE_VERSION, VAT_LAW_VERSION } from './versions';

/**
 * Taken from the result type, so a value added there also reaches the switches made on it here.
 */
type Direction = VatDetermination['direction'];

/**
 * That of the supply, but a credit note counts once it is issued. A sale is placed by its invoice if that comes before, as VAT is
 * due with what is paid ahead, unless the company was registered in some state only in between.
 */
function taxDayOf(input: DeterminationInput, type: string): string | null {
  // With a sale supplied on 2024-03-10 and invoiced on 2024-03-01 the result is the 1st; invoiced
  // on 2024-03-15 it is the 10th. A purchase with a usable supply date takes that date whatever
  // its issue date says.
  const { issuedByCompany, profile } = input;
  const { supplyDate, issueDate } = input.doc;
  // The issue date is handed on unchecked here, so the tax day may be null and whoever uses it has
  // to allow for that.
  if (!hasDayShape(supplyDate) || type === 'credit_note') return issueDate;
  // Past this line both dates have the shape of a day, so comparing them as strings puts them in
  // calendar order. Equal dates go on, where either choice gives the same day.
  if (!issuedByCompany || !hasDayShape(issueDate) || issueDate > supplyDate) return supplyDate;
  // Only a rise in the number of active registrations counts: with none on 2024-03-01 and one on
  // 2024-03-10 the sale moves to the 10th, while with one on both days it stays on the 1st.
  const isNewlyRegistered =
    activeRegistrations(profile, issueDate).size < activeRegistrations(profile, supplyDate).size;
  return isNewlyRegistered ? supplyDate : issueDate;
}

function contextOf(input: DeterminationInput, type: string): LineContext {
  const { doc, profile } = input;
  // The day has to be settled first, as the registrations are looked up for it and their countries
  // then help to place the supplier.
  const date = taxDayOf(input, type);
  const registrations = registrationsFor(input, date);
  // Reasons printed on single lines are joined with the document's own notes and its scheme, so
  // that wording found anywhere on the paper is judged as one text.
  const lineReasons = (doc.lineItems ?? []).map((item) => item.exemptionReason);
  return {
    input,
    sign: type === 'credit_note' ? -1 : 1,
    date,
    supplier: vatSystemOf(doc.vendor, [...registrations.keys()]),
    customer: vatSystemOf(doc.buyer),
    establishment: vatCountryOf(profile.establishment),
    registrations,
    exemptionWording: joinPresent([...(doc.exemptionNotes ?? []), ...lineReasons, doc.vatScheme], ' '),
    documentText: documentTextOf(doc),
  };
}

function directionOf(input: DeterminationInput, type: string): Direction {
  // Only an invoice, a credit note or a receipt can have a direction. For any other type
  // `judgedLines` gives no lines and `statusOf` ends in 'none', unless the document is still
  // unread.
  if (!FULL_TYPES.has(type) && !SIMPLIFIED_TYPES.has(type)) return 'none';
  if (input.issuedByCompany) return 'sale';
  // Only an explicit false says that a paper is somebody else's; not knowing counts as ours. Even
  // then, money that left the bank or a credit note makes it a purchase.
  const isOurs = input.bankDirection === 'out' || input.addressedToCompany !== false || type === 'credit_note';
  return isOurs ? 'purchase' : 'none';
}

/**
 * The order decides. An unread document is 'not-read' whatever verdict it has, and a failed
 * receipt keeps its 'invalid' or 'review'. Only then does a receipt become 'simplified', and an
 * invoice without a verdict falls to 'review'.
 */
function validityOf({ fiscal }: DeterminationInput, type: string): Validity {
  if (fiscal.notRead) return 'not-read';
  if (fiscal.verdict === 'invalid' || fiscal.verdict === 'review') return fiscal.verdict;
  if (SIMPLIFIED_TYPES.has(type)) return 'simplified';
  return fiscal.verdict ?? 'review';
}

/** Where VAT was charged, all that is asked of a line is whether it can be deducted. */
function withoutClaim(line: DeterminationLine): DeterminationLine {
  // The open questions move to the notes, so they no longer bring the document to 'review'. A line
  // without VAT keeps its questions, because they cannot be about a deduction.
  return line.vat === 0 ? line : { ...line, notes: [...line.notes, ...line.review], review: [] };
}

/** A till prints its rates in one table for all items. How much VAT is on which matters only if they aren't all deducted alike. */
function askWhereDeductedApart(purchases: LineCase[]): void {
  // Untaxed lines take no part in the comparison: they have no VAT whose deduction could differ.
  const taxed = purchases.filter(({ hasVat }) => hasVat);
  // Two lines in the return of one country, one deductible at 100 and the other at 0, make two
  // different ways, so the question is asked. Both at 100 make one way and nothing is asked.
  const ways = taxed.map(({ line }) => `${line.recovery} ${line.recoveryCountry} ${line.deductiblePct}`);
  if (unique(ways).length < 2) return;
  for (const { line, ifDeductedApart } of purchases) if (ifDeductedApart) line.review.push(ifDeductedApart);
}

/**
 * The treatment steps change the opened lines in place, so their order matters and their return
 * values are not used. What comes back are the lines without the case around them.
 */
function judgedLines(context: LineContext, direction: Direction): DeterminationLine[] {
  const { doc, fiscal, overrides, supplierRule, paymentCategory, profile } = context.input;
  if (direction === 'none' || fiscal.notRead) return [];
  const natures = {
    overrides: overrides?.lineNature,
    supplierRule,
    documentText: context.documentText,
    paymentCategory,
  };
  // Each line is opened together with the full list of built lines, so it can be judged in view of
  // its neighbours.
  const judged = withNatures(buildLines(doc), natures).map((built, _index, lines) => openLine(built, context, lines));
  if (direction === 'sale') {
    judged.forEach(treatSale);
    return judged.map(({ line }) => line);
  }
  // Every purchase line must be through both steps before the comparison below, which reads the
  // recovery, country and percentage of all taxed lines at once.
  for (const purchase of judged) {
    treatPurchase(purchase);
    deduct(purchase);
  }
  askWhereDeductedApart(judged);
  const share = overrides?.deductiblePct ?? null;
  // A share set to 0 by hand means that nothing is claimed, even for a business. Without a set
  // share it depends on the company's activity. A share such as 50 keeps the questions open in
  // either case.
  const isUnclaimed = share === 0 || (share === null && !isBusiness(profile));
  return judged.map(({ line }) => (isUnclaimed ? withoutClaim(line) : line));
}

function totalsOf(
  lines: DeterminationLine[],
  { direction, blocked, currency }: { direction: Direction; blocked: boolean; currency: string | null },
): VatTotals {
  // Each total is summed from the unrounded lines and rounded once. With two decimals, three lines
  // of 0.334 give 1.00, whereas rounding them one by one would give 0.99.
  const rounded = rounderFor(currency);
  const total = (amountOf: (line: DeterminationLine) => number) => rounded(sumBy(lines, amountOf));
  const vat = total((line) => line.vat);
  // On a blocked purchase `undeducted` has already set every `recoverable` to 0. If
  // `notRecoverable` were still summed there, the whole VAT would show as lost before anybody had
  // decided.
  const sale = direction === 'sale';
  // Nothing is recoverable or self-assessed on a sale, nor recoverable on a blocked purchase: those sums come out as 0.
  return {
    vat,
    deductibleInReturn: total((line) => (line.recovery === 'return' ? line.recoverable : 0)),
    refundable: total((line) => (isOneOf(line.recovery, REFUND_ROUTES) ? line.recoverable : 0)),
    notRecoverable:
      sale || blocked ? 0 : total((line) => (line.vat && !line.selfAssessed ? line.vat - line.recoverable : 0)),
    selfAssessedOutput: total((line) => line.selfAssessed),
    selfAssessedInput: total((line) => (line.selfAssessed ? line.recoverable : 0)),
    outputVat: sale ? vat : 0,
    outputNet: sale ? total((line) => line.net) : 0,
  };
}

/**
 * The first match wins, so the order ranks the outcomes. An open question outranks any amount, and
 * a document with sums for both a return and a refund counts as 'claimable'.
 */
function statusOf(direction: Direction, review: string[], totals: VatTotals): VatStatus {
  if (direction === 'none') return 'none';
  if (review.length > 0) return 'review';
  if (direction === 'sale') return 'output';
  if (totals.deductibleInReturn !== 0) return 'claimable';
  if (totals.refundable !== 0) return 'refund';
  // Reached when nothing is deductible, as with reverse charge on a cost without deduction: the
  // self-assessed VAT still belongs in a return.
  if (totals.selfAssessedOutput !== 0) return 'claimable';
  return totals.vat !== 0 ? 'not-recoverable' : 'none';
}

function registrationOf(lines: DeterminationLine[], { registrations }: LineContext): ActiveRegistration | null {
  // The first line that goes through a return names the country for the whole document. If no
  // active registration matches, the country is kept with a null VAT number.
  const country = lines.find((line) => line.recovery === 'return')?.recoveryCountry;
  return country ? (registrations.get(country) ?? { country, vatNumber: null }) : null;
}

function whyNotRecoverable(lines: DeterminationLine[]): string {
  const taxed = lines.filter(({ vat }) => vat !== 0);
  // `undeducted` puts the reasons of obstacles before a line's own notes, so such a reason is the
  // one given here. Without any note, the text of the last citation serves.
  const note = taxed.flatMap((line) => line.notes).find(Boolean);
  return note ?? taxed.flatMap((line) => line.cites).at(-1)?.text ?? 'no route';
}

type Findings = Pick<VatDetermination, 'registration' | 'lines' | 'totals' | 'status'>;

function summaryOf(
  { status, totals, lines, registration }: Findings,
  review: string[],
  currency: string | null,
): string {
  // Prints the bare number with the decimals of the currency, for use in brackets after an amount
  // that already went through `plainAmount`.
  const figure = (value: number) => value.toFixed(currencyDecimals(currency));
  const amount = (value: number) => plainAmount(value, currency);
  switch (status) {
    case 'not-read':
      return 'Not read from its file yet — determined once it is read.';
    case 'review':
      // `statusOf` gives 'review' only when the list has an entry, so the first one exists.
      return `To check: ${review[0]}`;
    case 'output':
      return `Output VAT ${amount(totals.outputVat)}${registration ? ` in the ${registration.country} return` : ''}.`;
    case 'claimable': {
      const selfAssessed = totals.selfAssessedOutput;
      const reverseCharge = selfAssessed ? ` (reverse charge: ${figure(selfAssessed)} self-assessed)` : '';
      return `${amount(totals.deductibleInReturn)} deductible in the ${registration?.country ?? ''} return${reverseCharge}.`;
    }
    case 'refund': {
      // The country comes from the first line that has something to recover; lines with 0 are
      // passed over.
      const country = lines.find((line) => line.recoverable !== 0)?.recoveryCountry ?? 'the member state';
      return `${amount(totals.refundable)} recoverable by refund from ${country}.`;
    }
    case 'not-recoverable':
      return `${moneyWord(totals.vat, currency)} of VAT cannot be recovered: ${whyNotRecoverable(lines)}`;
    case 'none':
      return 'No VAT.';
  }
}

function ecSaleOf(lines: DeterminationLine[], { customer, establishment, input }: LineContext): EcSale | null {
  const { vatId, country, area } = customer;
  // An entry needs the customer's VAT number and country, and that country must lie in the EU and
  // differ from the one of the company's establishment.
  if (!vatId || !country || country === establishment || area !== 'EU') return null;
  const isGoods = (line: DeterminationLine) => line.placeRule === 'art. 138';
  // Only these lines enter the net sum: beside a line of 100 under reverse charge, one of 50 taxed
  // in the ordinary way is left out and the entry shows 100.
  const listed = lines.filter((line) => line.treatment === 'reverse_charge' || isGoods(line));
  if (listed.length === 0) return null;
  const net = rounderFor(input.doc.currency)(sumBy(listed, (line) => line.net));
  // One line of goods is enough to make the whole entry 'goods', even when services stand beside
  // it.
  return { customerVat: vatId, country, net, kind: listed.some(isGoods) ? 'goods' : 'services' };
}

/** A line of a document in whose way something stands. Where a person has to decide, none of its VAT is deducted meanwhile. */
function undeducted(line: DeterminationLine, isAsked: boolean, reasons: string[]): DeterminationLine {
  // The line keeps its questions here, as the document goes to a person anyway.
  if (isAsked) return { ...line, recoverable: 0 };
  // What the company owes for it under reverse charge is deducted by its own return.
  return line.vat === 0 ? line : withoutClaim({ ...line, recoverable: 0, notes: [...reasons, ...line.notes] });
}

/** `hash` spares a caller who already has the input's fingerprint from computing it twice. */
export function determineVat(input: DeterminationInput, hash = inputsHash(input)): VatDetermination {
  const type = vatPaperType(input.doc);
  const context = contextOf(input, type);
  const direction = directionOf(input, type);
  const documentValid = validityOf(input, type);

  const judged = judgedLines(context, direction);
  // Looked for only after the lines are judged, since it takes them as input, and only on
  // purchases, where there is something to deduct.
  const obstacles = direction === 'purchase' ? obstaclesOf(context, documentValid, judged) : [];
  // One obstacle that is not minor holds up the whole document. Minor ones alone take the
  // deduction from lines with VAT and leave their reasons in the notes.
  const blocked = obstacles.some(({ isMinor }) => !isMinor);
  const reasons = obstacles.map(({ reason }) => reason);
  const lines = obstacles.length > 0 ? judged.map((line) => undeducted(line, blocked, reasons)) : judged;
  // Reasons become questions only when they block. Lines often ask the same thing, so duplicates
  // go, and so do empty texts.
  const review = unique([...(blocked ? reasons : []), ...lines.flatMap((line) => line.review)].filter(Boolean));
  const totals = totalsOf(lines, { direction, blocked, currency: input.doc.currency });
  // An unread payslip is let through to `statusOf`, where its missing direction gives 'none':
  // reading it would bring no VAT to light.
  const status = input.fiscal.notRead && type !== 'payslip' ? 'not-read' : statusOf(direction, review, totals);
  const findings: Findings = { registration: registrationOf(lines, context), lines, totals, status };

  const ecSale = direction === 'sale' ? ecSaleOf(lines, context) : null;
  // Built in order of weight: what stands in the way, then the article for the listed EU sale,
  // then the lines. Below, two citations count as the same only if both reference and text agree.
  const cites = [
    ...obstacles.flatMap(({ citation }) => citation ?? []),
    ...(ecSale ? [C.art262] : []),
    ...lines.flatMap((line) => line.cites),
  ];
  // The findings are spread in whole, so the summary always speaks of the same totals and status
  // that are returned. A deposit invoice is passed on only with 'output': a sale with an open
  // question gets null.
  return {
    invoiceId: input.invoiceId,
    mcId: input.mcId,
    direction,
    sign: context.sign,
    documentValid,
    currency: input.doc.currency,
    date: context.date,
    supplierCountry: context.supplier.country,
    supplierVat: context.supplier.vatId,
    customerCountry: context.customer.country,
    customerVat: context.customer.vatId,
    ...findings,
    summary: summaryOf(findings, review, input.doc.currency),
    review,
    cites: uniqueBy(cites, ({ ref, text }) => `${ref}\n${text ?? ''}`),
    ecSale,
    depositInvoice: status === 'output' ? input.depositInvoice : null,
    engineVersion: VAT_ENGINE_VERSION,
    lawVersion: VAT_LAW_VERSION,
    kbVersion: VAT_KB_VERSION,
    inputsHash: hash,
  };
}
