/** All that the app knows against a bill. Whoever decides on it or pays it is told every word. */
import { compactIban, groupIban, normalizeIban } from '../iban';
import { isKeyOf, isPresent } from '../values';

export interface CautionFacts {
  kind: string | null;
  /** Of the AI review. */
  warning?: string | null;
  /** What the invoice's issuer says of it. */
  issuerStatus: string | null;
  payee?: string | null;
  iban?: string | null;
  /** The accounts to which the payee was paid until now. */
  accountsBefore?: readonly string[];
  order: { tolerance: { result: string; words: string } | null; creditWords: string | null } | null;
}

export const SAYS_PAID = 'The supplier says this is paid';

export function aiWarning({ warning }: Pick<CautionFacts, 'warning'>): string | null {
  return warning ? `The AI review warns: ${warning}` : null;
}

/** Of papers that ask for no money. Some suppliers print the sum that they owe without a minus. */
const NO_BILL = {
  credit_note: 'This is a credit note: the supplier owes the sum. Reject it in To Pay: its file goes to Records',
  statement: 'This is a statement, not an invoice: what it lists may have been paid already',
  delivery_note: 'This is a delivery note: its invoice may still come',
  receipt: 'This is a receipt: its sum may have been paid already',
};

export function paperCaution({ kind }: Pick<CautionFacts, 'kind'>): string | null {
  return isKeyOf(kind, NO_BILL) ? NO_BILL[kind] : null;
}

/** No bank has such an account, so a bill that names one is put right before anybody approves it. */
export function wrongIban(iban: string | null | undefined): string | null {
  if (!iban || normalizeIban(iban)) return null;
  // Many invoices print the account as banks within their country write it.
  const hasCountry = /^[A-Z]{2}/.test(compactIban(iban));
  const reason = hasCountry ? 'its check digits do not match' : 'it lacks its country’s letters';
  return `The IBAN ${groupIban(iban)} is wrong: ${reason}`;
}

/** Why a bill cannot be approved as it stands, wherever it is shown. The service would refuse it. */
export function lackIn({
  amountMinor,
  iban,
  canFillIn,
}: {
  amountMinor: number | null;
  iban: string | null;
  canFillIn?: boolean;
}): string | null {
  if ((amountMinor ?? 0) < 0) return 'The supplier owes this sum. Reject it here: its file goes to Records.';
  if (wrongIban(iban)) return 'Correct the IBAN first.';
  return canFillIn ? 'Fill in the amount and the payee’s account first.' : null;
}

const CALL_PAYEE = 'If they told you so by mail, call them first, on a number that you had before';

/**
 * Whoever writes a false invoice names an account of their own, so a new one is shown beside the known. They answer mails, too, and
 * "Ask…" writes to whoever sent the bill.
 */
export function accountCaution({
  payee,
  iban,
  accountsBefore = [],
}: Pick<CautionFacts, 'payee' | 'iban' | 'accountsBefore'>): string | null {
  const wrong = wrongIban(iban);
  if (wrong || !iban) return wrong;
  const [before] = accountsBefore;
  if (!before || accountsBefore.includes(compactIban(iban))) return null;
  const news = `New account ${groupIban(iban)}: until now ${payee || 'this payee'} had ${groupIban(before)}`;
  return `${news}. ${CALL_PAYEE}`;
}

export function cautionsOf(bill: CautionFacts): string[] {
  const { issuerStatus, order } = bill;
  return [
    paperCaution(bill),
    accountCaution(bill),
    issuerStatus === 'paid' ? SAYS_PAID : null,
    order?.tolerance?.result === 'reapprove' ? order.tolerance.words : null,
    order?.creditWords,
    aiWarning(bill),
  ].filter(isPresent);
}
