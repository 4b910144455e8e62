/** One business at Wise: its money, and what its people do in Wise's own app. */
import { randomUUID } from 'node:crypto';
import { nowIso } from '#shared/clock';
import { round2 } from '#shared/money';
import type { JsonRecord } from '#shared/values';
import {
  type Balance,
  byId,
  type Entry,
  type ProfileState,
  type Quote,
  type Recipient,
  type Transfer,
} from './records';

/**
 * Flat, whatever the amount, and charged on top of it by `fund`. The quote route has its own list
 * of the keys it accepts.
 */
const FEES = { BANK_TRANSFER: 0.61, SWIFT: 4.2 };

/**
 * Wraps the state it is given and keeps nothing else, so several instances over one state see the
 * same money and records.
 */
export class Profile {
  /** Live: a test may change it. */
  readonly state: ProfileState;

  constructor(state: ProfileState) {
    this.state = state;
  }

  #nextId(): number {
    // One counter serves balances, entries, recipients, transfers and movements. A serial of
    // 1000000 gives 1000001 first.
    return ++this.state.serial;
  }

  addBalance(balance: Omit<Balance, 'id'>): Balance {
    const added = { id: this.#nextId(), ...balance };
    this.state.balances.push(added);
    return added;
  }

  /** Answers the card's token. */
  addCard(cardHolderName: string, lastFourDigits: string): string {
    const token = randomUUID();
    const card = {
      token,
      cardHolderName,
      lastFourDigits,
      status: { value: 'ACTIVE' },
      cardProgram: { scheme: 'VISA' },
      expiryDate: '2031-04-30T00:00:00Z',
    };
    // The list is null until the first card, and the cards route answers 404 for as long.
    this.state.cards = [...(this.state.cards ?? []), card];
    return token;
  }

  /** History: it moves no balance. */
  addEntry(balance: Balance, entry: Pick<Entry, 'type' | 'amount' | 'partner'> & Partial<Entry>): Entry {
    // The spread comes last, so a caller's `id` and `at` win. `fund` and `move` use this to tie an
    // entry to its transfer or movement. A serial number is used up even then.
    const added = { id: this.#nextId(), balanceId: balance.id, at: nowIso(), ...entry };
    this.state.entries.push(added);
    return added;
  }

  addRecipient(name: string, currency: string, details: JsonRecord): Recipient {
    const added = { id: this.#nextId(), name, currency, details };
    this.state.recipients.push(added);
    return added;
  }

  addQuote(amount: number, currency: string, payOut: keyof typeof FEES = 'BANK_TRANSFER'): Quote {
    const added = { id: randomUUID(), amount, currency, fee: FEES[payOut] };
    this.state.quotes.push(added);
    return added;
  }

  /** It waits until it is funded. */
  addTransfer(transfer: Pick<Transfer, 'quote' | 'recipient'> & Partial<Transfer>): Transfer {
    const fresh = { id: this.#nextId(), status: 'incoming_payment_waiting', at: nowIso() };
    // What the caller gives wins over these defaults, the status and the time included.
    const added = { ...fresh, customerTransactionId: randomUUID(), ...transfer };
    this.state.transfers.push(added);
    return added;
  }

  /** Pays a transfer, as the API or the owner does. False when the balance is short. */
  fund(
    transferId: unknown,
    balance: Balance,
    status = this.state.takesTime ? 'processing' : 'outgoing_payment_sent',
  ): boolean {
    const transfer = byId(this.state.transfers, transferId);
    const { id, at, quote, recipient } = transfer;
    const total = round2(quote.amount + quote.fee);
    // A quote of 100 with a fee of 0.61 needs 100.61. A balance of exactly that passes and ends at
    // 0; with 100 nothing is changed.
    if (balance.value < total) return false;
    balance.value = round2(balance.value - total);
    transfer.status = status;
    // The entry takes the transfer's id, by which `endTransfer` finds it again, and its creation
    // time, not the time of payment.
    this.addEntry(balance, { id, at, type: 'TRANSFER', amount: -total, fee: quote.fee, partner: recipient.name });
    return true;
  }

  /** Ends a transfer, by default the latest. A refund is booked under its own reference, less what banks keep of it. */
  endTransfer(
    status: 'outgoing_payment_sent' | 'funds_refunded',
    transfer = this.state.transfers.at(-1),
    fee = 0,
  ): void {
    // A refund has the same id and type, but the debit was booked first, so `find` meets it first.
    // An unfunded transfer has no debit and throws.
    const debit = this.state.entries.find(({ id, type }) => id === transfer?.id && type === 'TRANSFER');
    if (!transfer || !debit) throw new Error('There is no paid transfer to end.');
    transfer.status = status;
    if (status === 'outgoing_payment_sent') return;
    const balance = byId(this.state.balances, debit.balanceId);
    // The quote's fee comes back too: a debit of -100.61 with a `fee` of 5 refunds 95.61.
    const amount = round2(-debit.amount - fee);
    balance.value = round2(balance.value + amount);
    this.addEntry(balance, { id: debit.id, type: 'TRANSFER', amount, partner: debit.partner });
  }

  /** Answers the movement's id. */
  move(source: Balance, target: Balance, amount: number): number {
    // Both entries share this id. Currency and funds are not checked here; `moveOnce` does that
    // before it calls.
    const id = this.#nextId();
    source.value = round2(source.value - amount);
    target.value = round2(target.value + amount);
    this.addEntry(source, { id, type: 'CONVERSION', amount: -amount, partner: target.name ?? target.currency });
    this.addEntry(target, { id, type: 'CONVERSION', amount, partner: source.name ?? source.currency });
    return id;
  }
}
