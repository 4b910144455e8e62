import { fmtMoney } from '#pages/kit/format';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { groupIban } from '#shared/iban';
import { parseStamp } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { dayTime } from '#shared/written-days';
import { buyingAccount, findAcct, type PayAccount, paysToIban, type SheetDraft, TYPE_LABELS } from '../form/model';
import type { Opening } from '../form/opening';

/** What every review step shows of the payment. */
export interface PaymentFacts {
  to: string;
  account: string | null;
  /** To be read before sending. */
  warn: string | null;
  /** What speaks against paying it. */
  cautions: readonly string[];
  amount: number;
  currency: string;
  from: string;
  reference: string | null;
  document: string | null;
  route: string;
  /** The bank only prepares it here. */
  isSentInBankApp: boolean;
}

/** The sheet may read the bank as it opens, and is then filled in. */
const COUNTS_AS_NOW_MS = 10 * MINUTE_MS;

type PayingBank = Pick<Opening, 'source' | 'accounts' | 'isSentInBankApp'> &
  Partial<Pick<Opening, 'options' | 'company'>>;

const FOUND_BY_UID = 'Found by Tolvik UID — check the IBAN is the account you mean before you send';

function recipientWords(draft: SheetDraft, { accounts }: PayingBank): string {
  switch (draft.type) {
    case 'fx':
      return joinPresent(['Your', buyingAccount(accounts, draft)?.currency ?? draft.buyCurrency, 'account'], ' ');
    case 'internal':
      return `Account ${draft.toAccount ?? ''}`;
    case 'card_topup':
      return 'Your card';
    default:
      return draft.beneficiaryName || 'The payee';
  }
}

/** A bank that could not be asked when the sheet opened gave what it held when it was last read. */
function balanceWords({ amount, currency, readAt }: PayAccount, paidAt: string | null | undefined): string {
  const readTime = parseStamp(readAt);
  const isOld = readAt !== undefined && (now() - readTime > COUNTS_AS_NOW_MS || readTime < parseStamp(paidAt));
  return `${fmtMoney(amount, currency)} ${isOld ? `on ${dayTime(readAt)}` : 'now'}`;
}

/** The companies of one person mostly have like accounts at the same bank. */
function senderWords(draft: SheetDraft, { company, source, accounts }: PayingBank): string {
  const account = findAcct(accounts, draft);
  const lastFour = draft.fromAccount.replace(/\s/g, '').slice(-4);
  return joinPresent([
    company,
    `${source?.bankName ?? 'Tolvik'} ${account?.currency ?? draft.currency} ···· ${lastFour}`,
    account && balanceWords(account, source?.paidAt),
  ]);
}

export function factsOf(draft: SheetDraft, bank: PayingBank): PaymentFacts {
  const { type, beneficiaryBic: bic } = draft;
  // A recorded payment of another type may carry an IBAN, to which this money does not go.
  const iban = paysToIban(type) ? draft.beneficiaryIban : null;
  return {
    to: recipientWords(draft, bank),
    account: iban ? joinPresent([groupIban(iban), bic && `BIC ${bic}`]) : null,
    warn: paysToIban(type) && draft.beneficiaryTolvikUid ? FOUND_BY_UID : null,
    cautions: bank.options?.cautions ?? [],
    amount: draft.amount,
    currency: draft.currency,
    from: senderWords(draft, bank),
    reference: draft.reference ?? null,
    document: draft.documentPath ?? null,
    route: type === 'sepa' && draft.currency !== 'EUR' ? 'Bank transfer' : TYPE_LABELS[type],
    // Money between the company's own accounts moves at once at every bank.
    isSentInBankApp: bank.isSentInBankApp && type !== 'internal',
  };
}
