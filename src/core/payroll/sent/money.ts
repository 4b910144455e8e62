/** The money of the bank's lines, each cent of which pays once. */
import { totalAsPaid } from '#core/documents/as-paid';
import { isSameParty } from '#core/ledger/returned';
import { canBePaidBy, transferOfRow } from '#core/payments/booked';
import type { LedgerPayment } from '#core/payments/earlier/ledger';
import { restToPay } from '#core/payments/earlier/rest';
import { isUnfunded, partyName } from '#shared/bank-records';
import { toCents } from '#shared/money';
import { nameOnePerson } from '#shared/person-names';
import { numberOr, text } from '#shared/values';
import { restOfSalary } from '../left-to-pay';
import type { Pay, SentPay } from './pay';

export const lineCents = ({ txn, amount }: LedgerPayment) => toCents(Math.abs(numberOr(txn.amount, amount)));

export const hasAccount = ({ txn }: LedgerPayment) => Boolean(txn.partnerAccount || txn.cardLast4);

/** Where the bank tells no account, a title or another holder may stand beside the name. */
function isNamed(name: string | null, line: LedgerPayment): boolean {
  return !hasAccount(line) && nameOnePerson(text(name), partyName(line.txn));
}

/**
 * Whoever matched it may have picked the wrong line. What names another payee pays nobody here. A name is enough, since people change
 * their bank.
 */
export function isWith({ payee, iban, name, account }: Pay, line: LedgerPayment): boolean {
  const isAccount = (partnerAccount: string | null) => isSameParty({ partnerAccount }, line.txn);
  const isName = (partnerName: string | null) => isSameParty({ partnerName }, line.txn) || isNamed(partnerName, line);
  return [iban, account].some(isAccount) || [payee, name].some(isName);
}

/** How much of the line is asked for, which may be in another currency; null without a rate. */
export function askedOf({ owed, currency }: SentPay, line: LedgerPayment, left: number): number | null {
  const total = totalAsPaid({
    ...{ total: owed / 100, currency },
    ...{ paid: left / 100, paid_in: line.currency, paid_on: line.day },
  });
  return total === null ? null : toCents(total);
}

/** Whether a line to its payee is of what is owed, be it with the bank's fee or in another currency. */
export function isOfSum(pay: SentPay, line: LedgerPayment): boolean {
  const { amount, currency, txn } = line;
  const asked = askedOf(pay, line, lineCents(line));
  const booked = { fee: null, partnerAccount: null, state: null, ...txn, amount: -amount, currency };
  return asked !== null && canBePaidBy({ amount: asked / 100, currency, beneficiaryIban: null }, booked);
}

/**
 * A payroll company's invoice may differ a little from its settlement. So may what closed a salary, as by an earlier version: that
 * stays closed while this pays it.
 */
function restAfter({ table, transferId, lines, cents, owed, currency }: SentPay, paid: number): number {
  const [total, amount] = [cents / 100, (cents - owed + paid) / 100];
  const isClosed = lines.some(({ transfer }) => transfer === transferId);
  const isStrict = table === 'payroll_payslips' && !isClosed;
  return toCents(isStrict ? restOfSalary(total, currency, amount) : restToPay(total, currency, [{ amount, currency }]));
}

/** Hands out the money of each line once. */
export function moneyOfLines() {
  const used = new Map<string, number>();
  const usedOf = ({ key }: LedgerPayment) => used.get(transferOfRow(key)) ?? 0;
  const use = (transfer: string, cents: number) =>
    used.set(transferOfRow(transfer), (used.get(transferOfRow(transfer)) ?? 0) + cents);
  return {
    use,
    usedOf,
    pay(each: SentPay, line: LedgerPayment): void {
      const left = Math.min(lineCents(line) - usedOf(line), toCents(line.amount));
      const asked = left > 0 && each.owed > 0 ? askedOf(each, line, left) : null;
      const isDone = each.lines.some(({ transfer }) => transfer === line.key);
      if (!asked || isDone || isUnfunded(line.txn.state)) return;
      const taken = Math.min(asked, left);
      const cents = Math.round((each.owed * taken) / asked);
      use(line.key, taken);
      each.lines.push({ transfer: line.key, cents });
      each.owed = restAfter(each, cents);
    },
  };
}

export type MoneyOfLines = ReturnType<typeof moneyOfLines>;
