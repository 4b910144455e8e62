/*
 * Gathers the portal's functions into the one object through which the rest of the program talks
 * to a bank. It keeps no state: nearly every call is handed straight on with the `mcId` that picks
 * the connection. Steps that belong to banks with an API, such as configuring or making a
 * certificate, are refused or answered with nothing. A caller should therefore look at the
 * capabilities before offering them.
 */
import { bankKindOf, portalCapabilities } from '../capabilities';
import { type BankConnector, indicativeQuote } from '../connector';
import { notSupported } from '../errors';
import * as accounts from './accounts';
import { downloadAttachment, getTransferAttachments } from './attachments';
import { lookupForForm, lookupInternalRecipient } from './beneficiaries';
import * as history from './history';
import { logoutFromBank } from './login';
import { resendPaymentChallenge, submitPayment, tracePayment } from './payments';
import { pingSession } from './session';
import { getSessionInfo, isLoggedIn } from './token';

const NOT_AN_API_BANK = 'This account is not an API bank.';

/** The maker's portal and the partner's, which is the same portal at its own address. */
export function portalConnector(): BankConnector {
  return {
    // The kind is looked up anew at each call, so one connector serves both portals.
    capabilities: async (mcId) => portalCapabilities(bankKindOf(mcId)),
    // A portal needs no setup, so it counts as configured from the start, and only the login
    // decides whether it is connected.
    status: async (mcId) => ({
      kind: bankKindOf(mcId),
      configured: true,
      connected: await isLoggedIn(mcId),
      environment: null,
      detail: null,
      expiresAt: null,
    }),
    // Refusals come as rejected promises and not as throws, so a caller handles them like a
    // failure of the bank.
    configure: () => Promise.reject(notSupported('API configuration')),
    authorize: () => Promise.reject(notSupported('API authorisation')),
    // A portal has no credentials here besides its session.
    forget: () => Promise.resolve(),
    // Listing answers an empty list instead of failing, while choosing a profile is refused.
    listProfiles: async () => [],
    useProfile: () => Promise.reject(new Error(NOT_AN_API_BANK)),
    generateCertificate: () => Promise.reject(new Error(NOT_AN_API_BANK)),

    isLoggedIn,
    sessionInfo: getSessionInfo,
    ping: pingSession,
    logout: logoutFromBank,

    getProfile: accounts.getProfile,
    getHolderIdentity: accounts.getHolderIdentity,
    getAccounts: accounts.getAccounts,
    getFundingInstructions: accounts.getFundingInstructions,
    getCards: accounts.getCards,
    getCardBalance: accounts.getCardBalance,

    getTransactions: history.getTransactions,
    getAccountTransactions: history.getAccountTransactions,
    getCardTransactions: history.getCardTransactions,
    getAllTransactions: history.getAllTransactions,
    getCombinedTransactions: history.getCombinedTransactions,
    syncHistory: history.syncBankHistory,
    getTransactionDetail: history.getTransactionDetail,
    getTransferAttachments,
    downloadAttachment,

    lookupBeneficiaryBank: lookupForForm,
    lookupInternalRecipient,
    // The quote is worked out from the draft alone; the connection plays no part in it.
    getPaymentQuote: async (_mcId, draft) => indicativeQuote(draft),
    submitPayment,
    tracePayment,
    resendPaymentChallenge,
  };
}
