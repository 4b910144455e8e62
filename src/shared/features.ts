/** The feature switches that this build knows. The service may turn on others, which are kept all the same. */
export const FEATURE_NAMES = [
  'server_view',
  'server_receipts',
  'passkeys',
  'passkey_handoff',
  'apns',
  'revolut_relay',
  'revolut_self_setup',
  'signin_methods',
  'ai_federation',
  'ai_read',
  'bank_ownership',
  'bank_logins',
  'entity_matching',
  'to_pay',
  'to_pay_mail',
  'cash_book',
  'device_sessions',
  'bank_access_share',
  'qr_pay',
  'qr_pay_public',
  'pos',
  'personal_accounts',
  'budget_v2',
  'provisioning',
  'budget_fleet',
  'invoices',
] as const;

export type FeatureName = (typeof FEATURE_NAMES)[number];

/** The switches that are on, by name. */
export type FeatureFlags = Record<string, boolean>;
