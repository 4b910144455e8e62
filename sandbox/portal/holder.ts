/*
 * Keeps the customers of the sandbox's portal in memory and offers the operations on one of them:
 * adding accounts, cards and history, and opening and ending sessions. The data sits in plain
 * state objects inside the portal's state, and a Holder is a thin wrapper that changes them in
 * place. Ids come from one counter on the portal, shared by all holders. Accounts must be added
 * before the cards and rows that refer to them, and addHolder keeps to that order.
 */
import { randomUUID } from 'node:crypto';
import { MAKER_PORTAL_HOST } from '#shared/addresses';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import type { Account, Card, HolderState, NewAccount, NewCard, NewHolder, NewRow, PortalState, Row } from './records';

const TOKEN_LIFE_MS = 30 * MINUTE_MS;

/** One customer of the portal. `state` may be changed in place. */
export class Holder {
  readonly portal: PortalState;
  readonly state: HolderState;

  constructor(portal: PortalState, state: HolderState) {
    this.portal = portal;
    this.state = state;
  }

  /**
   * Raises the counter before returning it, so the stored value is the last id given out.
   * Profiles, accounts, cards, rows and documents draw on it alike.
   */
  nextId(): number {
    return ++this.portal.lastId;
  }

  addAccount(account: NewAccount): Account {
    const added = { ...account, id: this.nextId() };
    this.state.accounts.push(added);
    return added;
  }

  /** The card draws on the first account of its currency. */
  addCard(card: NewCard): Card {
    // Looks among the accounts present now. With none in the card's currency the card starts
    // without linked accounts, and an account added later is not linked by itself.
    const account = this.state.accounts.find(({ currency }) => currency === card.currency);
    const added = {
      ...card,
      id: this.nextId(),
      uuid: randomUUID(),
      pin: '4821',
      accountIds: account ? [account.id] : [],
    };
    this.state.cards.push(added);
    return added;
  }

  /** Adds history. It leaves the accounts' balances as they are. */
  addRows(rows: NewRow[]): Row[] {
    return rows.map((row) => {
      // Called for its check alone: it throws when the account is unknown, before the row is
      // stored.
      this.account(row.account);
      // An id that the document brings along wins over the new one, because the document is spread
      // last.
      const documents = (row.documents ?? []).map((document) => ({ id: this.nextId(), ...document }));
      const added = { ...row, id: row.id ?? this.nextId(), time: row.time ?? '12:00', documents };
      this.state.rows.push(added);
      return added;
    });
  }

  account(number: string): Account {
    const account = this.state.accounts.find((candidate) => candidate.number === number);
    if (!account) throw new Error(`${this.state.username} has no account ${number}.`);
    return account;
  }

  /** A token of a new session or, when one is named, a further token of that session. */
  openSession(session: string = randomUUID()): string {
    const { tokens } = this.state;
    // Expired tokens are cleared here, when the next one is opened. A token whose until equals the
    // present moment counts as expired.
    for (const [token, { until }] of tokens) {
      if (until <= now()) tokens.delete(token);
    }
    const token = randomUUID();
    tokens.set(token, { session, until: now() + TOKEN_LIFE_MS });
    return token;
  }

  /** Ends the named session, or all of them. */
  endSessions(only?: string): void {
    // Several tokens may belong to one session, so the whole map is searched. Without an argument
    // every token goes.
    for (const [token, { session }] of this.state.tokens) {
      if (only === undefined || only === session) this.state.tokens.delete(token);
    }
  }
}

/**
 * Makes new wrappers at each call, but they share the stored state, so a change through one is
 * seen through the others. Compare holders by their state, not by the wrapper.
 */
export function holdersAt(portal: PortalState, host: string): Holder[] {
  return portal.holders.filter((state) => state.host === host).map((state) => new Holder(portal, state));
}

export function addHolder(portal: PortalState, { accounts = [], cards = [], rows = [], ...login }: NewHolder): Holder {
  // The lists start empty although the caller may have passed some. They are filled through the
  // Holder's methods below, which give out the ids and link cards to accounts.
  const state: HolderState = {
    ...login,
    host: login.host ?? MAKER_PORTAL_HOST,
    profileId: ++portal.lastId,
    twoFactor: true,
    locked: false,
    documentsMandatoryFrom: Number.POSITIVE_INFINITY,
    accounts: [],
    cards: [],
    rows: [],
    transfers: [],
    uploads: [],
    tokens: new Map(),
    challenges: new Set(),
    verifications: new Map(),
  };
  portal.holders.push(state);
  const holder = new Holder(portal, state);
  // Accounts come first: addCard looks for one in its currency, and addRows throws for an account
  // that is not there.
  for (const account of accounts) holder.addAccount(account);
  for (const card of cards) holder.addCard(card);
  holder.addRows(rows);
  return holder;
}
