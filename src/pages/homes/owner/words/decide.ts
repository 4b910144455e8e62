/** What the owner reads about the payments that wait for them. */
import type { ApprovalFacts, BankWait } from '#core/homes/records';
import { compactIban } from '#shared/iban';
import { joinPresent } from '#shared/text';
import { categoryWords, spelled } from '../../rules/words';

const WHOLE_IBAN = 12;

/** `staleCompanies` are those whose bank was not read today. */
export function ownerLead(waiting: number, staleCompanies: readonly string[]): string {
  const [stale] = staleCompanies;
  let rest = 'Everything else is in order.';
  if (stale) rest = `${stale}’s bank was not read today.`;
  if (staleCompanies.length > 1) rest = `${spelled(staleCompanies.length)} banks were not read today.`;
  return `${waitingWords(waiting)} ${rest}`;
}

function waitingWords(waiting: number): string {
  if (waiting === 0) return 'Nothing waits for you.';
  return waiting === 1 ? 'One payment waits for you.' : `${spelled(waiting)} payments wait for you.`;
}

/** What is known of a payment beyond its own words. */
export function decideContextLine(context: ApprovalFacts | undefined): string {
  if (!context) return '';
  const { invoiceNumber, invoiceChecked, budget, iban, ibanSeen } = context;
  return joinPresent([
    invoiceNumber && `Invoice ${invoiceNumber} ${invoiceChecked ? 'read and checked' : 'read · not checked yet'}`,
    budget && budgetWords(budget),
    iban && `IBAN ${shortIban(iban)} ${seenWords(ibanSeen)}`,
  ]);
}

function budgetWords({ category, used }: NonNullable<ApprovalFacts['budget']>): string {
  return `${used <= 1 ? 'within' : 'over'} the ${categoryWords(category)} budget (${Math.round(used * 100)}% used)`;
}

function shortIban(written: string): string {
  const iban = compactIban(written);
  return iban.length > WHOLE_IBAN ? `${iban.slice(0, 4)} ${iban.slice(4, 8)} … ${iban.slice(-4)}` : iban;
}

function seenWords(times: number): string {
  if (times === 0) return 'new to Tolvik';
  return `paid ${times === 1 ? 'once' : `${times} times`} before`;
}

/** Where a payment is finished that waits in its bank. */
export function bankWaitChip({ bankKind, bankName }: Pick<BankWait, 'bankKind' | 'bankName'>): string {
  return `${bankKind === 'wise' ? 'Pay' : 'Approve'} it in ${bankName}`;
}
