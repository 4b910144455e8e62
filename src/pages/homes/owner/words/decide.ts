/** What the owner reads about the payments that wait for them. */
import type { ApprovalFacts, BankWait } from '#core/homes/records';
import { destinationOf } from '#pages/payments/approval-cards/words';
import { compactIban } from '#shared/iban';
import { joinPresent, pluralWord } from '#shared/text';
import { categoryWords, spelled } from '../../rules/words';

const WHOLE_IBAN = 12;

/** How much waits for the owner beside the payments: orders, bills, moves and budgets, none of which is a payment yet. */
export interface Elsewhere {
  approvals: number;
  /** Of companies that have nothing in Approvals. A yacht's funding request is such a bill. */
  toPay: number;
  /** The company that has all of these. */
  toPayOf?: string;
  budgets: number;
  budgetsOf?: string;
}

const NOTHING_ELSEWHERE: Elsewhere = { approvals: 0, toPay: 0, budgets: 0 };

export function elsewhereWords({ approvals, toPay, toPayOf, budgets, budgetsOf }: Elsewhere): string | null {
  const place = (tab: string, company?: string) => (company ? `${company}’s ${tab}` : tab);
  const sentences = [
    approvals > 0 && `${spelled(approvals)} ${pluralWord(approvals, 'decision waits', 'decisions wait')} in Approvals.`,
    toPay > 0 && `${spelled(toPay)} ${pluralWord(toPay, 'bill waits', 'bills wait')} in ${place('To Pay', toPayOf)}.`,
    budgets > 0 &&
      `${spelled(budgets)} ${pluralWord(budgets, 'budget waits', 'budgets wait')} in ${place('Budget', budgetsOf)}.`,
  ];
  return joinPresent(sentences, ' ') || null;
}

/** `staleCompanies` are those whose bank was not read today. */
export function ownerLead(waiting: number, staleCompanies: readonly string[], elsewhere = NOTHING_ELSEWHERE): string {
  const others = elsewhereWords(elsewhere);
  const sentences = [
    (waiting > 0 || !others) && waitingWords(waiting),
    others,
    staleWords(staleCompanies) ?? (!others && 'Everything else is in order.'),
  ];
  return joinPresent(sentences, ' ');
}

function staleWords([stale, ...others]: readonly string[]): string | null {
  if (!stale) return null;
  const count = others.length + 1;
  return count === 1 ? `${stale}’s bank was not read today.` : `${spelled(count)} banks were not read today.`;
}

function waitingWords(waiting: number): string {
  if (waiting === 0) return 'Nothing waits for you.';
  return waiting === 1 ? 'One payment waits for you.' : `${spelled(waiting)} payments wait for you.`;
}

/**
 * Where an asked payment goes, and what is known of it. The facts tell of the IBAN that they found: the account is told
 * in full where the money goes to another.
 */
export function destinationWords(
  payment: Parameters<typeof destinationOf>[0],
  context: ApprovalFacts | undefined,
): { payee: string; account: string | null; known: string } {
  const { payee, account } = destinationOf(payment);
  const isKnown = Boolean(account && context?.iban) && compactIban(account) === compactIban(context?.iban);
  return {
    payee,
    account: isKnown ? null : account || null,
    known: decideContextLine(context && (isKnown ? context : { ...context, iban: null })),
  };
}

/** What is known of a payment beyond its own words. */
function decideContextLine(context: ApprovalFacts | undefined): string {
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
