/*
 * Holds the rules behind the card actions that need neither a page nor a bank call: which id to
 * use, how long a token lasts, what input is refused and which accounts can be linked. Bank
 * details pass through one function that fills gaps and formats them for a sheet. Only the token
 * store keeps state, in a map private to each store.
 */
import type { CardDetails } from '#core/bank/portal/cards';
import type { BankId } from '#core/bank/records';
import type { WalletAccount, WalletCard } from '#shared/bank-records';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import type { CardReveal } from '../../state';

const TOKEN_TTL_MS = 3 * MINUTE_MS;
const DEFAULT_SHOWN_SECONDS = 30;

export type RevealedDetails = Omit<CardReveal, 'until'>;

/** The bank reveals a card's secrets under one id and manages the card under another. */
export function cardIdFor(card: Pick<WalletCard, 'id' | 'uuid'>, purpose: 'data' | 'admin'): BankId {
  // An empty or missing uuid falls back to the plain id.
  return purpose === 'data' ? card.id : card.uuid || card.id;
}

/** Verification tokens, each good for three minutes after its last use. They never leave the page's memory. */
export function verificationTokens() {
  const held = new Map<string, { token: string; expiresAt: number }>();
  return {
    // Looking a token up does not extend its life. Only remembering it again does.
    find(key: string, at = now()): string | null {
      const entry = held.get(key);
      return entry && entry.expiresAt >= at ? entry.token : null;
    },
    remember: (key: string, token: string, at = now()) => void held.set(key, { token, expiresAt: at + TOKEN_TTL_MS }),
    forget: (key: string) => void held.delete(key),
  };
}

export function hasNoChannel(failure: string): boolean {
  return /no delivery channel|2fa may need to be enabled/i.test(failure);
}

export function fmtExpiry(written: string | null | undefined): string {
  if (!written) return '— /—';
  const iso = /^(?<year>\d{4})-(?<month>\d{1,2})-\d{1,2}/;
  const dayFirst = /^\d{1,2}[./-](?<month>\d{1,2})[./-](?<year>\d{2,4})$/;
  // "5.3.2028" fits the day-first form and gives "03/28". "09/31" fits neither, so it comes back
  // as written.
  const { month, year } = (iso.exec(written) ?? dayFirst.exec(written))?.groups ?? {};
  return month && year ? `${month.padStart(2, '0')}/${year.slice(-2)}` : written;
}

export function revealedDetails(details: Omit<CardDetails, 'raw'>): RevealedDetails {
  const pan = details.pan.replace(/\s/g, '');
  // A missing, zero or negative time ends up as the default below, so a sheet never starts already
  // expired.
  const seconds = details.autoCloseSeconds ?? 0;
  return {
    pan,
    panGrouped: pan.replace(/(.{4})(?=.)/g, '$1 '),
    expiry: fmtExpiry(details.expirationDate),
    cvc: details.cvc,
    cardholder: details.cardholder,
    seconds: seconds > 0 ? seconds : DEFAULT_SHOWN_SECONDS,
  };
}

export function pinObjection(pin: string, repeated: string): string | null {
  // The PIN stays text, so leading zeros count as digits. Length is judged before the repeat.
  if (!/^\d{4,6}$/.test(pin)) return 'PIN must be 4–6 digits';
  return pin === repeated ? null : 'PINs do not match';
}

/** A card that lists no currencies takes any. */
export function linkCandidates<Account extends Pick<WalletAccount, 'id' | 'currency'>>(
  accounts: readonly Account[],
  linked: readonly { id: BankId }[],
  currencies: readonly string[],
): Account[] {
  // Ids are compared as text, since 7 from one list and "7" from another mean the same account.
  const linkedIds = new Set(linked.map(({ id }) => String(id)));
  const isAllowed = (currency: string) => currencies.length === 0 || currencies.includes(currency);
  return accounts.filter(({ id, currency }) => !linkedIds.has(String(id)) && isAllowed(currency));
}
