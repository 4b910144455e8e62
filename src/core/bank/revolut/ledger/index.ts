/** The reading side of Revolut. Accounts and cards are cached, because screens repaint far more often than it may be asked. */
import { log } from '#core/base/log';
import type { BankTransaction, WalletAccount, WalletCard } from '#shared/bank-records';
import { now } from '#shared/clock';
import { DAY_MS, dayStart } from '#shared/days';
import { isKeyOf, text } from '#shared/values';
import { isFresh } from '../../api-connector/freshness';
import { listed, WebbankError } from '../../errors';
import type { FundingInstruction } from '../../records';
import { relayIpv4, relayOn } from '../../relay';
import type { RevolutApi } from '../api';
import { revolutSecrets } from '../secrets';
import { type Card, parseAccount, parseBankDetails, parseCard, parseCounterparty, teamMemberName } from './answers';
import { mapRevolutCard } from './cards';
import { type AccountIndex, fundingInstructionsOf, pocketNumbers, walletAccountsOf } from './pockets';
import { type CounterpartyIndex, mapRevolutTransaction, readTransactions } from './transactions';

const PAGE = 1000;
const MOST_COUNTERPARTY_PAGES = 20;

/** Why there are no cards, by the status of the refusal. */
const CARD_NOTES = { 403: 'this consent does not include cards', 404: 'no cards on this business' } as const;

/** Revolut's word that there is nothing to read. After any other failure the same read may succeed. */
function isRefused(error: unknown): boolean {
  return error instanceof WebbankError && [403, 404].includes(error.status);
}

interface CardEntry {
  cards: Card[];
  /** Display names by team member. */
  holders: Map<string, string | null>;
  at: number;
}

interface RevolutProfile {
  profileId: string;
  companyName?: string;
  address?: string;
  bank: 'Revolut';
}

function noCounterparties(): CounterpartyIndex {
  return { byAccountId: new Map(), byCounterpartyId: new Map() };
}

export class RevolutLedger {
  /** Why a connection shows no cards. */
  readonly cardsBlocked = new Map<number, string>();
  readonly #accountIndex = new Map<number, AccountIndex>();
  readonly #cardCache = new Map<number, CardEntry>();
  readonly #api: RevolutApi;

  constructor(api: RevolutApi) {
    this.#api = api;
  }

  dropCaches(mcId: number): void {
    for (const cache of [this.#accountIndex, this.#cardCache, this.cardsBlocked]) cache.delete(mcId);
  }

  async #list(mcId: number, path: string) {
    return listed(await this.#api.get(mcId, path), 'Revolut');
  }

  /** With `strict`, bank details that cannot be read fail the call in place of leaving a pocket without its number. */
  async index(mcId: number, { force = false, strict = false } = {}): Promise<AccountIndex> {
    const cached = this.#accountIndex.get(mcId);
    if (cached && isFresh(cached) && !force) return cached;
    const accounts = (await this.#list(mcId, '/accounts')).filter(({ state }) => state === 'active').map(parseAccount);
    const details = new Map(cached?.details);
    for (const { id } of accounts.filter((account) => !details.has(account.id))) {
      try {
        const entries = await this.#list(mcId, `/accounts/${encodeURIComponent(id)}/bank-details`);
        details.set(id, entries.map(parseBankDetails));
      } catch (error) {
        if (strict) throw error;
        if (isRefused(error)) details.set(id, []);
      }
    }
    const byId = new Map(accounts.map((account) => [account.id, account]));
    const isComplete = accounts.every(({ id }) => details.has(id));
    // The ledger keeps a pocket's number with each row, so a number that is missing is asked for again at the next read.
    const index = { byId, numbers: pocketNumbers(accounts, details), details, at: isComplete ? now() : 0 };
    this.#accountIndex.set(mcId, index);
    return index;
  }

  async fetchAccounts(mcId: number): Promise<WalletAccount[]> {
    return walletAccountsOf(await this.index(mcId, { force: true }));
  }

  /** Revolut has no record of the holder; the beneficiary of its bank details stands in. */
  async getProfile(mcId: number): Promise<RevolutProfile> {
    const [first] = [...(await this.index(mcId)).details.values()].flat();
    return {
      profileId: revolutSecrets(mcId)?.revolut.clientId || 'revolut',
      companyName: first?.beneficiary ?? undefined,
      address: first?.address ?? undefined,
      bank: 'Revolut',
    };
  }

  getFundingInstructions(mcId: number, accountNumber: string): Promise<FundingInstruction[]> {
    return this.index(mcId).then(
      (index) => fundingInstructionsOf(index, accountNumber.trim()),
      () => [],
    );
  }

  async #readCards(mcId: number): Promise<Card[]> {
    try {
      return (await this.#list(mcId, '/cards?limit=100')).map(parseCard).filter(({ state }) => state !== 'terminated');
    } catch (error) {
      if (!(error instanceof WebbankError && isKeyOf(error.status, CARD_NOTES))) throw error;
      this.cardsBlocked.set(mcId, CARD_NOTES[error.status]);
      return [];
    }
  }

  async #cards(mcId: number): Promise<CardEntry> {
    const cached = this.#cardCache.get(mcId);
    if (cached && isFresh(cached)) return cached;
    const cards = await this.#readCards(mcId);
    const hasHolders = cards.some(({ holderId }) => holderId);
    const team = hasHolders ? await this.#list(mcId, '/team-members?limit=1000').catch(() => []) : [];
    const holders = new Map(team.map((member) => [text(member.id), teamMemberName(member)]));
    const entry = { cards, holders, at: now() };
    this.#cardCache.set(mcId, entry);
    return entry;
  }

  async getCards(mcId: number): Promise<WalletCard[]> {
    const { cards, holders } = await this.#cards(mcId);
    const { byId } = await this.index(mcId);
    const currencyOf = (accountId: string) => byId.get(accountId)?.currency;
    return cards.map((card) => mapRevolutCard(card, currencyOf, (memberId) => holders.get(memberId)));
  }

  async cardIndex(mcId: number): Promise<Map<string, string>> {
    return new Map((await this.#cards(mcId)).cards.map(({ id, lastDigits }) => [id, lastDigits]));
  }

  /** Rows older than two weeks are not read again, so a failure must not leave them without their names. */
  async #counterpartiesIfAllowed(mcId: number): Promise<CounterpartyIndex> {
    return this.#counterparties(mcId).catch((error) => {
      if (isRefused(error)) return noCounterparties();
      throw error;
    });
  }

  async #counterparties(mcId: number): Promise<CounterpartyIndex> {
    const index = noCounterparties();
    let before = '';
    for (let pages = 0; pages < MOST_COUNTERPARTY_PAGES; pages++) {
      const page = (await this.#list(mcId, `/counterparties?limit=${PAGE}${before}`)).map(parseCounterparty);
      for (const counterparty of page) {
        index.byCounterpartyId.set(counterparty.id, counterparty);
        for (const account of counterparty.accounts) index.byAccountId.set(account.id, { account, counterparty });
      }
      const oldest = page.at(-1)?.createdAt;
      if (page.length < PAGE || !oldest) break;
      before = `&created_before=${encodeURIComponent(oldest)}`;
    }
    return index;
  }

  /** Both days are included. */
  async fetchTransactions(mcId: number, from: string, to: string): Promise<BankTransaction[]> {
    if (relayOn()) log.info(`[revolut] mc=${mcId} via relay ${relayIpv4()}`);
    const index = await this.index(mcId);
    const counterparties = await this.#counterpartiesIfAllowed(mcId);
    const period = { from: `${from}T00:00:00Z`, to: new Date(dayStart(to) + DAY_MS).toISOString() };
    const transactions = await readTransactions(this.#api, mcId, { ...period, count: PAGE });
    return transactions.flatMap((transaction) => mapRevolutTransaction(transaction, index, counterparties));
  }
}
