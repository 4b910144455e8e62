import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { JsonRecord } from '#shared/values';

export interface Token {
  profileIds: number[];
  /** Registered under "Manage public keys". */
  publicKeyPem: string | null;
  /** The one-time tokens that still wait for their signature. */
  challenges: Set<string>;
  mayFund: boolean;
}

export interface Balance {
  id: number;
  currency: string;
  value: number;
  iban?: string;
  /** Having a name makes it a jar. */
  name?: string;
  visible?: boolean;
}

/** One movement of the ledger, which statements and the activity feed each show in their own way. */
export interface Entry {
  id: number;
  balanceId: number;
  type: 'CARD' | 'DEPOSIT' | 'TRANSFER' | 'DIRECT_DEBIT' | 'CONVERSION';
  at: string;
  /** Negative when money leaves; with the fee. */
  amount: number;
  partner: string;
  fee?: number;
  cardLast4?: string;
  /** What a shop abroad took, as "14.00 USD". The feed gives it first. */
  charged?: string;
  /** More of a statement line's details. */
  details?: JsonRecord;
}

export interface Recipient {
  id: number;
  currency: string;
  name: string;
  details: JsonRecord;
}

export interface Quote {
  id: string;
  currency: string;
  amount: number;
  fee: number;
}

export interface Transfer {
  id: number;
  status: string;
  at: string;
  quote: Quote;
  recipient: Recipient;
  reference?: string;
  customerTransactionId: string;
}

export interface ProfileState {
  id: number;
  name: string;
  address?: JsonRecord;
  balances: Balance[];
  /** Null for a profile without the card product. */
  cards: JsonRecord[] | null;
  entries: Entry[];
  recipients: Recipient[];
  quotes: Quote[];
  transfers: Transfer[];
  /** Movement ids by idempotency key. */
  movements: Map<string, number>;
  /** The last id given out. */
  serial: number;
  /** Paid transfers stay under way until they are ended. */
  takesTime?: boolean;
}

export function refuse(
  status: ContentfulStatusCode,
  code: string,
  message: string,
  headers?: Record<string, string>,
): never {
  throw new HTTPException(status, { res: Response.json({ errors: [{ code, message }] }, { status, headers }) });
}

export function found<Value>(value: Value | null | undefined): Value {
  return value ?? refuse(404, 'NOT_FOUND', 'Not found.');
}

export function byId<Item extends { id: number | string }>(items: Item[], id: unknown): Item {
  return found(items.find((item) => String(item.id) === String(id)));
}
