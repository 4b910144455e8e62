/** Cards: their list, transactions, secrets and linked accounts. */
import { unique } from '#shared/collections';
import { daysBetween, utcDay } from '#shared/days';
import { list, text } from '#shared/values';
import { describeAccount } from './accounts';
import { type Api, type ApiContext, bodyOf, found, money, refuse } from './api';
import type { Account, Card } from './records';
import { pageOf, periodOf } from './rows';
import { CHANNELS, requireVerification, startChallenge } from './sessions';

/**
 * Actions that need a challenge confirmed first. Each gets its own request-challenge route, and
 * the routes that carry them out must pass the same string to verifiedCard, or the challenge names
 * would not match.
 */
const PROTECTED_ACTIONS = ['details', 'pin', 'pin/change', 'unblock'];
const LONGEST_PERIOD_DAYS = 90;

/**
 * Builds a number of 16 digits from a prefix for the scheme, six zeros and the last four. A
 * Mastercard ending in 1234 gives 5555550000001234.
 */
function panOf({ scheme, last4 }: Card): string {
  return `${scheme === 'Mastercard' ? '555555' : '411111'}000000${last4}`;
}

/**
 * The balance decides the type: a card without one is debit, and one with a balance is prepaid,
 * even when it is 0. For a Mastercard ending in 1234 the short number reads "5555 **** 1234".
 */
function describeCard(card: Card) {
  return {
    id: card.id,
    uuid: card.uuid,
    name: card.name,
    shortNumber: `${panOf(card).slice(0, 4)} **** ${card.last4}`,
    currencyCode: card.currency,
    activated: true,
    activationInProgress: false,
    temporaryBlocked: card.blocked ?? false,
    cardTypeId: card.scheme === 'Mastercard' ? 1 : 2,
    paymentCardTypeLocator: card.balance === undefined ? 'debit' : 'prepaid',
  };
}

/**
 * The path may name the card by its numeric id or by its uuid. Only the holder's own cards are
 * searched.
 */
function cardOf({ req, var: { holder } }: ApiContext): Card {
  const wanted = req.param('card');
  return found(
    holder.state.cards.find(({ id, uuid }) => String(id) === wanted || uuid === wanted),
    'Card',
  );
}

/**
 * Names a challenge for one action on one card, so a confirmation for one card does not serve
 * another. For 'pin/change' on card 7 it gives card_pin_change_7.
 */
function challengeAction(card: Card, action: string): string {
  return `card_${action.replace('/', '_')}_${card.id}`;
}

/**
 * Finds the card and, when the holder uses two-factor sign-in, calls requireVerification before
 * handing it over. Callers read secrets or change the card after this returns, so the call must
 * come first.
 */
function verifiedCard(context: ApiContext, action: string): Card {
  const card = cardOf(context);
  if (context.var.holder.state.twoFactor) requireVerification(context, challengeAction(card, action));
  return card;
}

function accountById(context: ApiContext, id: unknown): Account {
  return found(
    context.var.holder.state.accounts.find((account) => String(account.id) === text(id)),
    'Account',
  );
}

export function cardRoutes(api: Api): void {
  api.get('/cards/active', (context) => context.json({ records: context.var.holder.state.cards.map(describeCard) }));

  // A debit card has no balance, so it is answered with 404. A balance of 0 counts as present.
  api.get('/cards/v2/:card/balance', (context) => {
    const { balance, currency } = cardOf(context);
    return context.json({ balance: money(found(balance, 'Balance'), currency) });
  });

  api.get('/cards/v2/:card/transfers', (context) => {
    const { last4 } = cardOf(context);
    const { from, to } = periodOf(context);
    // Both ends of the period are required. A span of exactly 90 days is still accepted; 91 is
    // refused.
    if (!from || !to || daysBetween(from, to) > LONGEST_PERIOD_DAYS) refuse(400, 'DATE', 'Invalid date range');
    if (to > utcDay()) refuse(400, 'DATE', 'The date lies in the future');
    // Rows are tied to a card by its last four digits, not by its id.
    const { rows, counts } = pageOf(context, (row) => row.card === last4);
    return context.json({ transfers: rows, meta: { records: counts.records, totalRecords: counts.total_records } });
  });

  api.get('/cards/:card/status', (context) => context.json({ status: cardOf(context).blocked ? 'BLOCKED' : 'ACTIVE' }));

  // Blocking asks for no verification, while unblocking does.
  api.patch('/cards/:card/block', (context) => {
    cardOf(context).blocked = true;
    return context.body(null, 204);
  });

  protectedRoutes(api);
  linkedAccountRoutes(api);
}

function protectedRoutes(api: Api): void {
  for (const action of PROTECTED_ACTIONS) {
    api.get(`/cards/:card/${action}/request-challenge`, (context) => {
      const { holder } = context.var;
      // A challenge is started even when two-factor is off. The empty list of channels then goes
      // with verifiedCard, which asks for no confirmation in that case.
      const challenge = startChallenge(holder, challengeAction(cardOf(context), action));
      return context.json({ ...challenge, channels: holder.state.twoFactor ? CHANNELS : [] });
    });
  }

  api.get('/cards/:card/details', (context) => {
    const card = verifiedCard(context, 'details');
    const embossingName = card.name.toUpperCase();
    return context.json({ number: panOf(card), expiryDate: '09/31', cvc2: '317', embossingName, autoCloseTimeSec: 60 });
  });

  api.get('/cards/:card/pin', (context) => context.json({ pin: verifiedCard(context, 'pin').pin }));

  api.patch('/cards/:card/pin/change', async (context) => {
    const card = verifiedCard(context, 'pin/change');
    const pin = text((await bodyOf(context)).pin);
    // refuse throws before the assignment happens, so a PIN that is not four digits leaves the old
    // one in place.
    card.pin = /^\d{4}$/.test(pin) ? pin : refuse(400, 'PIN', 'A PIN has four digits');
    return context.body(null, 204);
  });

  api.patch('/cards/:card/unblock', (context) => {
    verifiedCard(context, 'unblock').blocked = false;
    return context.body(null, 204);
  });
}

/**
 * These routes work on the card's accountIds, where order matters: the first id is the default
 * account.
 */
function linkedAccountRoutes(api: Api): void {
  // Looks up each linked id in the holder's accounts, in the card's order, so position 0 stays the
  // default.
  const linkedTo = (context: ApiContext) => cardOf(context).accountIds.map((id) => accountById(context, id));

  /** Takes the account that the query names out of the card's list, and answers it. */
  function takeOut(context: ApiContext): number {
    const card = cardOf(context);
    const id = found(
      card.accountIds.find((linked) => String(linked) === context.req.query('accountId')),
      'Linked account',
    );
    // The list is replaced by one without the id. If the query names an account that is not
    // linked, found has already refused and the list is unchanged.
    card.accountIds = card.accountIds.filter((linked) => linked !== id);
    return id;
  }

  api.get('/cards/:card/linked-accounts', (context) =>
    context.json({
      accounts: linkedTo(context).map((account, at) => ({ ...describeAccount(account), isDefault: at === 0 })),
    }),
  );

  // Offers the currencies the holder has accounts in, less those already linked. With accounts in
  // EUR, GBP and USD and a card linked to EUR, it answers GBP and USD.
  api.get('/cards/:card/available-currencies-to-link', (context) => {
    const taken = linkedTo(context).map(({ currency }) => currency);
    const held = unique(context.var.holder.state.accounts.map(({ currency }) => currency));
    return context.json({ currencies: held.filter((currency) => !taken.includes(currency)) });
  });

  api.patch('/cards/:card/link-accounts', async (context) => {
    const card = cardOf(context);
    // accountById refuses an unknown id before the card is touched, and it turns the id sent into
    // the one stored on the account.
    const added = list((await bodyOf(context)).accountsIds).map((id) => accountById(context, id).id);
    // The ids already linked go first, so that adding accounts does not change the default.
    card.accountIds = unique([...card.accountIds, ...added]);
    return context.body(null, 204);
  });

  api.patch('/cards/:card/unlink-account', (context) => {
    // Checked before takeOut, which changes the list at once. A card with one linked account keeps
    // it whichever account the query names.
    if (cardOf(context).accountIds.length === 1) refuse(400, 'LAST_ACCOUNT', 'A card needs one linked account');
    takeOut(context);
    return context.body(null, 204);
  });

  api.patch('/cards/:card/default-account', (context) => {
    // Takes the id out and puts it back in front. With [3, 5, 8] and account 5 named, the list
    // becomes [3, 8] and then [5, 3, 8].
    const id = takeOut(context);
    cardOf(context).accountIds.unshift(id);
    return context.body(null, 204);
  });
}
