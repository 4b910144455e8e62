/**
 * Which payments came back. What comes in gives back the payment that has its reference or, without one, the last payment of
 * its sum to whoever sent it: one that the bank calls returned, or else somebody's pay of the weeks before. Others than the
 * crew send money for reasons of their own, such as a deposit, a loan or a charter, so there the line itself has to say it.
 */
import { isPortalBank } from '#core/bank/capabilities';
import { ledgerIdsOf } from '#core/payments/booked';
import { scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import {
  type BankTransaction,
  type CompanyTransaction,
  hasComeBack,
  isSettledState,
  isVoidState,
  partyName,
} from '#shared/bank-records';
import { getOrCreate } from '#shared/collections';
import { addDays } from '#shared/days';
import { compactAccount, hasIbanShape } from '#shared/iban';
import { aboutEuros, roundMoney, toCents } from '#shared/money';
import { supplierKey } from '#shared/supplier-names';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { parseJson, record, text } from '#shared/values';

/** What banks keep of a payment on its way, at most. */
export const usualFee = (currency: string | null | undefined) => aboutEuros(50, currency);

/** Longer than banks take to return a payment and a Mac may have been away meanwhile. */
export const RETURNED_WITHIN_DAYS = 120;
/** Later than this, what comes in may be of the next month's pay. */
const PAY_WITHIN_DAYS = 25;

/** How banks name the line by which a payment comes back. A supplier's refund says what is refunded. */
const SAYS_RETURNED =
  /\b(returned|rejected|bounced|unpaid) (sepa )?(payment|transfer)\b|\b(payment|transfer) (was )?(returned|rejected)\b|\breturn of (payment|transfer)\b|\baccount closed\b/i;

type Party = Partial<Pick<BankTransaction, 'partnerAccount' | 'partnerName' | 'merchant'>>;
type Line = Partial<BankTransaction> & { category?: string | null };

/** Of fewer characters, two people may have one number at two banks. */
const SHORTEST_ACCOUNT = 6;

const nameOf = (party: Party) => supplierKey(partyName(party));

export function isSameParty(one: Party, other: Party): boolean {
  const [account, otherAccount] = [compactAccount(one.partnerAccount), compactAccount(other.partnerAccount)];
  if (account === otherAccount && account.length >= SHORTEST_ACCOUNT) return true;
  if (hasIbanShape(account) && hasIbanShape(otherAccount)) return false;
  const name = nameOf(one);
  return name !== '' && name === nameOf(other);
}

/** Without a reference of its own, the portal repeats the payer's words, such as an invoice's number. A refund names that too. */
const referenceOf = ({ bankReference, reference }: Line) => (bankReference === reference ? '' : text(bankReference));

const sizeOf = ({ amount = 0 }: Line) => toCents(Math.abs(amount));

/**
 * Whether the money came back, less what banks keep for returning it. Some pay back a fee alone, and of a payment that came
 * back in part the payee has the rest: owed again as a whole, it would be paid too much.
 */
function isGivenBack(payment: Line, back: Line, isNamed: boolean): boolean {
  const [sent, arrived] = [sizeOf(payment), sizeOf(back)];
  // Unless the bank names the payment, a supplier may give back a part of a small purchase.
  const fee = (isNamed ? Math.max : Math.min)(toCents(usualFee(payment.currency)), sent / 10);
  return payment.currency === back.currency && arrived <= sent && arrived > sent / 2 && sent - arrived <= fee;
}

/** What moves at the same time leaves before it comes back. */
function momentOf({ date, time, direction }: Line): string {
  return [date, time ?? (direction === 'in' ? '24' : ''), direction === 'in' ? 1 : 0].join(' ');
}

const hasMoved = ({ state, sameProfile }: Line) => (!state || isSettledState(state)) && !sameProfile;

/** Not every bank names who is behind a card payment that it returned. */
function isToSender(payment: Line, back: Line): boolean {
  return isSameParty(payment, back) || (hasComeBack(payment.state) && !nameOf(payment) && !nameOf(back));
}

/** Each payment that came back, with the line by which it did, among lines in any order. */
export function returnsAmong<Row extends Line>(rows: readonly Row[]): Map<Row, Row> {
  const returns = new Map<Row, Row>();
  const byReference = new Map<string, Row[]>();
  const sent: Row[] = [];
  const returned: Row[] = [];
  const pay: Row[] = [];

  /** The last that nothing else gives back, of the very sum or else of a fee more. */
  function lastOf(payments: readonly Row[], back: Row): Row | undefined {
    const open = payments.filter((payment) => !returns.has(payment));
    return open.findLast((payment) => sizeOf(payment) === sizeOf(back)) ?? open.at(-1);
  }

  function lastNamedBy(back: Row): Row | undefined {
    const named = byReference.get(referenceOf(back))?.filter((payment) => isGivenBack(payment, back, true));
    return lastOf(named ?? [], back);
  }

  function lastToSender(payments: readonly Row[], back: Row, days: number): Row | undefined {
    const isRecent = ({ date }: Row) => text(date) >= addDays(text(back.date), -days);
    const isLikely = (payment: Row) =>
      isGivenBack(payment, back, false) && isRecent(payment) && isToSender(payment, back);
    return lastOf(payments.filter(isLikely), back);
  }

  function givenBackBy(row: Row): Row | undefined {
    return (
      lastNamedBy(row) ??
      lastToSender(returned, row, RETURNED_WITHIN_DAYS) ??
      (SAYS_RETURNED.test(text(row.narrative)) ? lastToSender(sent, row, RETURNED_WITHIN_DAYS) : undefined) ??
      lastToSender(pay, row, PAY_WITHIN_DAYS)
    );
  }

  const inOrder = rows
    .map((row) => ({ row, moment: momentOf(row) }))
    .sort((one, other) => compareText(one.moment, other.moment));
  for (const { row } of inOrder) {
    if (row.direction === 'out') {
      if (!isVoidState(row.state)) sent.push(row);
      if (referenceOf(row)) getOrCreate(byReference, referenceOf(row), () => []).push(row);
      if (hasComeBack(row.state)) returned.push(row);
      else if (row.category === 'Payroll & crew') pay.push(row);
    } else if (row.direction === 'in' && hasMoved(row)) {
      const payment = givenBackBy(row);
      if (payment) returns.set(payment, row);
    }
  }
  return returns;
}

/** A payment out, known by the ledger's id or the bank's own. */
export interface Sent {
  mcId: number;
  key: string;
  /** Without its sign, where its record has none. */
  amount: number;
  currency: string;
  day: string | null;
  txn: Line;
}

interface Arrival {
  amount: number;
  currency: string;
  date: string;
}

interface Arrivals {
  /** The company's banks. */
  ids: readonly number[];
  arrivals: ReadonlyMap<string, readonly Arrival[]>;
}

/** What is tied to a payslip is pay, whatever it is filed under. */
const TIED_TO_PAYSLIP = `(txn.managed_client_id, txn.transfer_id) IN (
  SELECT link.managed_client_id, link.transfer_id
  FROM parsed_invoices AS document CROSS JOIN document_links AS link ON link.invoice_id = document.id
  WHERE document.source = 'payslip' AND link.status = 'active')`;

/** Written as in their index, which spares reading the long rows. */
export const PARTY = `iif(json_valid(data), json_extract(data, '$.partnerName', '$.merchant', '$.partnerAccount'), '[]')`;
const REFERENCES = `iif(json_valid(data), json_extract(data, '$.bankReference', '$.reference'), '[]')`;

function marksOfParty(facts: string): string[] {
  const [partnerName, merchant, partnerAccount] = JSON.parse(facts);
  return marksOf({ partnerName, merchant, partnerAccount }, []);
}

/**
 * What has come in at the company's banks, by what it may have in common with a payment that came back: the bank's reference or
 * the payee. Few payments have anything, and hardly one of them the sum as well.
 */
const arrivalsAt = untilWritten((mcId): Arrivals => {
  const ids = scopeIds(mcId);
  const [primary = mcId] = ids;
  // They are the same for each of a company's banks.
  if (mcId !== primary) return arrivalsAt(primary);
  const from = `FROM bank_transactions AS txn WHERE managed_client_id IN (${placeholders(ids)}) AND`;
  const received = sql<Arrival & { party: string; references: string }>(
    `SELECT amount, currency, date, ${PARTY} AS party, ${REFERENCES} AS "references" ${from} direction = 'in'`,
  );
  const arrivals = new Map<string, Arrival[]>();
  const marksOfParties = new Map<string, string[]>();
  for (const { party, references, ...arrival } of received.all(...ids)) {
    const [bankReference, reference] = JSON.parse(references);
    const sender = getOrCreate(marksOfParties, party, () => marksOfParty(party));
    for (const mark of [referenceOf({ bankReference, reference }), ...sender]) {
      if (mark) getOrCreate(arrivals, mark, () => []).push(arrival);
    }
  }
  return { ids, arrivals };
});

function marksOf(party: Party, references: readonly unknown[]): string[] {
  return [nameOf(party), compactAccount(party.partnerAccount), ...references.map(text)].filter(Boolean);
}

interface StoredLine {
  mcId: number;
  key: string;
  direction: BankTransaction['direction'];
  date: string;
  time: string | null;
  amount: number;
  currency: string;
  category: string | null;
  data: string;
}

export interface Return {
  /** The `txnKey` of the payment. */
  payment: string;
  /** That of the line by which it came back. */
  back: string;
  /** "YYYY-MM-DD" */
  backOn: string;
  /** What the banks kept. */
  fee: number;
}

/** What moved at these banks before and after a payment, of its sum or as much less or more as banks keep. */
function linesAround(ids: readonly number[], day: string, amount: number, currency: string) {
  const most = Math.max(usualFee(currency), amount / 10) + 0.005;
  const around = sql<StoredLine>(
    `SELECT managed_client_id AS mcId, transfer_id AS key, direction, date, time, amount, currency, data,
       iif(${TIED_TO_PAYSLIP}, 'Payroll & crew', category) AS category
     FROM bank_transactions AS txn WHERE managed_client_id IN (${placeholders(ids)}) AND direction IN ('in', 'out')
       AND date BETWEEN ? AND ? AND currency = ? AND abs(amount) BETWEEN ? AND ?`,
  ).all(
    ...ids,
    addDays(day, -RETURNED_WITHIN_DAYS),
    addDays(day, RETURNED_WITHIN_DAYS),
    currency,
    amount - most,
    amount + most,
  );
  return around.map(({ data, ...line }) => ({ ...(record(parseJson(data)) as Line), ...line }));
}

/** How a payment came back, to any of the company's banks. Null while the payee has the money. */
export function returnOf({ mcId, key, currency, day, txn, ...sent }: Sent): Return | null {
  if (!day) return null;
  const amount = Math.abs(txn.amount ?? sent.amount);
  const { ids, arrivals } = arrivalsAt(mcId);
  const until = addDays(day, RETURNED_WITHIN_DAYS);
  const marks = marksOf(txn, [...ledgerIdsOf(key), txn.bankReference]);
  const mayBeIt = (arrival: Arrival) =>
    day <= arrival.date && arrival.date <= until && isGivenBack({ amount, currency }, arrival, true);
  if (!hasComeBack(txn.state) && !marks.some((mark) => arrivals.get(mark)?.some(mayBeIt))) return null;

  const lines = linesAround(ids, day, amount, currency).filter((line) =>
    marksOf(line, [line.key, line.bankReference]).some((mark) => marks.includes(mark)),
  );
  // What a portal calls its reference may be the payer's own, and stand in many payments.
  const idsOf = (keys: readonly string[], { bankReference }: Line) =>
    [...keys, isPortalBank(mcId) ? '' : text(bankReference)].filter(Boolean);
  const own = idsOf(ledgerIdsOf(key), txn);
  const made = lines.filter(
    (line) => line.direction === 'out' && line.mcId === mcId && idsOf([line.key], line).some((id) => own.includes(id)),
  );
  const returns = returnsAmong(lines);
  const [payment] = made;
  const back = payment && returns.get(payment);
  // The bank may have sent it anew.
  if (!back || !made.every((line) => returns.has(line))) return null;
  const fee = roundMoney(-payment.amount - back.amount, currency);
  return { payment: txnKey(mcId, payment.key), back: txnKey(back.mcId, back.key), backOn: back.date, fee };
}

/** The same for a payment from a company's list. */
export function returnOfListed({ bankMc, id, date, ...txn }: CompanyTransaction): Return | null {
  return returnOf({ ...txn, mcId: bankMc, key: String(id), day: date, txn });
}
