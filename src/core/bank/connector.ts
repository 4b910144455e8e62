/** What the router needs of a bank, whatever its kind. */
import type {
  BankDocument,
  BankMoney,
  BankTransaction,
  TransactionPage,
  WalletAccount,
  WalletCard,
} from '#shared/bank-records';
import type { PaymentDraft } from '#shared/payment-draft';
import type * as Bank from './records';

export interface BankConnector {
  capabilities(mcId: number): Promise<Bank.BankCapabilities>;
  status(mcId: number): Promise<Bank.ConnectorStatus>;
  configure(mcId: number, input: Bank.ConnectorInput): Promise<Bank.ConnectorStatus>;
  authorize(mcId: number): Promise<Bank.ConnectorStatus>;
  forget(mcId: number): Promise<void>;
  listProfiles(mcId: number): Promise<Bank.BankProfile[]>;
  useProfile(mcId: number, profileId: string): Promise<Bank.ConnectorStatus>;
  generateCertificate(mcId: number, options: Bank.CertificateOptions): Promise<Bank.BankCertificate>;

  isLoggedIn(mcId: number): Promise<boolean>;
  sessionInfo(mcId: number): Promise<Bank.PortalSessionInfo>;
  ping(mcId: number): Promise<boolean>;
  logout(mcId: number): Promise<void>;

  /** The holder's record as the bank keeps it. */
  getProfile(mcId: number): Promise<unknown>;
  getHolderIdentity(mcId: number): Promise<Bank.HolderIdentity>;
  /** With `strict`, a portal session that has ended fails the read in place of answering a copy. */
  getAccounts(mcId: number, options?: { strict?: boolean }): Promise<WalletAccount[]>;
  getFundingInstructions(mcId: number, accountNumber: string): Promise<Bank.FundingInstruction[]>;
  getCards(mcId: number): Promise<WalletCard[]>;
  getCardBalance(mcId: number, cardId: Bank.BankId): Promise<BankMoney | null>;

  getTransactions(mcId: number, params?: Bank.ListParams): Promise<TransactionPage>;
  getAccountTransactions(mcId: number, accountNumber: string, params?: Bank.ListParams): Promise<TransactionPage>;
  getCardTransactions(mcId: number, cardId: Bank.BankId, params?: Bank.ListParams): Promise<TransactionPage>;
  getAllTransactions(mcId: number, params?: Bank.ListParams): Promise<BankTransaction[]>;
  getCombinedTransactions(mcId: number, params?: Bank.ListParams): Promise<TransactionPage>;
  syncHistory(mcId: number, options?: Bank.SyncOptions): Promise<Bank.HistorySync>;
  getTransactionDetail(mcId: number, transferId: Bank.BankId): Promise<BankTransaction>;
  getTransferAttachments(mcId: number, transferId: Bank.BankId): Promise<BankDocument[]>;
  downloadAttachment(mcId: number, attachmentId: Bank.BankId): Promise<Bank.AttachmentDownload>;

  lookupBeneficiaryBank(mcId: number, iban: string): Promise<Bank.BeneficiaryBankInfo>;
  lookupInternalRecipient(mcId: number, fromAccount: string, number: string): Promise<Bank.InternalRecipient>;
  getPaymentQuote(mcId: number, draft: PaymentDraft): Promise<Bank.PaymentQuote>;
  submitPayment(mcId: number, order: Bank.PaymentOrder): Promise<Bank.PaymentSubmitResult>;
  /** Asks the bank itself, never a copy, and fails when it cannot be asked. */
  tracePayment(mcId: number, payment: Bank.PaymentInDoubt): Promise<Bank.PaymentTrace>;
  resendPaymentChallenge(mcId: number, action: string, channel?: string): Promise<Bank.BankChallenge>;
  /** The id that a payment's transaction has in the ledger, where that is not the bank's id of the transfer. */
  ledgerIdOf?(mcId: number, draft: PaymentDraft, transferId: string): Promise<string>;
  checkWaitingPayment?(mcId: number, ref: string, hints: Bank.WaitingPaymentHints): Promise<Bank.WaitingPaymentCheck>;
  cancelWaitingPayment?(mcId: number, ref: string): Promise<void>;
}

/** The quote of a bank that names no price before the payment is sent. */
export function indicativeQuote(draft: PaymentDraft): Bank.PaymentQuote {
  return {
    fee: null,
    feeCurrency: null,
    rate: null,
    receiveAmount: null,
    receiveCurrency: draft.type === 'fx' ? (draft.buyCurrency ?? null) : null,
    quoteId: null,
    expiresAt: null,
    indicative: true,
  };
}
