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

/**
 * Whether the line is to a person of that name, beside which a title or another holder may stand. Where the bank tells an account,
 * that decides.
 */
function isNamed(name: string | null, line: LedgerPayment): boolean {
  return !hasAccount(line) && nameOnePerson(text(name), partyName(line.txn));
}

/**
 * Whether the line went to whoever gets this pay. Somebody may have matched the wrong line, so one that names another payee doesn't
 * count. The name is enough, since people change their bank.
 */
export function isWith({ payee, iban, name, account }: Pay, line: LedgerPayment): boolean {
  const isAccount = (partnerAccount: string | null) => isSameParty({ partnerAccount }, line.txn);
  const isName = (partnerName: string | null) => isSameParty({ partnerName }, line.txn) || isNamed(partnerName, line);
  return [iban, account].some(isAccount) || [payee, name].some(isName);
}

/** How much of the line the pay asks for, in the currency of the line. Null if these differ and no rate is known. */
export function askedOf({ owed, currency }: SentPay, line: LedgerPayment, left: number): number | null {
  const total = totalAsPaid({
    ...{ total: owed / 100, currency },
    ...{ paid: left / 100, paid_in: line.currency, paid_on: line.day },
  });
  return total === null ? null : toCents(total);
}

/** Whether the line comes to what is owed, be it with the bank's fee or in another currency. */
export function isOfSum(pay: SentPay, line: LedgerPayment): boolean {
  const { amount, currency, txn } = line;
  const asked = askedOf(pay, line, lineCents(line));
  const booked = { fee: null, partnerAccount: null, state: null, ...txn, amount: -amount, currency };
  return asked !== null && canBePaidBy({ amount: asked / 100, currency, beneficiaryIban: null }, booked);
}

/**
 * What is left to pay after this. A payroll company's invoice may differ a little from its settlement, and so may the payment with
 * which an earlier version closed a salary: that salary stays closed.
 */
function restAfter({ table, transferId, lines, cents, owed, currency }: SentPay, paid: number): number {
  const [total, amount] = [cents / 100, (cents - owed + paid) / 100];
  const isClosed = lines.some(({ transfer }) => transfer === transferId);
  const isStrict = table === 'payroll_payslips' && !isClosed;
  return toCents(isStrict ? restOfSalary(total, currency, amount) : restToPay(total, currency, [{ amount, currency }]));
}

/** Keeps count of what each line has paid, so that no cent of it pays twice. */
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
