/** The settings a person can change. */
export interface Settings {
  poll_interval_active_sec: number;
  poll_interval_background_sec: number;
  /** When the morning summary is shown. */
  digest_hour: number;
  digest_minute: number;
  /** Hours (0 to 23) between which notifications keep quiet. Equal hours mean no quiet hours. */
  quiet_hours_start: number;
  quiet_hours_end: number;
  muted_managed_client_ids: number[];
  payments_enabled: boolean;
  /** Background reading of documents, for companies without a choice of their own. */
  reader_auto: boolean;
  /** 0 means no cap. */
  reader_monthly_cap_usd: number;
  /** Each company's own choice, keyed `uid:<company uid>`, or `mc:<id>` for a company without a uid. */
  reader_auto_companies: Record<string, boolean>;
  notify_payments: boolean;
  notify_missing_docs: boolean;
  notify_digest: boolean;
}

export const DEFAULT_SETTINGS: Readonly<Settings> = {
  poll_interval_active_sec: 300,
  poll_interval_background_sec: 1800,
  digest_hour: 9,
  digest_minute: 0,
  quiet_hours_start: 22,
  quiet_hours_end: 7,
  muted_managed_client_ids: [],
  payments_enabled: true,
  reader_auto: true,
  reader_monthly_cap_usd: 100,
  reader_auto_companies: {},
  notify_payments: true,
  notify_missing_docs: true,
  notify_digest: true,
};

export type WalletSort = 'amount_desc' | 'amount_asc' | 'name_asc' | 'manual';

/** How the pages order one bank's accounts and cards. */
export interface WalletLayout {
  sort: WalletSort;
  manual_order_accounts: string[];
  manual_order_cards: string[];
}

export const DEFAULT_WALLET_LAYOUT: Readonly<WalletLayout> = {
  sort: 'amount_desc',
  manual_order_accounts: [],
  manual_order_cards: [],
};
