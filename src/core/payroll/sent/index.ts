/**
 * What has been sent for everybody's pay. A line of the bank pays what the app sent it for, then an advance of its sum, then
 * the pay to whose paper a person has tied it, and else what is owed of its sum for the nearest month. It pays as much as is
 * owed, the oldest first, and none of it twice. Pay is certain to be paid only once the app, a person or the paper's own
 * number says so.
 */
import { ledgerIdsOf, transferOfRow } from '#core/payments/booked';
import { type LedgerPayment, matchedTo } from '#core/payments/earlier/ledger';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sumBy } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { namesNumber } from '#shared/papers/invoice-numbers';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { clamp, text } from '#shared/values';
import { ownMoneyFirst } from '../left-to-pay';
import { payAdvances } from './advances';
import { payByLikeness } from './by-likeness';
import { isAbout } from './choices';
import { askedOf, hasAccount, isWith, lineCents, type MoneyOfLines, moneyOfLines } from './money';
import { type Pay, payOf, type SentPay } from './pay';
import { perhapsPay, unmatchedWages } from './wages';

export type { SentPay } from './pay';

/** `isOwn` is set on a payment that the app has sent for this very document. */
type Match = ReturnType<typeof matchedTo>[number] & { isOwn: boolean };

const keyOf = ({ mcId, key }: LedgerPayment) => txnKey(mcId, key);

/**
 * The lines that have paid several people at once. Such a line is tied to all of their papers, names none of them, and comes to
 * about the sum of their pay.
 */
function jointLines(pay: readonly Pay[], matches: readonly Match[]): Set<string> {
  const centsOf = new Map(pay.map(({ documentId, cents }) => [documentId, cents]));
  const askedBy = (of: readonly Match[]) => sumBy(of, ({ documentId }) => centsOf.get(documentId) ?? 0);
  const isJoint = (of: readonly Match[]) => of.length > 1 && isAbout(Math.max(...of.map(lineCents)), askedBy(of));
  return new Set([...Map.groupBy(matches, keyOf)].flatMap(([line, of]) => (isJoint(of) ? line : [])));
}

function isSentFor({ ref }: Pay, { isOwn, txn }: Match): boolean {
  return isOwn || namesNumber(joinPresent([txn.narrative, txn.reference]), ref);
}

/**
 * Whether it is certain that the line paid this. One month's pay looks like another's, or like a thirteenth, so a pass that ties
 * them may be wrong. Only the app, which sent it, a person or the payslip's number in its words can tell. What another device has
 * taken for the payment of this pay stays that.
 */
function isCertain(pay: Pay, match: Match, joint: ReadonlySet<string>): boolean {
  const { isHere, isPersons, key, day } = match;
  const isToldApart = isPersons === 1 || isSentFor(pay, match);
  const isItsOwn = text(day) >= pay.period && (joint.has(keyOf(match)) || isWith(pay, match));
  return isHere && (key === pay.transferId || (isToldApart && isItsOwn));
}

/** Answers, for a line of the bank, for which documents the app has sent it. */
function documentsOf(mcId: number): (line: LedgerPayment) => number[] {
  const banks = scopeSql(mcId);
  const sent = sql<{ transfer: string; documentId: number }>(`
    SELECT coalesce(bank_transfer_id, bank_ref) AS transfer, source_invoice_id AS documentId FROM outgoing_payments
    WHERE ${banks.sql} AND transfer NOTNULL AND documentId NOTNULL
  `).all(...banks.args);
  const sentFor = new Map(sent.map(({ transfer, documentId }) => [transfer, documentId]));
  return ({ key, txn }) => [transferOfRow(key), text(txn.bankReference)].flatMap((id) => sentFor.get(id) ?? []);
}

/** The lines that are matched to each paper. One that the app has sent for another document is left out. */
function matchesOf(pay: readonly Pay[], sentFor: ReturnType<typeof documentsOf>): Map<number | null, Match[]> {
  const matched = matchedTo(pay.flatMap(({ documentId }) => documentId ?? [])).flatMap((match): Match[] => {
    const sentTo = sentFor(match);
    return sentTo.every((id) => id === match.documentId) ? [{ ...match, isOwn: sentTo.length > 0 }] : [];
  });
  return Map.groupBy(matched, ({ documentId }) => documentId);
}

/** Whether pay that is known to be paid stays so, since a payment is missing here that might tell otherwise. */
function isFixed(pay: SentPay, matches: readonly Match[]): boolean {
  if (pay.isRestDropped) return false;
  const isUnknown = (match: Match) => !match.isHere || askedOf(pay, match, lineCents(match)) === null;
  return pay.isGiven === 1 || (pay.status === 'paid' && matches.some(isUnknown));
}

/**
 * Whether the line rather paid the month before the first one here. Many companies send that in the first half of the next month,
 * and it looks like the first month's pay.
 */
function isOfMonthBefore(first: Pay | undefined, period: string, { day }: LedgerPayment): boolean {
  return period === first?.period && `${period}-01` <= text(day) && text(day) < `${period}-16`;
}

function unpaid(pay: Pay): SentPay {
  return { ...pay, owed: pay.cents, open: pay.cents, byHand: 0, isPaid: false, lines: [], advances: [] };
}

function keepPaid(pay: SentPay, money: MoneyOfLines): void {
  const { cents, transferId } = pay;
  if (transferId) money.use(transferId, cents);
  const lines = transferId ? ledgerIdsOf(transferId).map((transfer) => ({ transfer, cents })) : [];
  Object.assign(pay, { owed: 0, open: 0, isPaid: true, lines });
}

/**
 * Pays what these lines certainly have paid. What they leave is kept as `open`, since all lines that come after them only seem to
 * pay it.
 */
function payCertain(pay: SentPay, certain: readonly Match[], money: MoneyOfLines): void {
  for (const match of certain) money.pay(pay, match);
  const isByHand = (line: string) => certain.some(({ key, isOwn }) => key === line && !isOwn);
  pay.open = pay.owed;
  pay.byHand = sumBy(pay.lines, ({ transfer, cents }) => (isByHand(transfer) ? cents : 0));
  pay.isPaid = pay.owed === 0 || pay.isRestDropped === 1;
}

/**
 * What was sent for everybody's pay. With `isAsking`, a line counts for somebody's pay even if it rather paid the month before the
 * first one here: whoever is about to pay is asked about it.
 */
export function sentPay(mcId: number, isAsking = false): SentPay[] {
  const all = payOf(mcId).map(unpaid);
  const sentFor = documentsOf(mcId);
  const matches = matchesOf(
    all.filter(({ isGiven }) => !isGiven),
    sentFor,
  );
  const matchesTo = ({ documentId, currency }: Pay) => ownMoneyFirst(matches.get(documentId) ?? [], currency);
  const joint = jointLines(all, [...matches.values()].flat());
  const money = moneyOfLines();

  const fixed = new Set(all.filter((each) => isFixed(each, matchesTo(each))));
  const open = all.filter((each) => !fixed.has(each));
  for (const each of fixed) keepPaid(each, money);
  const tiedTo = (each: Pay) => matchesTo(each).filter((match) => match.isHere && !isSentFor(each, match));
  payAdvances(mcId, all, tiedTo, money, (line) => sentFor(line).length > 0);
  for (const each of open) {
    const certain = matchesTo(each).filter((match) => isCertain(each, match, joint));
    payCertain(each, certain, money);
  }
  const isOther = (period: string, line: LedgerPayment) => !isAsking && isOfMonthBefore(all[0], period, line);
  const payTied = (mayPay: (each: Pay, match: Match) => boolean) => {
    for (const each of open) {
      for (const match of matchesTo(each)) if (match.isHere && mayPay(each, match)) money.pay(each, match);
    }
  };
  payTied((_each, { isPersons }) => isPersons === 1);
  const tied = [...matches.values()].flat().filter((match) => match.isHere && match.isPersons === 1 && !match.isOwn);
  payByLikeness(mcId, all, tied, money, { isOther, isAsking });
  // What a pass has tied may have gone to an unknown account, or be of an unlike sum, so that it was not found by its likeness.
  payTied(({ period }, match) => !isOther(period, match));
  // Although nothing more is owed, the lines above still had to be counted as this pay, so that they don't pay another month's.
  for (const each of open) if (each.isRestDropped) each.owed = 0;
  return all;
}

/**
 * What is left to pay of a payslip or settlement. `left` is what the app's own payments leave of it. The bank may not list those
 * yet, so what somebody has paid otherwise, and matched, is taken off separately.
 */
export function openPay(
  pay: readonly SentPay[],
  { table, id, total, currency }: Pick<SentPay, 'table' | 'id' | 'currency'> & { total: number },
  left: number | null,
): number {
  const sent = pay.find((each) => each.table === table && each.id === id);
  const open = sent?.open ? sent.open / 100 : total;
  return clamp(roundMoney((left ?? open) - (sent?.byHand ?? 0) / 100, currency), 0, open);
}

/**
 * Wages that look like the document's pay, although nobody has tied them to it yet. `isPerhaps` is set on what may be only a part
 * of it, or another month's pay, and on a transfer to several people: nobody knows who they were.
 */
export function alikePay(mcId: number, documentId: number): (LedgerPayment & { isPerhaps: boolean })[] {
  const isIts = (each: Pay) => each.documentId === documentId;
  if (!payOf(mcId).some(isIts)) return [];
  const all = sentPay(mcId, true);
  return all.filter(isIts).flatMap((pay) => {
    const ofMonth = all.filter(({ period, currency }) => period === pay.period && currency === pay.currency);
    const isOf = ({ lines }: SentPay, { key }: LedgerPayment) => lines.some(({ transfer }) => transfer === key);
    const isShared = (line: LedgerPayment) => {
      const paid = ofMonth.filter((each) => isOf(each, line));
      // A line that names an account, and has paid only one of them, was for somebody who is paid just that.
      const isForOther = paid.length === 1 && hasAccount(line) && lineCents(line) !== pay.cents;
      return paid.length > 0 && !isForOther && !ofMonth.some((each) => isWith(each, line));
    };
    const others = all.flatMap((each) => (each === pay ? [] : (each.documentId ?? [])));
    const ties = matchedTo(others).map((line) => ({ ...line, amount: lineCents(line) / 100 }));
    const isTied = ({ documentId }: Pay, { key }: LedgerPayment) =>
      ties.some((tie) => tie.documentId === documentId && tie.key === key);
    const hasPaidOthers = (line: LedgerPayment) => ofMonth.some((each) => isOf(each, line) && !isTied(each, line));
    const alike = [
      ...unmatchedWages(mcId, pay.period).filter((line) => isOf(pay, line) || isShared(line)),
      ...ties.filter((line) => isOf(pay, line) || (isShared(line) && hasPaidOthers(line))),
    ];
    const isSum = (line: LedgerPayment) =>
      sumBy(ofMonth, (each) => (isOf(each, line) ? each.cents : 0)) === lineCents(line);
    const isKnown = (line: LedgerPayment) =>
      all.some((each) => (each === pay || (each.isPaid && !each.isRestDropped)) && isOf(each, line));
    const advances = new Set(all.flatMap((each) => each.advances));
    const perhaps = pay.owed > 0 ? perhapsPay(mcId, pay, advances).filter((line) => !isKnown(line)) : [];
    return [
      ...alike.map((line) => ({ ...line, isPerhaps: isShared(line) && !isSum(line) })),
      ...perhaps.map((line) => ({ ...line, isPerhaps: true })),
    ];
  });
}

/**
 * The payments that were matched to documents. The advances on payslips are left out, and so is what a pass has tied to one payslip
 * though it paid another.
 */
export function matchedPayments(documentIds: readonly number[]): ReturnType<typeof matchedTo> {
  const matched = matchedTo(documentIds);
  const companies = sql<number>(
    `SELECT DISTINCT managed_client_id FROM payroll_payslips WHERE document_id IN (SELECT value FROM json_each(?))`,
  ).pluck();
  const payslips = companies
    .all(JSON.stringify(matched.map(({ documentId }) => documentId)))
    .flatMap((mcId) => sentPay(mcId));
  const payOfDocument = new Map(payslips.map((pay) => [pay.documentId, pay]));
  const isOf = ({ lines }: SentPay, key: string) => lines.some(({ transfer }) => transfer === key);
  return matched.filter(({ documentId, key, isPersons }) => {
    const pay = payOfDocument.get(documentId);
    if (!pay) return true;
    const paysOther = !isPersons && !isOf(pay, key) && payslips.some((other) => isOf(other, key));
    return !paysOther && !pay.advances.includes(key);
  });
}
