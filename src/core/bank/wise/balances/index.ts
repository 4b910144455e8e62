import type { WalletAccount } from '#shared/bank-records';
import { now } from '#shared/clock';
import { isFresh } from '../../api-connector/freshness';
import { isDefiniteRejection, listed } from '../../errors';
import type { FundingInstruction } from '../../records';
import type { WiseApi } from '../api';
import { profileId } from '../secrets';
import { type Balance, findBalance, fundingInstructionsOf, mapBalance, parseBalance } from './balance';

interface BalanceIndex {
  /** The visible ones, in Wise's order. */
  balances: Balance[];
  /** Why the balances are without their bank details, if they are. */
  detailsFailure?: unknown;
  at: number;
}

/** The balances of each connection's profile, cached because screens repaint far more often than they change. */
export class WiseBalances {
  readonly #balanceIndex = new Map<number, BalanceIndex>();
  readonly #api: WiseApi;

  constructor(api: WiseApi) {
    this.#api = api;
  }

  reset(mcId: number): void {
    this.#balanceIndex.delete(mcId);
  }

  /** The amounts have changed. */
  expire(mcId: number): void {
    const known = this.#balanceIndex.get(mcId);
    if (known) this.#balanceIndex.set(mcId, { ...known, at: 0 });
  }

  /** As last read, for what does not change with a balance’s amount. */
  async known(mcId: number): Promise<Balance[]> {
    return (this.#balanceIndex.get(mcId) ?? (await this.index(mcId))).balances;
  }

  async index(mcId: number, { force = false } = {}): Promise<BalanceIndex> {
    const profile = profileId(mcId);
    const cached = this.#balanceIndex.get(mcId);
    if (cached && isFresh(cached) && !force) return cached;
    const all = listed(await this.#api.get(mcId, `/v4/profiles/${profile}/balances?types=STANDARD,SAVINGS`), 'Wise');
    const { details, detailsFailure } = await this.#api
      .get(mcId, `/v1/profiles/${profile}/account-details`)
      .then((answer) => ({ details: listed(answer, 'Wise'), detailsFailure: undefined }))
      .catch((failure: unknown) => ({ details: [], detailsFailure: failure }));
    const balances = all.filter(({ visible }) => visible !== false).map((raw) => parseBalance(raw, details));
    // The ledger keeps a balance's number with each row, so one that could not be read is asked for again at the next read.
    const isComplete = !detailsFailure || isDefiniteRejection(detailsFailure);
    const index = { balances, detailsFailure, at: isComplete ? now() : 0 };
    // The profile may have been switched while Wise was answering.
    if (profileId(mcId) === profile) this.#balanceIndex.set(mcId, index);
    return index;
  }

  async fetchAccounts(mcId: number): Promise<WalletAccount[]> {
    const { balances } = await this.index(mcId, { force: true });
    const main = balances.find(({ isJar }) => !isJar);
    return balances.map((balance) => mapBalance(balance, balance === main));
  }

  async getFundingInstructions(mcId: number, accountNumber: string): Promise<FundingInstruction[]> {
    const index = await this.index(mcId).catch(() => null);
    const balance = index && findBalance(index.balances, accountNumber);
    return balance ? fundingInstructionsOf(balance) : [];
  }
}
