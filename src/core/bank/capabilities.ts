import { get } from '#core/store/managed-clients';
import { bankName, bankSpec, isPortalKind, PORTAL_CAPS } from '#shared/bank-kinds';
import type { PaymentType } from '#shared/payment-draft';
import type { BankCapabilities } from './records';

export const TOLVIK_PAYMENT_TYPES: readonly PaymentType[] = ['sepa', 'swift', 'internal'];

/** A managed client that is unknown, or has no kind, counts as one of the maker's portal. */
export function bankKindOf(mcId: number): string {
  return get(mcId)?.bank_kind || 'tolvik';
}

export function isPortalBank(mcId: number): boolean {
  return isPortalKind(bankKindOf(mcId));
}

export function portalCapabilities(kind: string): BankCapabilities {
  const bank = bankSpec(kind) ?? bankSpec('tolvik');
  return {
    kind,
    label: bank?.label ?? bankName(kind),
    auth: 'portal',
    ...(bank?.family === 'portal' ? bank.portalCapabilities : PORTAL_CAPS),
    paymentTypes: TOLVIK_PAYMENT_TYPES,
    paymentAuth: 'otp',
    environment: null,
    ...(bank?.beta && { beta: true }),
  };
}

/** A bank that a later version added: its ledger can be shown, and nothing more. */
export function unknownBankCapabilities(kind: string): BankCapabilities {
  return {
    kind,
    label: bankName(kind),
    auth: 'token',
    cards: false,
    cardOps: false,
    attachments: false,
    transactionDetail: false,
    holderIdentity: false,
    fundingInstructions: false,
    paymentTypes: [],
    paymentAuth: 'api',
    environment: null,
  };
}
