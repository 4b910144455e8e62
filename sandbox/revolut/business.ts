/** One business at Revolut: its money, and what its people do in Revolut's own app. */
import { randomBytes, randomUUID, X509Certificate } from 'node:crypto';
import { nowIso } from '#shared/clock';
import { round2 } from '#shared/money';
import { type BusinessState, type Counterparty, type Order, type Pocket, refuse, type Transaction } from './records';

/**
 * Wraps the state of one business and keeps nothing of its own, so changes made directly to the
 * state take effect at once. The `add` methods fill the state; payments and transfers meet in
 * `book`, the place where money leaves or enters pockets, and `endPayment` can undo what it moved.
 */
export class Business {
  /** Live: a test may change it. */
  readonly state: BusinessState;

  constructor(state: BusinessState) {
    this.state = state;
  }

  addPocket(pocket: Pick<Pocket, 'name' | 'currency' | 'balance' | 'iban'> & Partial<Pocket>): Pocket {
    // The given fields are spread last, so a caller can set its own id, state or creation time.
    const added: Pocket = { id: randomUUID(), state: 'active', created_at: nowIso(), ...pocket };
    this.state.pockets.push(added);
    return added;
  }

  /** The holder joins the team. */
  addCard(firstName: string, lastName: string, lastDigits: string, pocket: Pocket): Required<Transaction>['card'] {
    const holder = { id: randomUUID(), first_name: firstName, last_name: lastName };
    const card = { id: randomUUID(), last_digits: lastDigits, state: 'active', expiry: '9/2031', virtual: false };
    this.state.team.push(holder);
    // Skipped when the business has no card list. The holder still joins the team, and the card is
    // still returned in the form that a transaction carries.
    this.state.cards?.push({ ...card, holder_id: holder.id, accounts: [pocket.id] });
    return { id: card.id, card_number: `459678******${lastDigits}` };
  }

  addCounterparty(name: string, account: { iban: string; bic?: string; address?: unknown }): Counterparty {
    // The account gets an id apart from the counterparty's. An order must name both, and
    // `receiver` checks that they belong together.
    const accounts = [{ id: randomUUID(), bank_country: account.iban.slice(0, 2), ...account }];
    const added: Counterparty = { id: randomUUID(), name, state: 'created', created_at: nowIso(), accounts };
    this.state.counterparties.push(added);
    return added;
  }

  /** History: it moves no balance. */
  addTransaction(transaction: Pick<Transaction, 'type' | 'legs'> & Partial<Transaction>): Transaction {
    // Defaults come first, so the caller's fields win. `book` relies on this to record a declined
    // or pending transaction.
    const added = { id: randomUUID(), state: 'completed', created_at: nowIso(), ...transaction };
    this.state.transactions.push(added);
    return added;
  }

  /** Answers the Client ID. Throws when the text is no certificate. */
  addCertificate({ certificatePem, redirectUri }: { certificatePem: string; redirectUri: string }): string {
    const certificate = new X509Certificate(certificatePem);
    // Accepts only a self-signed certificate.
    if (!certificate.verify(certificate.publicKey)) throw new Error('The certificate is not signed by its own key.');
    // Thirty random bytes make 40 characters in base64url, so the id has 42 with its prefix.
    const id = `R7${randomBytes(30).toString('base64url')}`;
    this.state.clients.push({ id, certificatePem, redirectUri, code: null, refreshToken: null, access: null });
    return id;
  }

  /**
   * The clients stay registered with their id and certificate; only their tokens go.
   */
  revokeAccess(): void {
    for (const client of this.state.clients) Object.assign(client, { refreshToken: null, access: null });
  }

  /**
   * An inactive pocket counts as not found. One in another currency gets its own refusal, so the
   * caller can tell the two apart.
   */
  pocket(id: unknown, currency: unknown): Pocket {
    const pocket = this.state.pockets.find((each) => each.id === id && each.state === 'active');
    if (!pocket) refuse(404, 3006, 'The account was not found.');
    return pocket.currency === currency ? pocket : refuse(422, 3003, 'The account is in another currency.');
  }

  /**
   * The account must belong to this very counterparty; a valid account id of another one is
   * refused.
   */
  receiver({ counterparty_id, account_id }: Order['receiver']): Counterparty {
    const counterparty = this.state.counterparties.find(({ id }) => id === counterparty_id);
    if (!counterparty?.accounts.some(({ id }) => id === account_id)) refuse(404, 3006, 'The receiver was not found.');
    return counterparty;
  }

  /** Moves the money, or declines when a pocket would be overdrawn. */
  book(transfer: Pick<Transaction, 'legs' | 'reference' | 'request_id'>): Transaction {
    // All pockets are looked up before any balance changes, so an unknown account in the second
    // leg cannot leave the first one half done.
    const moves = transfer.legs.map((leg) => ({ pocket: this.pocket(leg.account_id, leg.currency), leg }));
    // A pocket may be emptied but not overdrawn: with a balance of 100, a leg of -100 passes and
    // -100.01 is declined. The decline is recorded as a transaction and returned, not thrown.
    if (moves.some(({ pocket, leg }) => pocket.balance + leg.amount < 0)) {
      return this.addTransaction({
        ...transfer,
        type: 'transfer',
        state: 'declined',
        reason_code: 'insufficient_funds',
      });
    }
    // Balances move now even if the payment is still pending, so a later completion has nothing
    // left to move.
    for (const { pocket, leg } of moves) pocket.balance = round2(pocket.balance + leg.amount);
    const standing = this.state.takesTime ? { state: 'pending' } : { completed_at: nowIso() };
    return this.addTransaction({ ...transfer, type: 'transfer', ...standing });
  }

  /** Ends the latest payment. One that does not reach its payee comes back under its own transaction. */
  endPayment(state: 'completed' | 'failed' | 'reverted'): void {
    const payment = this.state.transactions.findLast(({ type }) => type === 'transfer');
    if (!payment) throw new Error('There is no payment to end.');
    // For a state other than completed the spread gets false, which adds no field.
    Object.assign(payment, { state, ...(state === 'completed' && { completed_at: nowIso() }) });
    if (state === 'completed') return;
    // Subtracting the leg undoes it: a leg of -25 puts 25 back into the pocket. The existing
    // transaction changes its state and no new one is added.
    for (const leg of payment.legs) {
      const pocket = this.pocket(leg.account_id, leg.currency);
      pocket.balance = round2(pocket.balance - leg.amount);
    }
  }

  /**
   * Books one leg only, since the payee's money is outside this business. The lookup of the
   * receiver both checks it and supplies the name for the description.
   */
  pay({ account_id, receiver, amount, currency, reference }: Order, requestId?: string): Transaction {
    const { id, name } = this.receiver(receiver);
    const counterparty = { id, account_id: receiver.account_id, account_type: 'external' } as const;
    const leg = { account_id, amount: -amount, currency, description: `To ${name}`, counterparty };
    return this.book({ legs: [leg], reference, request_id: requestId });
  }

  /** A person sends the oldest draft, which then leaves the list. */
  sendDraft(): Transaction {
    // New drafts are added at the end, so the first is the oldest. An empty list and a draft
    // without payments both throw. The order goes through `pay` without a request id, and its
    // receiver, pocket and funds are checked at this moment.
    const order = this.state.drafts.shift()?.payments[0];
    if (!order) throw new Error('There is no draft to send.');
    return this.pay(order);
  }

  /** A person deletes the oldest draft. */
  deleteDraft(): void {
    // Does nothing when there is no draft.
    this.state.drafts.shift();
  }
}
