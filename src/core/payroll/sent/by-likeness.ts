/** Wages that were sent outside the app, before anybody has said whom they paid. */
import { isKeptOff } from '#core/documents/links/decisions';
import { IS_WAGES_PAPER } from '#core/documents/rights';
import { type LedgerPayment, paymentsWhere } from '#core/payments/earlier/ledger';
import { sql } from '#core/store/db';
import { paymentWords } from '#shared/bank-records';
import { dayOf } from '#shared/budget/engine/calendar';
import { sumBy, uniqueBy } from '#shared/collections';
import { addMonths, endOfMonth } from '#shared/days';
import { text } from '#shared/values';
import { hasAccount, isOfSum, isWith, lineCents, type MoneyOfLines } from './money';
import type { Pay, SentPay } from './pay';

/** What is sent later than this, nobody knows to be for the month until it is matched. */
const PAID_WITHIN_MONTHS = 3;

/** What is less of somebody's pay repays their taxis and tools, unless it says that it is an advance. */
const LEAST_PART = 0.1;
const ADVANCE = /\b(advance|avance|acompte|acconto|anticipo|vorschuss|voorschot|akontacij[ae]|predujam|avans)\b/i;

export function isPartOfPay(amount: number, pay: number, words = ''): boolean {
  return amount > pay * LEAST_PART || ADVANCE.test(words);
}

/** By which part a payroll company's own invoice may differ from its settlement. */
const INVOICE_DIFFERS = 0.25;

/** Of more, it would take too long to try who may share a transfer. */
const MOST_SUMS = 2_000;

const plain = (account: string) => `upper(replace(replace(${account}, ' ', ''), '-', ''))`;

const PROVIDERS = `SELECT ${plain('iban')} FROM payroll_providers WHERE iban <> ''
  UNION ALL SELECT ${plain('name')} FROM payroll_providers`;

/** By its account or its name, since people change their bank, and some banks name no account. */
const goesTo = (payees: string) => `iif(json_valid(txn.data), ${plain("txn.data ->> '$.partnerAccount'")} IN (${payees})
  OR ${plain("txn.data ->> '$.partnerName'")} IN (${payees}), NULL)`;

/** What goes to the crew is pay before it is filed as such, and also when it is filed wrongly. */
const WAGES = `(txn.category = 'Payroll & crew' OR ${goesTo(`
  SELECT ${plain('employee_iban')} FROM payroll_contracts WHERE employee_iban <> ''
  UNION ALL SELECT ${plain('employee_name')} FROM payroll_contracts UNION ALL ${PROVIDERS}`)})`;

/** Nobody knows what it was for. */
const IS_UNFILED = `(coalesce(txn.category, 'Other') = 'Other' AND txn.category_source IS NOT 'manual')`;

/** A pass takes one month's pay for the next. So a payslip's tie says whom a line paid only if somebody knows it. */
const IS_KNOWN = `(link.created_by = 'manual' OR instr(txn.data, document.invoice_number)
  OR EXISTS (SELECT 1 FROM outgoing_payments WHERE source_invoice_id = document.id))`;

/** A bank's confirmation that is on a payment says nothing of whom it paid. */
const isTiedTo = (paper: string) => `EXISTS (
  SELECT 1 FROM document_links AS link JOIN parsed_invoices AS document ON document.id = link.invoice_id
  WHERE link.managed_client_id = txn.managed_client_id AND link.transfer_id = txn.transfer_id AND link.status = 'active'
    AND link.role <> 'payment_proof' AND ${paper})`;

/** A payslip in whose place another device's stands says nothing either, nor does a scan of one. */
const HAS_INVOICE = isTiedTo(`document.document_type IS NOT 'payslip' AND NOT ${IS_WAGES_PAPER}`);

/** Tied to no other pay than is asked for. */
const isWithout = (pay: string) =>
  `NOT ${isTiedTo(`${IS_KNOWN} AND document.id IN (
  SELECT document_id FROM payroll_payslips WHERE ${pay} UNION ALL SELECT document_id FROM payroll_settlements WHERE ${pay})`)}`;

/** A payroll company's own invoice asks for what its settlement does. */
export function unmatchedWages(mcId: number, sincePeriod: string): LedgerPayment[] {
  const isPay = `(NOT ${HAS_INVOICE} OR ${goesTo(PROVIDERS)})`;
  const unmatched = `txn.date >= ? AND ${WAGES} AND ${isWithout('true')} AND ${isPay}`;
  return paymentsWhere(mcId, unmatched, `${sincePeriod}-01`);
}

/** Whether somebody has said that the line is for something else. */
function isTakenOff({ documentId }: Pay, line: LedgerPayment): boolean {
  return documentId !== null && isKeptOff(documentId, line.mcId, line.key);
}

/**
 * What went to the payee by the end of the next month, and is filed as pay or as nothing, or is as much as is owed. A pass may have
 * tied it wrongly. An advance is told only if it may as well be all that is owed.
 */
export function perhapsPay(mcId: number, pay: SentPay, advances: ReadonlySet<string>): LedgerPayment[] {
  const filed = `txn.date >= ? AND txn.date <= ? AND ${isWithout("status = 'paid'")}
    AND (txn.category = 'Payroll & crew' OR ${IS_UNFILED} OR round(-txn.amount * 100) = ?)
    AND (NOT ${HAS_INVOICE} OR abs(txn.amount / ? + 1) < ?)`;
  const until = endOfMonth(addMonths(`${pay.period}-01`, 1));
  const whole = pay.cents / 100;
  const sent = paymentsWhere(mcId, filed, `${pay.period}-01`, until, pay.owed, whole, INVOICE_DIFFERS);
  const isPart = ({ amount, txn }: LedgerPayment) => isPartOfPay(amount, whole, paymentWords(txn));
  const isOther = (line: LedgerPayment) => isTakenOff(pay, line) || (advances.has(line.key) && !isOfSum(pay, line));
  return sent.filter((line) => isPart(line) && isWith(pay, line) && !isOther(line));
}

function isNear(period: string, { day }: LedgerPayment): boolean {
  return period <= text(day) && text(day) <= addMonths(endOfMonth(period), PAID_WITHIN_MONTHS);
}

interface Choice {
  lines: LedgerPayment[];
  /** Whom these pay. */
  owed: readonly SentPay[];
}

function awayFrom({ lines, owed }: Choice): number {
  const due = dayOf(endOfMonth(owed[0]?.period ?? ''));
  return sumBy(lines, ({ day }) => Math.abs(dayOf(text(day)) - due));
}

const owedBy = (pay: readonly SentPay[]) => sumBy(pay, ({ owed }) => owed);

function isSumOf({ lines, owed }: Choice): boolean {
  const [{ currency } = { currency: '' }] = owed;
  const isAlike = [...lines, ...owed].every((each) => each.currency === currency);
  return isAlike && sumBy(lines, lineCents) === owedBy(owed);
}

/** Whoever pays by hand may round, or send somebody's expenses along. */
export function isAbout(cents: number, asked: number): boolean {
  return Math.abs(cents - asked) < asked * LEAST_PART;
}

/** Whoever was paid a part had money of their own. What went to one account may as well be the crew's social security. */
function isAboutSumOf({ lines, owed }: Choice): boolean {
  const isWhole = owed.every((each) => each.owed === each.cents && each.currency === lines[0]?.currency);
  return isWhole && !lines.some(hasAccount) && isAbout(sumBy(lines, lineCents), owedBy(owed));
}

/** Whether it is known to be something else, such as cash for the yacht or a guest's gratuity. */
function isFiledOtherwise({ mcId, key }: LedgerPayment): boolean {
  const filed = `SELECT 1 FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?
    AND category <> 'Payroll & crew' AND category_source NOT IN ('ai', 'cache')`;
  return sql(filed).get(mcId, key) !== undefined;
}

/** People send expenses along, or less than is owed after an advance that nobody has typed. */
function isMostOf({ lines: [line], owed: [each] }: Choice): boolean {
  const isMost = line !== undefined && line.currency === each?.currency && lineCents(line) > each.cents / 2;
  return isMost && !isFiledOtherwise(line);
}

/** Each sum that the pay of some of them makes up. */
function sumsOf(owed: readonly SentPay[]): Map<number, readonly SentPay[]> {
  const sums = new Map<number, readonly SentPay[]>([[0, []]]);
  for (const each of owed) {
    if (sums.size > MOST_SUMS) break;
    for (const [sum, some] of [...sums]) if (!sums.has(sum + each.owed)) sums.set(sum + each.owed, [...some, each]);
  }
  return sums;
}

/** Each line for those who may share it. Unless it is for all of them, it names no account. */
function sharedBy(owed: readonly SentPay[], lines: readonly LedgerPayment[]): Choice[] {
  const sums = lines.length > 0 && owed.length > 1 ? sumsOf(owed) : null;
  const someOf = (line: LedgerPayment) => (hasAccount(line) ? null : sums?.get(lineCents(line)));
  return lines.map((line) => ({ lines: [line], owed: someOf(line) ?? owed })).filter((each) => each.owed.length > 1);
}

/** The lines that went to somebody. */
type LinesTo = (each: SentPay) => readonly LedgerPayment[];

function forOne(owed: readonly SentPay[], to: LinesTo): Choice[] {
  return owed.flatMap((each) => to(each).map((line) => ({ lines: [line], owed: [each] })));
}

function isOfItsSum({ lines: [line], owed: [each] }: Choice): boolean {
  return line !== undefined && each !== undefined && isOfSum(each, line);
}

/** One line for two months that follow each other. */
function forTwoMonths(owed: readonly SentPay[], to: LinesTo): Choice[] {
  return [...Map.groupBy(owed, ({ name }) => name).values()].flatMap((months) =>
    months
      .slice(1)
      .flatMap((next, index) => to(next).map((line) => ({ lines: [line], owed: months.slice(index, index + 2) }))),
  );
}

function inTwoParts(owed: readonly SentPay[], to: LinesTo): Choice[] {
  return owed.flatMap((each) =>
    to(each).flatMap((line, index) =>
      to(each)
        .slice(index + 1)
        .map((other) => ({ lines: [line, other], owed: [each] })),
    ),
  );
}

/**
 * Whoever matches a line may tie it to the pay of only one person, or one month, whom it has paid. What that leaves is the
 * others', if it is just their sum.
 */
function payWithRest(
  pay: readonly SentPay[],
  unpaid: readonly SentPay[],
  tied: readonly LedgerPayment[],
  money: MoneyOfLines,
): void {
  const isForOne = (line: LedgerPayment) => pay.some((each) => isWith(each, line));
  const restOf = (line: LedgerPayment) => lineCents(line) - money.usedOf(line);
  const shared = uniqueBy(tied, ({ key }) => key).filter((line) => money.usedOf(line) > 0 && restOf(line) > 0);
  // Whoever was sent money of their own rather has no share in another's.
  for (const line of shared.toSorted((one, other) => Number(isForOne(other)) - Number(isForOne(one)))) {
    const paid = pay.filter(({ lines }) => lines.some(({ transfer }) => transfer === line.key));
    const mayBeOf = (each: SentPay) =>
      isForOne(line)
        ? isWith(each, line) && isNear(each.period, line)
        : paid.some(({ period }) => period === each.period);
    const away = (each: SentPay) => awayFrom({ lines: [line], owed: [each] });
    const owed = unpaid
      .filter((each) => each.owed > 0 && each.currency === line.currency && mayBeOf(each) && !isTakenOff(each, line))
      .sort((one, other) => away(one) - away(other));
    const whole = { ...line, amount: lineCents(line) / 100 };
    const isForAll = isAbout(restOf(line), owedBy(owed));
    for (const each of sumsOf(owed).get(restOf(line)) ?? (isForAll ? owed : [])) money.pay(each, whole);
  }
}

interface Likeness {
  /** Whether the line is for a month which is not here. */
  isOther(period: string, line: LedgerPayment): boolean;
  /** Whoever pays is asked what a line to one person was for, unless it is just the sum that is owed. */
  isAsking: boolean;
}

/**
 * Lines without a paper pay what is owed of their sum, for the nearest month: one for several people, then one to its payee,
 * then one for two months of theirs, then two for one. Then what is left of them pays what is nearly of its sum.
 */
export function payByLikeness(
  mcId: number,
  pay: readonly SentPay[],
  tied: readonly LedgerPayment[],
  money: MoneyOfLines,
  { isOther, isAsking }: Likeness,
): void {
  const unpaid = () => pay.filter(({ owed }) => owed > 0);
  const [first] = unpaid();
  const lines = first ? unmatchedWages(mcId, first.period) : [];
  const isFree = (line: LedgerPayment) => money.usedOf(line) === 0;
  const near = (period = '') => lines.filter((line) => isNear(period, line) && !isOther(period, line) && isFree(line));
  const settle = (choices: Choice[]) => {
    for (const choice of choices.sort((one, other) => awayFrom(one) - awayFrom(other))) {
      const { lines: chosen, owed } = choice;
      const isOpen = chosen.every(isFree) && owed.every((each) => each.owed > 0);
      if (!isOpen || owed.some((each) => chosen.some((line) => isTakenOff(each, line)))) continue;
      for (const each of owed) for (const line of chosen) money.pay(each, line);
    }
  };

  const theirs = new Map(unpaid().map((each) => [each, near(each.period).filter((line) => isWith(each, line))]));
  const to = (each: SentPay) => theirs.get(each) ?? [];
  // Whoever was sent money of their own rather has no share in another's.
  const ownOf = (each: SentPay) => sumBy(to(each), lineCents);
  const inOrder = () => unpaid().sort((one, other) => ownOf(one) - ownOf(other));
  payWithRest(pay, inOrder(), tied, money);
  const isForOne = ({ lines: [line] }: Choice) => pay.some((each) => line && isWith(each, line));
  const forSeveral = (isTheirs: (choice: Choice) => boolean) => {
    const owed = inOrder();
    // Whoever is owed no more may have had no share in it.
    return [owed, owed.filter(({ isRestDropped }) => !isRestDropped)]
      .flatMap((some) => [...Map.groupBy(some, ({ period, currency }) => `${period} ${currency}`).values()])
      .flatMap((ofMonth) => sharedBy(ofMonth, near(ofMonth[0]?.period)))
      .filter((choice) => isTheirs(choice) && !isForOne(choice));
  };
  settle(forSeveral(isSumOf));
  settle(forOne(unpaid(), to).filter(isOfItsSum));
  settle(forTwoMonths(unpaid(), to).filter(isSumOf));
  settle(inTwoParts(unpaid(), to).filter(isSumOf));
  // Those who had money of their own are known by now.
  payWithRest(pay, inOrder(), tied, money);
  settle(forSeveral(isAboutSumOf));
  if (!isAsking) settle(forOne(unpaid(), to).filter(isMostOf));
}
