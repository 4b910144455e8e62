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

/** `isOwn` is what the app has sent for this very document. */
type Match = ReturnType<typeof matchedTo>[number] & { isOwn: boolean };

const keyOf = ({ mcId, key }: LedgerPayment) => txnKey(mcId, key);

/** One transfer may pay several people, and then it names none of them, but has about their sum. */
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
 * To a pass, one month's pay looks like another's, or like a thirteenth. So the app says which it has sent, or a person, or its
 * number. What another device took for its payment stays that.
 */
function isCertain(pay: Pay, match: Match, joint: ReadonlySet<string>): boolean {
  const { isHere, isPersons, key, day } = match;
  const isToldApart = isPersons === 1 || isSentFor(pay, match);
  const isItsOwn = text(day) >= pay.period && (joint.has(keyOf(match)) || isWith(pay, match));
  return isHere && (key === pay.transferId || (isToldApart && isItsOwn));
}

/** For which documents the app has sent a line of the bank. */
function documentsOf(mcId: number): (line: LedgerPayment) => number[] {
  const banks = scopeSql(mcId);
  const sent = sql<{ transfer: string; documentId: number }>(`
    SELECT coalesce(bank_transfer_id, bank_ref) AS transfer, source_invoice_id AS documentId FROM outgoing_payments
    WHERE ${banks.sql} AND transfer NOTNULL AND documentId NOTNULL
  `).all(...banks.args);
  const sentFor = new Map(sent.map(({ transfer, documentId }) => [transfer, documentId]));
  return ({ key, txn }) => [transferOfRow(key), text(txn.bankReference)].flatMap((id) => sentFor.get(id) ?? []);
}

/** What the app has sent for one document pays no other. */
function matchesOf(pay: readonly Pay[], sentFor: ReturnType<typeof documentsOf>): Map<number | null, Match[]> {
  const matched = matchedTo(pay.flatMap(({ documentId }) => documentId ?? [])).flatMap((match): Match[] => {
    const sentTo = sentFor(match);
    return sentTo.every((id) => id === match.documentId) ? [{ ...match, isOwn: sentTo.length > 0 }] : [];
  });
  return Map.groupBy(matched, ({ documentId }) => documentId);
}

/** What is known to be paid stays so until all is here that may tell otherwise. */
function isFixed(pay: SentPay, matches: readonly Match[]): boolean {
  if (pay.isRestDropped) return false;
  const isUnknown = (match: Match) => !match.isHere || askedOf(pay, match, lineCents(match)) === null;
  return pay.isGiven === 1 || (pay.status === 'paid' && matches.some(isUnknown));
}

/** In the first half of the first month that is here, the pay of the month before is sent, and looks like the first's. */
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

/** What these leave open is only perhaps paid by all that comes after them. */
function payCertain(pay: SentPay, certain: readonly Match[], money: MoneyOfLines): void {
  for (const match of certain) money.pay(pay, match);
  const isByHand = (line: string) => certain.some(({ key, isOwn }) => key === line && !isOwn);
  pay.open = pay.owed;
  pay.byHand = sumBy(pay.lines, ({ transfer, cents }) => (isByHand(transfer) ? cents : 0));
  pay.isPaid = pay.owed === 0 || pay.isRestDropped === 1;
}

/** `isAsking` also takes for somebody's pay what rather was that of a month which is not here. */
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
  // What a pass has tied may be of a sum, or to an account, by which nobody knows it.
  payTied(({ period }, match) => !isOther(period, match));
  // What was paid of it without a word is still its pay.
  for (const each of open) if (each.isRestDropped) each.owed = 0;
  return all;
}

/**
 * What is left to pay of a payslip or settlement, of which the app's own payments leave `left`. The bank may not list those yet, so
 * what somebody has paid and matched otherwise is taken off apart.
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
 * Wages that look like the document's pay, although nobody has tied them to it yet. Of a transfer to several people, nobody
 * knows who they were. `isPerhaps` may be a part of it, or be another month's.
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
      // What went to one account was for one of those who are paid as much.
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

/** What was matched to documents, without the advances on payslips, and what a pass has tied to one though it paid another. */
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
