/**
 * What has been sent for everybody's pay. A line of the bank pays what the app sent it for, then the pay to whose paper it is
 * tied, and else what is owed of its sum for the nearest month. It pays as much as is owed, the oldest first, and none of it
 * twice. Pay is certain to be paid only once the app, a person or the paper's own number says so.
 */
import { ledgerIdsOf, transferOfRow } from '#core/payments/booked';
import { type LedgerPayment, matchedTo } from '#core/payments/earlier/ledger';
import { namesNumber } from '#core/payments/earlier/same-invoice';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import { payByLikeness, perhapsPay, unmatchedWages } from './by-likeness';
import { askedOf, isWith, lineCents, moneyOfLines } from './money';
import { type Pay, payOf, type SentPay } from './pay';

export type { SentPay } from './pay';

/** `isOwn` is what the app has sent for this very document. */
type Match = ReturnType<typeof matchedTo>[number] & { isOwn: boolean };

const keyOf = ({ mcId, key }: LedgerPayment) => txnKey(mcId, key);

/** One transfer may pay several people, and then it names none of them, but has just their sum. */
function jointLines(pay: readonly Pay[], matches: readonly Match[]): Set<string> {
  const centsOf = new Map(pay.map(({ documentId, cents }) => [documentId, cents]));
  const isJoint = (of: readonly Match[]) =>
    of.length > 1 && sumBy(of, ({ documentId }) => centsOf.get(documentId) ?? 0) === Math.max(...of.map(lineCents));
  return new Set([...Map.groupBy(matches, keyOf)].flatMap(([line, of]) => (isJoint(of) ? line : [])));
}

/**
 * To a pass, one month's pay looks like another's, or like a thirteenth. So the app says which it has sent, or a person, or its
 * number. What another device took for its payment stays that.
 */
function isCertain(pay: Pay, match: Match, joint: ReadonlySet<string>): boolean {
  const { isHere, isOwn, isPersons, key, day, txn } = match;
  const isToldApart = isOwn || isPersons === 1 || namesNumber(joinPresent([txn.narrative, txn.reference]), pay.ref);
  const isItsOwn = text(day) >= pay.period && (joint.has(keyOf(match)) || isWith(pay, match));
  return isHere && (key === pay.transferId || (isToldApart && isItsOwn));
}

/** What the app has sent for one document pays no other. */
function matchesOf(mcId: number, pay: readonly Pay[]): Map<number | null, Match[]> {
  const banks = scopeSql(mcId);
  const sent = sql<{ transfer: string; documentId: number }>(`
    SELECT coalesce(bank_transfer_id, bank_ref) AS transfer, source_invoice_id AS documentId FROM outgoing_payments
    WHERE ${banks.sql} AND transfer NOTNULL AND documentId NOTNULL
  `).all(...banks.args);
  const sentFor = new Map(sent.map(({ transfer, documentId }) => [transfer, documentId]));
  const matched = matchedTo(pay.flatMap(({ documentId }) => documentId ?? [])).flatMap((match): Match[] => {
    const { key, txn, documentId } = match;
    const sentTo = [transferOfRow(key), text(txn.bankReference)].flatMap((id) => sentFor.get(id) ?? []);
    return sentTo.every((id) => id === documentId) ? [{ ...match, isOwn: sentTo.length > 0 }] : [];
  });
  return Map.groupBy(matched, ({ documentId }) => documentId);
}

/** What is known to be paid stays so until all is here that may tell otherwise. */
function isFixed(pay: SentPay, matches: readonly Match[]): boolean {
  const isUnknown = (match: Match) => !match.isHere || askedOf(pay, match, lineCents(match)) === null;
  return pay.isGiven === 1 || (pay.status === 'paid' && matches.some(isUnknown));
}

export function sentPay(mcId: number): SentPay[] {
  const all = payOf(mcId).map((each): SentPay => ({ ...each, owed: each.cents, isPaid: false, lines: [] }));
  const matches = matchesOf(
    mcId,
    all.filter(({ isGiven }) => !isGiven),
  );
  const matchesTo = ({ documentId }: Pay) => matches.get(documentId) ?? [];
  const joint = jointLines(all, [...matches.values()].flat());
  const money = moneyOfLines();

  const fixed = new Set(all.filter((each) => isFixed(each, matchesTo(each))));
  const open = all.filter((each) => !fixed.has(each));
  for (const each of fixed) {
    const { cents, transferId } = each;
    const lines = transferId ? ledgerIdsOf(transferId).map((transfer) => ({ transfer, cents })) : [];
    if (transferId) money.use(transferId, cents);
    Object.assign(each, { owed: 0, isPaid: true, lines });
  }
  for (const each of open) {
    for (const match of matchesTo(each)) if (isCertain(each, match, joint)) money.pay(each, match);
    each.isPaid = each.owed === 0;
  }
  for (const each of open) for (const match of matchesTo(each)) if (match.isHere) money.pay(each, match);
  payByLikeness(mcId, all, money);
  return all;
}

/**
 * Wages that look like the document's pay, although nobody has tied them to it yet. Of a transfer to several people, nobody
 * knows who they were. `isPerhaps` may be a part of it, or be another month's.
 */
export function alikePay(mcId: number, documentId: number): (LedgerPayment & { isPerhaps: boolean })[] {
  const isIts = (each: Pay) => each.documentId === documentId;
  if (!payOf(mcId).some(isIts)) return [];
  const all = sentPay(mcId);
  return all.filter(isIts).flatMap((pay) => {
    const ofMonth = all.filter(({ period, currency }) => period === pay.period && currency === pay.currency);
    const isOf = ({ lines }: SentPay, { key }: LedgerPayment) => lines.some(({ transfer }) => transfer === key);
    const isShared = (line: LedgerPayment) =>
      ofMonth.some((each) => isOf(each, line)) && !ofMonth.some((each) => isWith(each, line));
    const alike = unmatchedWages(mcId, pay.period).filter((line) => isOf(pay, line) || isShared(line));
    const isKnown = (line: LedgerPayment) => all.some((each) => (each === pay || each.isPaid) && isOf(each, line));
    const perhaps = pay.owed > 0 ? perhapsPay(mcId, pay).filter((line) => !isKnown(line)) : [];
    return [
      ...alike.map((line) => ({ ...line, isPerhaps: false })),
      ...perhaps.map((line) => ({ ...line, isPerhaps: true })),
    ];
  });
}
