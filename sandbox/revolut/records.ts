/** What Revolut keeps of a business, mostly under the names that its API answers with. */
import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { JsonRecord } from '#shared/values';

export interface Pocket {
  id: string;
  name: string;
  currency: string;
  balance: number;
  state: 'active' | 'inactive';
  created_at: string;
  /** Answered apart, as the bank details. */
  iban: string;
}

export interface Card {
  id: string;
  label?: string;
  last_digits: string;
  state: string;
  expiry: string;
  virtual: boolean;
  holder_id?: string;
  accounts: string[];
}

export interface Counterparty {
  id: string;
  name: string;
  state: 'created' | 'deleted';
  created_at: string;
  accounts: { id: string; iban: string; bic?: string; bank_country: string; address?: unknown }[];
}

export interface Leg {
  account_id: string;
  amount: number;
  currency: string;
  description?: string;
  fee?: number;
  bill_amount?: number;
  bill_currency?: string;
  counterparty?: { id: string; account_id: string; account_type: 'external' };
}

export interface Transaction {
  id: string;
  type: string;
  state: string;
  created_at: string;
  completed_at?: string;
  reason_code?: string;
  reference?: string;
  request_id?: string;
  card?: { id: string; card_number: string };
  merchant?: { name: string; city?: string; country?: string; category_code?: string };
  legs: Leg[];
}

export interface Order {
  account_id: string;
  receiver: { counterparty_id: string; account_id: string };
  amount: number;
  currency: string;
  reference?: string;
}

export interface Draft {
  id: string;
  title: string;
  payments: (Order & { state: string; reason?: string })[];
}

/** A certificate that the business has added, and the access given to it. */
export interface Client {
  id: string;
  certificatePem: string;
  redirectUri: string;
  code: { value: string; expiresAt: number } | null;
  refreshToken: string | null;
  access: { token: string; expiresAt: number } | null;
}

export interface BusinessState {
  name: string;
  address: JsonRecord;
  clients: Client[];
  pockets: Pocket[];
  /** Null for a consent that does not include cards. */
  cards: Card[] | null;
  team: { id: string; first_name: string; last_name: string }[];
  counterparties: Counterparty[];
  transactions: Transaction[];
  drafts: Draft[];
  /** Payments stay pending until they are ended. */
  takesTime?: boolean;
}

/** Ends the request with Revolut's error answer. */
export function refuse(status: ContentfulStatusCode, code: number, message: string, params?: JsonRecord): never {
  throw new HTTPException(status, { res: Response.json({ message, code, params }, { status }) });
}
