/** Which bank and account a payment starts from, and the draft that the form's values make. */
import type { PaymentSource } from '#core/bank/entity';
import type { PayeeAccount } from '#core/payments/payee-accounts';
import type { WalletAccount } from '#shared/bank-records';
import { compactIban } from '#shared/iban';
import { currencyDecimals, roundTo } from '#shared/money';
import { type PaymentDraft, type PaymentType, type ScheduleFrequency, sendsPayments } from '#shared/payment-draft';
import { oneLine } from '#shared/text';
import { text, trimmedOrNull } from '#shared/values';
import { parseTypedAmount } from '../confirm/typed-amount';

export const TYPE_LABELS: Record<PaymentType, string> = {
  sepa: 'SEPA transfer',
  swift: 'International transfer (SWIFT)',
  internal: 'Transfer within the bank',
  fx: 'Currency conversion',
  card_topup: 'Card top-up',
  standing_order: 'Standing order',
};

export const ENABLED_TYPES: readonly PaymentType[] = [
  'sepa',
  'swift',
  'internal',
  'fx',
  'card_topup',
  'standing_order',
];

export const FREQ_LABELS: Record<ScheduleFrequency, string> = {
  once: 'Once',
  weekly: 'Every week',
  monthly: 'Every month',
  quarterly: 'Every quarter',
  yearly: 'Every year',
};

/** An account as the bank lists it, or as it was stored. */
export type PayAccount = Pick<WalletAccount, 'number' | 'name' | 'currency' | 'amount' | 'readAt'> & {
  id?: string | number;
};

/** A draft as the sheet collects it. */
export type SheetDraft = PaymentDraft & {
  beneficiaryTolvikUid?: string | null;
  /** Those among which the person has to choose the payee's. */
  accounts?: readonly PayeeAccount[];
};

/** Whether both drafts pay the same document and payee. A corrected account, or a name in other words, makes no other payee. */
export function paysSame(one: SheetDraft, other: SheetDraft): boolean {
  const ibanOf = ({ beneficiaryIban }: SheetDraft) => compactIban(text(beneficiaryIban));
  const nameOf = ({ beneficiaryName }: SheetDraft) => text(beneficiaryName).trim();
  const isSamePayee = ibanOf(one) === ibanOf(other) || nameOf(one) === nameOf(other);
  return isSamePayee && (one.sourceInvoiceId ?? null) === (other.sourceInvoiceId ?? null);
}

export function paysToIban(type: PaymentType): boolean {
  return type === 'sepa' || type === 'swift' || type === 'standing_order';
}

/** Tells apart even two accounts that share a number. */
export function acctKey({ id, number, currency }: PayAccount): string {
  return text(id) || `${number}|${currency}`;
}

/** The value of another bank's account in the list of accounts. */
export function otherBankKey(source: PaymentSource, account: PayAccount): string {
  return `bank:${source.mcId}:${acctKey(account)}`;
}

export function accountWords({ name, number, currency }: PayAccount): string {
  return `${name || number} · ${currency}`;
}

/** Leaves the currency out where the name already says it. */
export function ownAccountWords(account: PayAccount): string {
  const words = account.name.toUpperCase().split(/[^\p{L}\p{N}]+/u);
  return words.includes(account.currency.toUpperCase()) ? account.name : accountWords(account);
}

const BLOCK_WORDS: Record<PaymentSource['state'], string | null> = {
  connected: null,
  signin: 'sign in first',
  setup: 'not set up yet',
  disconnected: 'disconnected',
};

/** Why a bank cannot pay now. */
export function payBlock({ paymentTypes, state }: PaymentSource): string | null {
  return BLOCK_WORDS[state] ?? (paymentTypes.length === 0 ? 'does not send payments' : null);
}

export function pickPayBank(
  sources: readonly PaymentSource[],
  openedFrom: number,
  asked?: number | null,
  currency?: string | null,
): number {
  const wanted = sources.find(({ mcId }) => mcId === asked);
  if (wanted) return wanted.mcId;

  const isOpenedFrom = (source: PaymentSource) => source.mcId === openedFrom;
  const isConnected = (source: PaymentSource) => source.state === 'connected';
  const rank = (source: PaymentSource) => (isOpenedFrom(source) ? 2 : Number(source.primary));
  const ordered = sources.toSorted((one, other) => rank(other) - rank(one));
  const usable = ordered.filter((source) => sendsPayments(source) && source.accounts.length > 0);
  const holding = usable.filter(({ accounts }) => accounts.some((each) => each.currency === currency?.toUpperCase()));
  const chosen =
    holding.find(isConnected) ??
    holding[0] ??
    usable.find(isOpenedFrom) ??
    usable.find(isConnected) ??
    usable[0] ??
    ordered[0];
  return chosen?.mcId ?? openedFrom;
}

export function findAcct(
  accounts: readonly PayAccount[],
  draft: Partial<Pick<PaymentDraft, 'fromAccount' | 'fromAccountId' | 'currency'>>,
): PayAccount | undefined {
  const withId = (id: string) => (id ? accounts.find((account) => text(account.id) === id) : undefined);
  const byId = withId(text(draft.fromAccountId).trim());
  const number = text(draft.fromAccount).trim();
  if (byId || !number) return byId;
  const numbered = accounts.filter((account) => account.number === number);
  return (
    accounts.find((account) => acctKey(account) === number) ??
    numbered.find((account) => account.currency === draft.currency) ??
    numbered[0] ??
    withId(number)
  );
}

/** The bank of the account that a draft names, as that of a payment which came back does. */
export function bankHolding(sources: readonly PaymentSource[], draft: SheetDraft | null): number | undefined {
  return sources.find((source) => draft && sendsPayments(source) && findAcct(source.accounts, draft))?.mcId;
}

/** The account that a conversion buys into. */
export function buyingAccount(accounts: readonly PayAccount[], draft: PaymentDraft): PayAccount | undefined {
  const numbered = accounts.filter(({ number }) => number === draft.toAccount);
  return numbered.find(({ currency }) => currency === draft.buyCurrency) ?? numbered[0];
}

export function payingFrom(account: PayAccount | undefined): Pick<PaymentDraft, 'fromAccount' | 'fromAccountId'> {
  return { fromAccount: account?.number ?? '', fromAccountId: text(account?.id) || null };
}

/** What the form starts with. A recorded payment never moves to another account than its own. */
export function seedOf(accounts: readonly PayAccount[], draft: SheetDraft | null, isRecorded: boolean): SheetDraft {
  const [first] = accounts;
  if (!draft) return { type: 'sepa', ...payingFrom(first), amount: 0, currency: first?.currency ?? 'EUR' };
  const own = findAcct(accounts, draft);
  if (isRecorded) return { ...draft, fromAccountId: payingFrom(own).fromAccountId };
  return { ...draft, ...payingFrom(own ?? accounts.find(({ currency }) => currency === draft.currency) ?? first) };
}

/**
 * The currency that goes with the account chosen now. One that somebody has typed stays, and so does one in which an amount
 * stands.
 */
export function currencyWith(
  { amount, currency }: Pick<FormTexts, 'amount' | 'currency'>,
  before: PayAccount | undefined,
  chosen: PayAccount | undefined,
): string {
  const isBefores = !amount.trim() && currency === before?.currency;
  return (isBefores && chosen?.currency) || currency;
}

type PayeeField = 'uid' | 'name' | 'iban' | 'bic' | 'bank' | 'address' | 'city' | 'zip' | 'recipient';

/** With the currency's decimals and no more: "12.346" would be read back as thousands. */
function amountText({ amount, currency }: Partial<SheetDraft>): string {
  const decimals = currencyDecimals(currency);
  return amount ? roundTo(amount, decimals).toFixed(decimals) : '';
}

export type FormTexts = Record<PayeeField | 'start' | 'end' | 'amount' | 'currency' | 'reference', string>;

/** The fields that both a seed and a scanned invoice fill. */
export function textsOfDraft(draft: PaymentDraft): Partial<FormTexts> {
  return {
    name: text(draft.beneficiaryName),
    iban: text(draft.beneficiaryIban),
    bic: text(draft.beneficiaryBic),
    bank: text(draft.beneficiaryBank),
    address: oneLine(text(draft.beneficiaryAddress)),
    city: text(draft.beneficiaryCity),
    zip: text(draft.beneficiaryZip),
    amount: amountText(draft),
    currency: draft.currency || 'EUR',
    reference: text(draft.reference),
  };
}

export interface FormValues extends FormTexts {
  type: PaymentType;
  from: PayAccount | undefined;
  into: PayAccount | undefined;
  card: string;
  frequency: ScheduleFrequency;
}

const NO_ROUTE = {
  toAccount: null,
  toCardId: null,
  sellCurrency: null,
  buyCurrency: null,
  scheduleFrequency: null,
  scheduleStart: null,
  scheduleEnd: null,
};

/** The fields that only one type of payment has. */
function routeOf({ type, from, into, recipient, card, frequency, start, end }: FormValues): Partial<PaymentDraft> {
  switch (type) {
    case 'fx':
      return {
        toAccount: into?.number ?? null,
        sellCurrency: from?.currency ?? null,
        buyCurrency: into?.currency ?? null,
      };
    case 'internal':
      return { toAccount: recipient.replace(/\s/g, '') || null };
    case 'card_topup':
      return { toCardId: card || null };
    case 'standing_order':
      return { scheduleFrequency: frequency, scheduleStart: start || null, scheduleEnd: end || null };
    default:
      return {};
  }
}

function payeeOf({ name, iban, bic, bank, address, city, zip, uid }: FormValues): Partial<SheetDraft> {
  return {
    beneficiaryName: trimmedOrNull(name),
    beneficiaryIban: compactIban(iban) || null,
    beneficiaryBic: trimmedOrNull(bic.toUpperCase()),
    beneficiaryBank: trimmedOrNull(bank),
    beneficiaryAddress: trimmedOrNull(address),
    beneficiaryCity: trimmedOrNull(city),
    beneficiaryZip: trimmedOrNull(zip),
    beneficiaryTolvikUid: trimmedOrNull(uid),
  };
}

export function draftOf(values: FormValues): SheetDraft {
  const { type, from } = values;
  const currency = ((type === 'fx' && from?.currency) || values.currency).trim().toUpperCase();
  return {
    type,
    ...payingFrom(from),
    // Zero when it cannot be read.
    amount: parseTypedAmount(values.amount, currency) ?? 0,
    currency,
    reference: trimmedOrNull(values.reference),
    // The hidden fields of another type may still hold a payee, who must not stand on a payment that goes elsewhere.
    ...(paysToIban(type) && payeeOf(values)),
    ...NO_ROUTE,
    ...routeOf(values),
  };
}
