/** Payments that the banks list and this app hasn't made, as far as they are or may be for what is to be paid now. */
import { matchedPayments } from '#core/payroll/sent';
import { mayBeAtBank } from '../../records';
import { type BankIds, type LedgerPayment, matchedTo, withoutOwn } from '../ledger';
import type { Wanted } from '../owed';
import { ofLedger } from '../payment';
import { isSameSum } from '../same-invoice';
import { isSurelyFor, type Sent, sentFor } from '../sent';
import { isLive, isUndone, type Recorded } from './own-payments';
import { asReceived, payingOf, type sentTo, wentTo } from './to-payee';

function atBankOf(logged: readonly Sent[]): BankIds[] {
  return logged.flatMap(({ atBank }) => atBank ?? []);
}

/** The lines that are matched to its documents. */
export function matchedLines(owed: Wanted, own: readonly Recorded[], logged: readonly Sent[]): LedgerPayment[] {
  const { documents, itself } = owed;
  const sure = own.filter(({ isSure }) => isSure);
  // The payment itself can only be what was matched once it has gone to its bank.
  const sent = itself && mayBeAtBank(itself) ? [itself] : [];
  const ours = [...sure.filter(isLive), ...atBankOf(logged.filter((each) => isSurelyFor(owed, each))), ...sent];
  const lines = matchedPayments(documents.map(({ id }) => id));
  return withoutOwn(lines, ours, [...sure.filter(isUndone), ...atBankOf(logged)]);
}

/** The lines that are matched to a likely copy of its paper, and those of `found` that may be for it. */
export function alikeLines(
  owed: Wanted,
  found: ReturnType<typeof sentTo>,
  own: readonly Recorded[],
  logged: readonly Sent[],
): Sent[] {
  const { copies, itself } = owed;
  const begun = own.filter((row) => isLive(row) || isUndone(row));
  const ofCopies = matchedTo(copies.map(({ id }) => id)).map((matched) => {
    const line = asReceived(matched, owed);
    const copy = copies.find(({ id }) => id === line.documentId);
    return { ...line, says: payingOf(line), left: line.amount, copy };
  });
  const lines = [
    ...withoutOwn(
      ofCopies,
      begun.filter(({ sent }) => sent.copy),
      atBankOf(logged.filter(({ copy }) => copy)),
    ),
    ...withoutOwn(found, [...begun, ...atBankOf(logged), ...(itself ? [itself] : [])]),
  ];
  return lines.flatMap((line) => {
    const { says, left, amount, copy, txn } = { copy: undefined, ...line };
    const isDoubtful = copy !== undefined || left < amount || !isSameSum(owed, says);
    const sent = { ...line, ...ofLedger(line), isDoubtful, isAtTill: Boolean(txn.cardLast4) };
    return sentFor(owed, sent, wentTo(owed, line));
  });
}
