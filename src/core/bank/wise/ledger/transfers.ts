/** Wise's transfers and the accounts they go to. */
import { getOrCreate } from '#shared/collections';
import { type JsonRecord, record, recordOrNull, text, trimmedOrNull } from '#shared/values';
import { bankStatusOf, isDefiniteRejection, listed } from '../../errors';
import { momentsOf, type Period, type WiseApi } from '../api';
import { withoutBlanks } from '../balances/balance';

const PAGE_SIZE = 100;
/**
 * With pages of 100 this allows at most 50 requests for one list, the last of them at offset 4900.
 */
const MOST_TRANSFERS = 5000;

export const UNFUNDED_STATUS = 'incoming_payment_waiting';
export const SENT_STATUS = 'outgoing_payment_sent';
export const PENDING_TRANSFER_STATUSES = [
  UNFUNDED_STATUS,
  'incoming_payment_initiated',
  'processing',
  'funds_converted',
  'bounced_back',
];
/**
 * A payment that finds its transfer in one of these is refused with PAYMENT_DECLINED instead of
 * being funded or reported as sent.
 */
export const DEAD_TRANSFER_STATUSES = ['cancelled', 'funds_refunded', 'charged_back'];

export interface RecipientInfo {
  name: string | null;
  account: string | null;
  bic: string | null;
  country: string | null;
  reference: string | null;
}

interface TransferList {
  transfers: JsonRecord[];
  /** Of the last page, or of the failure. */
  http: number | null;
  /**
   * False when a page failed, in which case the transfers may be only the first part of the
   * period.
   */
  ok: boolean;
}

export const statusWords = (status: string) => status.replaceAll('_', ' ');
export const transferPath = (id: string) => `/v1/transfers/${encodeURIComponent(id)}`;

/**
 * Without a transfer, as when known recipients are compared for a payment, the reference is null.
 * Blank values become null too, so callers need to test for null only.
 */
export function recipientInfo(account: JsonRecord, transfer: JsonRecord = {}): RecipientInfo {
  const details = record(account.details);
  // The order of the keys is their priority: an IBAN wins over a plain account number, and a blank
  // value is passed over for the next key.
  const firstOf = (...keys: string[]) => keys.map((key) => trimmedOrNull(details[key])).find(Boolean) ?? null;
  return {
    name: text(record(account.name).fullName) || text(account.accountHolderName) || null,
    account: withoutBlanks(firstOf('IBAN', 'iban', 'accountNumber') ?? '') || null,
    bic: firstOf('BIC', 'bic', 'swiftCode'),
    country: text(account.country).toUpperCase() || null,
    reference: text(record(transfer.details).reference) || null,
  };
}

export class WiseTransfers {
  /** Each connection's transfers and recipients by their path. Each is looked up once, even when that fails. */
  readonly #lookedUp = new Map<number, Map<string, Promise<JsonRecord | null>>>();
  readonly #api: WiseApi;

  constructor(api: WiseApi) {
    this.#api = api;
  }

  #cacheOf(mcId: number) {
    return getOrCreate(this.#lookedUp, mcId, () => new Map<string, Promise<JsonRecord | null>>());
  }

  /**
   * The promise itself is kept, not its result, so callers that ask for one path at the same time
   * share a request. A failure is turned into null before it is kept, so awaiting a kept entry
   * never throws.
   */
  #lookUp(mcId: number, path: string): Promise<JsonRecord | null> {
    return getOrCreate(this.#cacheOf(mcId), path, () => this.#read(mcId, path).then(recordOrNull, () => null));
  }

  /** Old payments are not read again, so one lost answer must not leave a payee's without the account. */
  #read(mcId: number, path: string): Promise<unknown> {
    return this.#api.get(mcId, path).catch((error) => {
      // A definite refusal would only be repeated. Other failures get one second attempt, and if
      // that fails too, #lookUp makes it null.
      if (isDefiniteRejection(error)) throw error;
      return this.#api.get(mcId, path);
    });
  }

  async recipient(mcId: number, transfer: JsonRecord): Promise<RecipientInfo | null> {
    // A transfer without a target account gives an empty id, which skips the request and ends in
    // null.
    const id = text(transfer.targetAccount);
    const account = id && (await this.#lookUp(mcId, `/v2/accounts/${encodeURIComponent(id)}`));
    return account ? recipientInfo(account, transfer) : null;
  }

  async recipientForTransfer(mcId: number, transferId: string): Promise<RecipientInfo | null> {
    // After listTransfers has seen this transfer, it comes from the cache, and at most the account
    // has to be requested.
    const transfer = await this.#lookUp(mcId, transferPath(transferId));
    return transfer && this.recipient(mcId, transfer);
  }

  /** Never fails: a page that cannot be read ends the list with what came before it. */
  async listTransfers(mcId: number, profile: number, period: Period, statuses?: string[]): Promise<TransferList> {
    const [createdDateStart, createdDateEnd] = momentsOf(period);
    const filter = { profile: String(profile), createdDateStart, createdDateEnd, limit: String(PAGE_SIZE) };
    // Kept outside the try, so that the catch can still return the pages gathered before the
    // failure.
    const list: TransferList = { transfers: [], http: null, ok: true };
    try {
      for (let offset = 0; offset < MOST_TRANSFERS; offset += PAGE_SIZE) {
        const query = new URLSearchParams({ ...filter, offset: String(offset) });
        if (statuses) query.set('status', statuses.join(','));
        const { status, body } = await this.#api.getWithStatus(mcId, `/v1/transfers?${query}`);
        const page = listed(body, 'Wise');
        // Rows of the list are stored under the path that a single lookup would use. This replaces
        // an earlier entry, also a null left by a failed lookup.
        for (const transfer of page)
          this.#cacheOf(mcId).set(transferPath(text(transfer.id)), Promise.resolve(transfer));
        list.transfers.push(...page);
        list.http = status;
        // A short page is the last one. Exactly 200 transfers take three requests, since only the
        // empty third page shows the end.
        if (page.length < PAGE_SIZE) break;
      }
      return list;
    } catch (error) {
      return { ...list, http: bankStatusOf(error), ok: false };
    }
  }
}
