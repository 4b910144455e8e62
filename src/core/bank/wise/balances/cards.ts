/*
 * Reads the cards of a Wise profile page by page, maps each raw record to a wallet card, and picks
 * one card's payments out of a list of transactions. Two maps keyed by connection are shared by
 * the methods: the raw cards with the time they were read, and the reason a refusal gave. A call
 * looks at the refusal first, then at a fresh cache, and goes to Wise last. Neither map knows
 * which token or profile it was filled for, so a change of either has to be followed by a reset.
 */
import { log } from '#core/base/log';
import type { BankTransaction, WalletCard } from '#shared/bank-records';
import { now } from '#shared/clock';
import { plural } from '#shared/text';
import { isKeyOf, type JsonRecord, numberOr, record, text } from '#shared/values';
import { isFresh } from '../../api-connector/freshness';
import { normalizeExpiry } from '../../api-connector/rows';
import { bankStatusOf, listed, WebbankError } from '../../errors';
import type { WiseApi } from '../api';
import { profileId, wiseSecrets } from '../secrets';

const PAGE_SIZE = 100;
/**
 * Bounds the paging loop: at 100 cards a page, reading ends after 2,000 even if the reported total
 * is higher.
 */
const MOST_PAGES = 20;
const NOT_ALLOWED = 'this API token may not read them';
/** Why there are no cards, by the status of the refusal. */
const CARD_NOTES = { 401: NOT_ALLOWED, 403: NOT_ALLOWED, 404: 'none on this profile' } as const;

export interface CardStanding {
  /** Why the cards cannot be read. */
  blocked: string | null;
  /**
   * Null until a read has succeeded since the last reset; 0 means the profile was read and has no
   * cards.
   */
  count: number | null;
}

/** Wise also writes an expiry as a date. */
function normalizeCardExpiry(written: string): string | null {
  // Turns 2031-04-30 into 04/2031 before the shared normaliser sees it; other spellings are only
  // trimmed.
  return normalizeExpiry(written.trim().replace(/^(\d{4})-(\d{2}).*/, '$2/$1'));
}

function cardTypeOf(scheme: string): number | null {
  // Expects upper case, and matches by inclusion so that a longer name such as VISA DEBIT still
  // counts.
  if (scheme.includes('MASTER')) return 1;
  return scheme.includes('VISA') ? 2 : null;
}

function mapWiseCard(card: JsonRecord, fallbackHolder?: string | null): WalletCard {
  const status = text(record(card.status).value || card.status || card.state).toUpperCase();
  // Only needed when neither last-four field is filled: "**** 2958" is stripped to 2958.
  const maskedDigits = text(card.maskedCardNumber).replace(/\D/g, '');
  const shortNumber = text(card.lastFourDigits || card.lastFour) || maskedDigits.slice(-4);
  return {
    id: text(card.token || card.id) || shortNumber,
    uuid: text(card.token) || null,
    name: text(card.nameOnCard || card.cardHolderName || card.cardholderName) || fallbackHolder || 'Wise card',
    shortNumber,
    currency: text(card.currency).toUpperCase(),
    activated: status === 'ACTIVE',
    activationInProgress: ['PENDING', 'ORDERED', 'SHIPPED'].includes(status),
    temporaryBlocked: ['FROZEN', 'BLOCKED', 'LOCKED'].includes(status),
    provider: 'Wise',
    cardTypeId: cardTypeOf(text(card.brand || card.scheme || record(card.cardProgram).scheme).toUpperCase()),
    settlementType: 'debit',
    paymentCardType: 'debit',
    balance: null,
    expiry: normalizeCardExpiry(text(card.expiryDate || card.expiry)),
    raw: card,
  };
}

/** A statement never names the card that paid and an activity only sometimes, so with several cards this may fail. */
export function rowsOfCard(rows: BankTransaction[], cards: WalletCard[], cardId: string): BankTransaction[] {
  if (cards.length <= 1) return rows.filter(({ type }) => type?.toUpperCase().startsWith('CARD'));
  // An id that matches no card is still usable if it is itself four digits, which are then taken
  // as the last four.
  const last4 = cards.find(({ id }) => id === cardId)?.shortNumber ?? (/^\d{4}$/.test(cardId) ? cardId : null);
  const payments = rows.filter(({ type }) => type === 'CARD');
  // A single payment without digits fails the whole request, because leaving it out would
  // understate the spending. With no payments at all the check passes and the result is empty.
  if (last4 && payments.every(({ cardLast4 }) => cardLast4)) {
    return payments.filter(({ cardLast4 }) => cardLast4 === last4);
  }
  throw new WebbankError(
    'Wise does not say which card paid for every payment here, so a single card’s spending cannot be shown. Card payments are in the account view.',
    501,
    'NOT_SUPPORTED',
  );
}

export class WiseCards {
  readonly #cardCache = new Map<number, { cards: JsonRecord[]; at: number }>();
  /** Kept until the next reset, so a token that may not read cards is asked once and not on every repaint. */
  readonly #cardsBlocked = new Map<number, string>();
  readonly #api: WiseApi;

  constructor(api: WiseApi) {
    this.#api = api;
  }

  reset(mcId: number): void {
    this.#cardCache.delete(mcId);
    this.#cardsBlocked.delete(mcId);
  }

  standing(mcId: number): CardStanding {
    return { blocked: this.#cardsBlocked.get(mcId) ?? null, count: this.#cardCache.get(mcId)?.cards.length ?? null };
  }

  async getCards(mcId: number): Promise<WalletCard[]> {
    // A refusal outranks cards still cached from an earlier read.
    if (this.#cardsBlocked.has(mcId)) return [];
    const cached = this.#cardCache.get(mcId);
    const cards = cached && isFresh(cached) ? cached.cards : await this.#read(mcId);
    const holder = wiseSecrets(mcId)?.wise.profileName;
    return cards.map((card) => mapWiseCard(card, holder));
  }

  async #readPages(mcId: number, path: string): Promise<{ status: number; cards: JsonRecord[] }> {
    const cards: JsonRecord[] = [];
    for (let pageNumber = 1; ; pageNumber++) {
      const query = `pageSize=${PAGE_SIZE}&pageNumber=${pageNumber}`;
      // A 401 here may concern the cards alone, so it must not mark the whole token as dead.
      const { status, body } = await this.#api.getWithStatus(mcId, `${path}?${query}`, { latch401: false });
      const page = listed(record(body).cards ?? record(body).content ?? body, 'Wise');
      cards.push(...page);
      // With a total of 150, page one leaves 100 < 150 and page two ends the loop. A missing total
      // counts as 0 and stops after one page, and an empty page stops it whatever the total says.
      const hasMore = page.length > 0 && cards.length < numberOr(record(body).totalCount, 0);
      if (!hasMore || pageNumber === MOST_PAGES) return { status, cards };
    }
  }

  async #read(mcId: number): Promise<JsonRecord[]> {
    const path = `/v3/spend/profiles/${profileId(mcId)}/cards`;
    const heading = `[wise] mc=${mcId} cards: HTTP`;
    try {
      const { status, cards } = await this.#readPages(mcId, path);
      log.info(`${heading} ${status}, ${plural(cards.length, 'card')}`);
      // Reached once the last page is in, so a failure halfway leaves the earlier cache as it was.
      this.#cardCache.set(mcId, { cards, at: now() });
      return cards;
    } catch (error) {
      const status = bankStatusOf(error);
      // A token that is dead altogether says nothing about the cards, and must not empty the stored list.
      if (!isKeyOf(status, CARD_NOTES) || this.#api.chain.isDead(mcId)) {
        log.warn(`${heading} ${status ?? 'no answer'}`);
        throw error;
      }
      this.#cardsBlocked.set(mcId, CARD_NOTES[status]);
      log.info(`${heading} ${status} — ${CARD_NOTES[status]}`);
      return [];
    }
  }
}
