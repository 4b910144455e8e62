/*
 * Answers requests about quotes, recipients, transfers, their funding and movements between
 * balances. A route finds its profile through `access`, checks the request and lets a helper or
 * the profile change the shared state. A failed check throws, so the request ends before money or
 * records are touched. The calls build on each other: a transfer needs a stored quote and
 * recipient, and funding or cancelling needs a transfer that still waits for money.
 */
import { type Context, Hono } from 'hono';
import { normalizeIban } from '#shared/iban';
import { isOneOf, isUuid, type JsonRecord, record, text } from '#shared/values';
import type { Access } from './access';
import { quoteAnswer, recipientAnswer, transferAnswer } from './answers';
import type { Profile } from './profile';
import { byId, found, refuse, type Transfer } from './records';

const LONGEST_REFERENCE = 140;
/**
 * Must match the status that `addTransfer` gives, or no new transfer could be funded or cancelled.
 */
const UNFUNDED = 'incoming_payment_waiting';

const bodyOf = async (c: Context) => record(await c.req.json());

/**
 * Throws through `refuse`, so it can stand where a value is expected, as in `amountOf`, and the
 * code after a check can count on valid input.
 */
function invalid(what: string): never {
  refuse(422, 'NOT_VALID', `${what} is not valid.`);
}

function amountOf(value: unknown): number {
  return typeof value === 'number' && value > 0 ? value : invalid('The amount');
}

/** A customer transaction id that was seen before answers the first transfer again. */
function createTransfer(profile: Profile, body: JsonRecord): Transfer {
  const { quotes, recipients, transfers } = profile.state;
  const { customerTransactionId } = body;
  if (!isUuid(customerTransactionId)) invalid('The customer transaction id');
  // Looked up before the quote is checked: the first call has used that quote up, so a repeat
  // would be refused below.
  const earlier = transfers.find((transfer) => transfer.customerTransactionId === customerTransactionId);
  if (earlier) return earlier;
  const quote = byId(quotes, body.quoteUuid);
  const recipient = byId(recipients, body.targetAccount);
  // A quote serves one transfer, and a cancelled transfer still holds its quote.
  if (recipient.currency !== quote.currency || transfers.some((each) => each.quote.id === quote.id))
    invalid('The quote');
  const { reference } = record(body.details);
  if (reference === '' || text(reference).length > LONGEST_REFERENCE) invalid('The reference');
  return profile.addTransfer({ quote, recipient, customerTransactionId, reference: text(reference) || undefined });
}

/**
 * A repeated key answers the first movement's id, even with another body, and moves no money. The
 * key is stored only after the move, so a refused request may come again under the same key.
 */
function moveOnce(profile: Profile, key: string | undefined, body: JsonRecord): number {
  const { balances, movements } = profile.state;
  if (!isUuid(key)) invalid('The idempotence key');
  const earlier = movements.get(key);
  if (earlier) return earlier;
  const [source, target] = [byId(balances, body.sourceBalanceId), byId(balances, body.targetBalanceId)];
  const { value, currency } = record(body.amount);
  const amount = amountOf(value);
  // The whole balance may go: moving 50 out of 50 passes and leaves 0.
  if (source.currency !== currency || target.currency !== currency || source.value < amount) invalid('The movement');
  const id = profile.move(source, target, amount);
  movements.set(key, id);
  return id;
}

export function paymentRoutes(access: Access) {
  // Some paths name no profile, so the search spans the profiles that `access` gives for the
  // request.
  const transferIn = (c: Context) => {
    const transfers = access.profiles(c).flatMap((profile) => profile.transfers);
    return byId(transfers, c.req.param('transfer'));
  };

  return new Hono()
    .post('/v3/profiles/:profile/quotes', async (c) => {
      const { sourceCurrency, targetCurrency, targetAmount, payOut } = await bodyOf(c);
      if (sourceCurrency !== targetCurrency || !isOneOf(payOut, ['SWIFT', 'BANK_TRANSFER'])) invalid('The route');
      return c.json(quoteAnswer(access.profile(c).addQuote(amountOf(targetAmount), text(targetCurrency), payOut)));
    })
    .patch('/v3/profiles/:profile/quotes/:quote', async (c) => {
      const { quotes, recipients } = access.profile(c).state;
      if (c.req.header('Content-Type') !== 'application/merge-patch+json') refuse(415, 'NOT_VALID', 'Not a patch.');
      const targetAccount = byId(recipients, (await bodyOf(c)).targetAccount).id;
      // The recipient is only echoed here and not kept with the quote; `createTransfer` reads it
      // from its own body.
      return c.json({ ...quoteAnswer(byId(quotes, c.req.param('quote'))), targetAccount });
    })
    .get('/v2/accounts', (c) => {
      const { recipients } = access.profile(c, c.req.query('profileId')).state;
      const inCurrency = recipients.filter(({ currency }) => currency === c.req.query('currency'));
      return c.json({ content: inCurrency.map(recipientAnswer) });
    })
    .get('/v2/accounts/:recipient', (c) => {
      const recipients = access.profiles(c).flatMap((profile) => profile.recipients);
      return c.json(recipientAnswer(byId(recipients, c.req.param('recipient'))));
    })
    .post('/v1/accounts', async (c) => {
      const body = await bodyOf(c);
      const [name, details] = [text(body.accountHolderName), record(body.details)];
      const isComplete = name && normalizeIban(details.IBAN) && isOneOf(details.legalType, ['BUSINESS', 'PRIVATE']);
      if (body.type !== 'iban' || !isComplete) invalid('The recipient');
      const { id } = access.profile(c, body.profile).addRecipient(name, text(body.currency), details);
      return c.json({ id, accountHolderName: name, details });
    })
    .post('/v1/transfers', async (c) => {
      const body = await bodyOf(c);
      // The body names no profile, so the one that holds the quote is taken. Without one, `found`
      // answers 404.
      const quoted = access.profiles(c).find(({ quotes }) => quotes.some(({ id }) => id === body.quoteUuid));
      return c.json(transferAnswer(createTransfer(access.profile(c, found(quoted).id), body)));
    })
    .get('/v1/transfers/:transfer', (c) => c.json(transferAnswer(transferIn(c))))
    .put('/v1/transfers/:transfer/cancel', (c) => {
      const transfer = transferIn(c);
      // Nothing is debited while a transfer has this status, so cancelling has no money to give
      // back.
      if (transfer.status !== UNFUNDED) refuse(409, 'transfer.cancellation.not.allowed', 'It cannot be cancelled.');
      transfer.status = 'cancelled';
      return c.json(transferAnswer(transfer));
    })
    .post('/v3/profiles/:profile/transfers/:transfer/payments', async (c) => {
      if (!access.token(c).mayFund) refuse(403, 'FORBIDDEN', 'This token may not fund transfers.');
      access.requireSca(c);
      const { type, balanceId } = await bodyOf(c);
      const [profile, transfer] = [access.profile(c), transferIn(c)];
      const balance = byId(profile.state.balances, balanceId);
      if (type !== 'BALANCE' || balance.currency !== transfer.quote.currency) invalid('The funding');
      // A rejected funding leaves the status as it was, so the same transfer can be tried again.
      if (transfer.status !== UNFUNDED) refuse(409, 'payment.exists', 'The transfer cannot be funded again.');
      // `fund` searches this profile's own transfers, so a transfer of another profile gets a 404
      // although `transferIn` found it.
      if (profile.fund(transfer.id, balance)) return c.json({ type, status: 'COMPLETED' }, 201);
      return c.json({ type, status: 'REJECTED', errorCode: 'balance.insufficient-funds' }, 201);
    })
    .post('/v2/profiles/:profile/balance-movements', async (c) => {
      const id = moveOnce(access.profile(c), c.req.header('X-idempotence-uuid'), await bodyOf(c));
      return c.json({ id, state: 'COMPLETED' }, 201);
    });
}
