/*
 * Implements the parts of a bank connector that do not depend on the bank, on top of reads that
 * subclasses supply. Accounts are read live and kept, with the last copy as the fallback when the
 * read fails. Each listing of transactions reads a whole window from the bank, sorts it, filters
 * it and only then cuts out a page. The history sync instead stores its rows in the ledger, where
 * the detail lookup finds them. How far back a sync reaches depends on the stored sync state and
 * on days that still wait for a change.
 */
import { signals } from '#core/base/signals';
import {
  firstUnsettledDay,
  getSyncState,
  noteUnreadHistory,
  setSyncState,
  unsettledSince,
} from '#core/ledger/history-state';
import { firstFeeBeside } from '#core/ledger/past-balances';
import { rereadFrom } from '#core/ledger/repairs/reread';
import { movementsRead } from '#core/ledger/settled-balances';
import { countStored, getStoredOne } from '#core/ledger/transaction-lists';
import { upsertTransactions } from '#core/ledger/transactions';
import { keepStableNumbers, oneMainAccount } from '#core/ledger/wallet-identity';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { firstReturnableDay, followRead } from '#core/payments/settle';
import { SingleFlights } from '#shared/async';
import type { BankKind } from '#shared/bank-kinds';
import type {
  BankDocument,
  BankMoney,
  BankTransaction,
  TransactionPage,
  WalletAccount,
  WalletCard,
} from '#shared/bank-records';
import { nowIso } from '#shared/clock';
import { addDays, addMonths, startOfMonth, utcDay } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { isPresent } from '#shared/values';
import { type BankConnector, indicativeQuote } from '../connector';
import { notSupported, WebbankError } from '../errors';
import { extractHolderIdentity } from '../holder-identity';
import { keepAccounts } from '../keep-accounts';
import { copyOrThrow, readCache, recordError } from '../read-cache';
import type * as Bank from '../records';
import type { RequestChain } from './request-chain';
import { cardIdOf, compareTxnDesc, daysAgo, untoldBank } from './rows';

/** Before the running one. A company's first budget, often made on the same day, looks at twelve whole months. */
const FIRST_SYNC_MONTHS = 12;
/** Banks still change recent rows, so each sync reads some days again. */
const RESYNC_OVERLAP_DAYS = 14;
/**
 * Both ends of a window are included, so 89 days back and today make 90 days.
 */
const LIVE_WINDOW_DAYS = 89;
const PAGE_SIZE = 100;

/** The base of every API bank's connector, which then supplies only what is particular to its bank. */
export abstract class ApiConnector implements BankConnector {
  abstract readonly kind: BankKind;
  protected abstract readonly chain: RequestChain;
  readonly #syncInFlight = new SingleFlights<number, Bank.HistorySync>();
  /** The day on which each client's payments were last read again, since a returned one may only change its old row. */
  readonly #lookedBack = new Map<number, string>();

  abstract capabilities(mcId: number): Promise<Bank.BankCapabilities>;
  abstract status(mcId: number): Promise<Bank.ConnectorStatus>;
  abstract configure(mcId: number, input: Bank.ConnectorInput): Promise<Bank.ConnectorStatus>;
  abstract authorize(mcId: number): Promise<Bank.ConnectorStatus>;
  abstract forget(mcId: number): Promise<void>;
  abstract isLoggedIn(mcId: number): Promise<boolean>;
  abstract sessionInfo(mcId: number): Promise<Bank.PortalSessionInfo>;
  abstract ping(mcId: number): Promise<boolean>;
  abstract logout(mcId: number): Promise<void>;
  abstract getProfile(mcId: number): Promise<unknown>;
  abstract getFundingInstructions(mcId: number, accountNumber: string): Promise<Bank.FundingInstruction[]>;
  abstract submitPayment(mcId: number, order: Bank.PaymentOrder): Promise<Bank.PaymentSubmitResult>;
  abstract tracePayment(mcId: number, payment: Bank.PaymentInDoubt): Promise<Bank.PaymentTrace>;
  /**
   * Must throw when the bank cannot be read: `getAccounts` falls back to a copy only on an error,
   * while an empty list would pass as the bank's answer.
   */
  protected abstract fetchAccounts(mcId: number): Promise<WalletAccount[]>;
  /** The rows between two days, both included. */
  protected abstract fetchTransactions(mcId: number, from: string, to: string): Promise<BankTransaction[]>;

  /** Whether the last read of transactions lacked some that may be there another time. */
  protected wasCutShort(_mcId: number): boolean {
    // `syncHistory` asks this straight after its fetch. Answering true keeps the sync state from
    // being set, so that the next sync covers the same days again.
    return false;
  }

  async getHolderIdentity(mcId: number): Promise<Bank.HolderIdentity> {
    return extractHolderIdentity(await this.getProfile(mcId));
  }

  async listProfiles(_mcId: number): Promise<Bank.BankProfile[]> {
    return [];
  }

  async useProfile(_mcId: number, _profileId: string): Promise<Bank.ConnectorStatus> {
    throw new WebbankError('This bank has a single profile.', 400, 'CONFIG');
  }

  async generateCertificate(_mcId: number, _options: Bank.CertificateOptions): Promise<Bank.BankCertificate> {
    throw notSupported('Certificate generation');
  }

  async getAccounts(mcId: number): Promise<WalletAccount[]> {
    try {
      const fresh = keepStableNumbers(await this.fetchAccounts(mcId), loadWalletAccounts(mcId) ?? []);
      // Stamped once the bank has answered, and the same for each account of this read. Balances
      // later show it as the time of their figures.
      const readAt = nowIso();
      return keepAccounts(
        mcId,
        oneMainAccount(fresh, this.kind).map((account) => ({ ...account, readAt })),
      );
    } catch (error) {
      // The failure is noted even when a copy can be answered. The copy in the read cache goes
      // before the stored wallet.
      recordError(mcId, error);
      return copyOrThrow(mcId, error, readCache().accountsByClient.find(mcId) ?? loadWalletAccounts(mcId));
    }
  }

  async getCards(_mcId: number): Promise<WalletCard[]> {
    return [];
  }

  async getCardBalance(_mcId: number, _cardId: Bank.BankId): Promise<BankMoney | null> {
    return null;
  }

  /** Each card's last four digits by its id. Empty for a bank that shows no cards. */
  protected async cardIndex(_mcId: number): Promise<Map<string, string>> {
    // With no index, `getCardTransactions` cannot tell an unknown card, so it matches by id or by
    // four digits and does not refuse.
    return new Map();
  }

  async getCardTransactions(mcId: number, cardId: Bank.BankId, params?: Bank.ListParams): Promise<TransactionPage> {
    const want = String(cardId);
    const index = await this.cardIndex(mcId);
    // An id of exactly four digits that the index lacks is itself taken as the last four. Given an
    // index of c1 to 1234, "c1" yields 1234, "5678" stays 5678, and "c9" yields null and is
    // refused below.
    const last4 = index.get(want) ?? (/^\d{4}$/.test(want) ? want : null);
    if (index.size > 0 && last4 === null) throw notSupported('Card transactions');
    const rows = await this.liveWindow(mcId, params);
    return this.page(
      rows.filter((row) => cardIdOf(row) === want || (last4 && row.cardLast4 === last4)),
      params,
    );
  }

  /** The rows of a period, newest first. */
  protected async liveWindow(mcId: number, params: Bank.ListParams = {}): Promise<BankTransaction[]> {
    // An empty string counts as no date here, as it does for the end of the period.
    const from = params.periodFrom || daysAgo(LIVE_WINDOW_DAYS);
    const rows = await this.fetchTransactions(mcId, from, params.periodTo || utcDay());
    return rows.toSorted(compareTxnDesc);
  }

  protected page(rows: BankTransaction[], params: Bank.ListParams = {}): TransactionPage {
    const limit = Math.max(1, params.limit ?? PAGE_SIZE);
    const page = Math.max(1, params.page ?? 1);
    // Page 2 with a limit of 100 takes the rows at 100 to 199. A page past the end is empty, while
    // the totals still count all the rows given.
    const transfers = rows.slice((page - 1) * limit, page * limit);
    return { transfers, records: rows.length, total: rows.length, page, limit };
  }

  async getTransactions(mcId: number, params?: Bank.ListParams): Promise<TransactionPage> {
    // Paging happens here and not at the bank, so each further page reads the whole window again.
    return this.page(await this.liveWindow(mcId, params), params);
  }

  getCombinedTransactions(mcId: number, params?: Bank.ListParams): Promise<TransactionPage> {
    return this.getTransactions(mcId, params);
  }

  async getAccountTransactions(
    mcId: number,
    accountNumber: string,
    params?: Bank.ListParams,
  ): Promise<TransactionPage> {
    const rows = await this.liveWindow(mcId, params);
    return this.page(
      rows.filter((row) => belongsTo(row, accountNumber.trim())),
      params,
    );
  }

  getAllTransactions(mcId: number, params?: Bank.ListParams): Promise<BankTransaction[]> {
    return this.liveWindow(mcId, params);
  }

  syncHistory(mcId: number): Promise<Bank.HistorySync> {
    return this.#syncInFlight.run(mcId, async () => {
      const today = utcDay();
      // The map lives in memory, so the first sync after a start looks back again.
      const from = firstDayToSync(mcId, { looksBack: this.#lookedBack.get(mcId) !== today });
      const read = await this.fetchTransactions(mcId, from, today);
      upsertTransactions(mcId, read);
      followRead(mcId, read);
      // Set only after the rows are stored: a sync that fails earlier leaves the day open, and the
      // next one looks back again.
      this.#lookedBack.set(mcId, today);
      const count = countStored(mcId);
      // The next sync starts where the last one ended, and would never come back for what this one lacked.
      if (!this.wasCutShort(mcId)) {
        setSyncState(mcId, count);
        noteUnreadHistory(mcId, null);
        movementsRead(mcId);
      } else if (getSyncState(mcId).syncedAt === null) {
        // Nobody takes today for over, whatever is lacking.
        noteUnreadHistory(mcId, { page: 1, lacks: { from: '', until: addDays(today, -1) } });
      }
      // Sent after a read that was cut short too, as its rows are stored all the same.
      signals().historySynced(mcId);
      return { count };
    });
  }

  async getTransactionDetail(mcId: number, transferId: Bank.BankId): Promise<BankTransaction> {
    // Looks in the ledger alone, so a row seen in a live listing is not found until a sync has
    // stored it.
    const stored = getStoredOne(mcId, String(transferId));
    if (!stored) throw new WebbankError('Transaction not found in the local history — sync first.', 404, 'NOT_FOUND');
    return stored;
  }

  async getTransferAttachments(_mcId: number, _transferId: Bank.BankId): Promise<BankDocument[]> {
    return [];
  }

  async downloadAttachment(_mcId: number, _attachmentId: Bank.BankId): Promise<Bank.AttachmentDownload> {
    throw notSupported('Bank attachments');
  }

  async lookupBeneficiaryBank(_mcId: number, iban: string): Promise<Bank.BeneficiaryBankInfo> {
    // Derived from the country letters of the IBAN, without asking the bank.
    return untoldBank(iban);
  }

  async lookupInternalRecipient(_mcId: number, _fromAccount: string, _number: string): Promise<Bank.InternalRecipient> {
    return { found: false, currency: null };
  }

  async getPaymentQuote(_mcId: number, draft: PaymentDraft): Promise<Bank.PaymentQuote> {
    return indicativeQuote(draft);
  }

  async resendPaymentChallenge(_mcId: number, _action: string, _channel?: string): Promise<Bank.BankChallenge> {
    throw notSupported('Payment one-time codes');
  }
}

function belongsTo({ accountName, walletLabel }: BankTransaction, accountNumber: string): boolean {
  // Every string starts with the empty one, so a blank number would otherwise match each row that
  // has a name or label.
  return accountNumber !== '' && [accountName, walletLabel].some((name) => name?.startsWith(accountNumber));
}

function firstDayToSync(mcId: number, { looksBack }: { looksBack: boolean }): string {
  const { syncedAt } = getSyncState(mcId);
  // Counted from the first of the running month: on 20 March it is 1 March of the year before.
  const earliest = addMonths(startOfMonth(utcDay()), -FIRST_SYNC_MONTHS);
  // After a sync on 18 March the usual start is 4 March. A client without a complete sync starts
  // at `earliest`.
  const usual = syncedAt ? addDays(syncedAt, -RESYNC_OVERLAP_DAYS) : earliest;
  // Over a winter nobody may read the bank, which has settled all that since.
  const unsettled = unsettledSince(syncedAt ?? utcDay());
  const waiting = [
    rereadFrom(mcId, earliest),
    firstUnsettledDay(mcId, unsettled, usual),
    // Once a day is enough: a bank may never list some of them again, such as those of a closed account.
    ...(looksBack ? [firstReturnableDay(mcId, unsettled), firstFeeBeside(mcId, earliest)] : []),
  ];
  // Days written year first sort as text in order of time, so the earliest wins. As `usual` is
  // among them, a waiting day can only move the start back: with 4 March as usual, one of 10
  // February makes the sync begin there, and one of 9 March changes nothing.
  return [usual, ...waiting.filter(isPresent)].sort()[0] ?? usual;
}
