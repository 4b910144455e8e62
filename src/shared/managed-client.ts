/** Open sales invoices by how soon they are due. */
export interface InvoiceCounts {
  overdue: number;
  due_today: number;
  due_soon: number;
  upcoming: number;
  total_open: number;
}

/** One company's connection to one bank. Managed clients that share a `tolvik_uid` are one company. */
export interface ManagedClient {
  id: number;
  label: string;
  color: string | null;
  crm_base_url: string;
  crm_email: string;
  bank_url: string;
  /** Possibly a kind that this version's catalogue does not know. */
  bank_kind: string;
  /** The network service's id of this bank connection. */
  connection_uid: string | null;
  /** The name of this bank's web-session partition, fixed when it is added. */
  bank_partition: string;
  legal_name: string | null;
  registration_number: string | null;
  vat_number: string | null;
  /** The company uid as stored. Compare it through `companyUidOf`. */
  tolvik_uid: string | null;
  vat_country: string | null;
  crm_logged_in: boolean;
  last_sync_at: string | null;
  /** Zero except in the roster. */
  counts: InvoiceCounts;
  total_open_amount: number;
}

/** A managed client as the pages get it: with its invoice counts and its company's primary. */
export interface RosterEntry extends ManagedClient {
  entity_primary_id: number;
}

/** A company uid as it is compared: trimmed and in lower case. Null when there is none. */
export function normalizeCompanyUid(uid: string | null | undefined): string | null {
  return uid?.trim().toLowerCase() || null;
}

export function companyUidOf(client: Pick<ManagedClient, 'tolvik_uid'> | null | undefined): string | null {
  return normalizeCompanyUid(client?.tolvik_uid);
}

/** The facts that every bank of a company shares. */
export const COMPANY_FIELDS = ['legal_name', 'registration_number', 'vat_number', 'vat_country'] as const;

/** A bank's own settings that travel in the vault, under its connection uid. */
export const BANK_SETTINGS = [
  'wallet_layout',
  'lanternwick_funding',
  'lanternwick_profile',
  'lanternwick_balances',
  'attachments_parsed',
];
