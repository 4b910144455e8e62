/** Transfers, which are created first and move money only when authorised with a confirmed code. */
import { isDeepStrictEqual } from 'node:util';
import { bankOf } from '#sandbox/model/samples/banks';
import { nowIso } from '#shared/clock';
import { normalizeIban } from '#shared/iban';
import { roundMoney } from '#shared/money';
import { type JsonRecord, record, text } from '#shared/values';
import { type Api, type ApiContext, bodyOf, found, refuse } from './api';
import { type Holder, holdersAt } from './holder';
import type { Account, NewRow, Transfer } from './records';
import { requireVerification, startChallenge } from './sessions';

/**
 * The position in this list fixes each country's id, so a code inserted in the middle renumbers
 * those after it.
 */
const COUNTRY_CODES =
  'AE AT BE BG CH CY CZ DE DK EE ES FI FR GB GI GR HR HU IE IS IT LT LU LV MC ME MT NL NO PL PT RO SE SI SK TR'.split(
    ' ',
  );
const COUNTRY_NAMES = new Intl.DisplayNames('en', { type: 'region' });
/**
 * Ids start at 1, which makes AE 1 and DE 8. No valid id is falsy, and `outgoingOrder` relies on
 * that when it tests for a missing country.
 */
const COUNTRIES = COUNTRY_CODES.map((abbreviation, at) => ({
  id: at + 1,
  abbreviation,
  name: COUNTRY_NAMES.of(abbreviation),
}));

/**
 * What both routes work out from their differently shaped bodies. `create` adds the remaining
 * fields of a transfer.
 */
type Order = Pick<Transfer, 'account' | 'amount' | 'partnerName' | 'partnerAccount' | 'narrative'>;

/** The customer of the same bank who holds the account with this number or IBAN. */
function recipientOf(sender: Holder, number: string): { holder: Holder; account: Account } | undefined {
  // Stays within the sender's host. The sender's own accounts are searched too, so money can move
  // between them.
  return holdersAt(sender.portal, sender.state.host)
    .flatMap((holder) => holder.state.accounts.map((account) => ({ holder, account })))
    .find(({ account }) => account.number === number || account.iban === number);
}

/**
 * It never returns, so it can stand on the right of `??` or `||` and leave the type of the left
 * side narrowed.
 */
function invalid(what: string): never {
  return refuse(400, 'VALIDATION', `Invalid ${what}`);
}

/**
 * Accepts an empty string but not a missing value. Letters beyond A to Z are refused, as are signs
 * such as `&` and `/`.
 */
function plainText(value: unknown, what: string): string {
  return typeof value === 'string' && /^[A-Za-z0-9 .,-]*$/.test(value) ? value : invalid(what);
}

/**
 * Checks the paying side for both routes. The account id must be a number, as the comparison is
 * strict, and the amount a string such as "12.50". An amount that rounding to the currency would
 * change is refused, as 10.005 is where the currency has two decimals.
 */
function debit(holder: Holder, accountId: unknown, amount: unknown, currency: unknown) {
  const account = holder.state.accounts.find(({ id }) => id === accountId) ?? invalid('sender account');
  if (currency !== account.currency) invalid('currency');
  const isAmount = typeof amount === 'string' && /^\d+(\.\d{1,3})?$/.test(amount) && Number(amount) > 0;
  if (!isAmount || roundMoney(Number(amount), account.currency) !== Number(amount)) invalid('amount');
  // Nothing is set aside here. `execute` checks the funds again when the money moves.
  requireFunds(account, Number(amount));
  return { account: account.number, amount: Number(amount) };
}

/**
 * An amount equal to the whole balance is allowed.
 */
function requireFunds(account: Account, amount: number): void {
  if (amount > account.amount) refuse(400, 'INSUFFICIENT_FUNDS', 'Insufficient funds');
}

function outgoingOrder(holder: Holder, body: JsonRecord): Order {
  const [payee, bank, details] = [
    record(body.beneficiary_details),
    record(body.beneficiary_account),
    record(body.transfer_details),
  ];
  const iban = text(bank.iban);
  // The IBAN must arrive in its normalised form already; it is not tidied up for the caller.
  if (normalizeIban(iban) !== iban) invalid('IBAN');
  // The first two letters of the IBAN choose the country, and both ids in the body must agree with
  // it. An IBAN that starts with DE needs 8 in `country_id` and in `bank_country_id`. A country
  // outside the list is refused.
  const countryId = COUNTRIES.find(({ abbreviation }) => iban.startsWith(abbreviation))?.id;
  if (!countryId || payee.country_id !== countryId || bank.bank_country_id !== countryId) invalid('country');
  if (!payee.address || !payee.city || !bank.swift) invalid('beneficiary');
  return {
    ...debit(holder, record(body.sender_account).id, details.amount, details.currency),
    partnerName: plainText(payee.company, 'beneficiary name') || invalid('beneficiary name'),
    partnerAccount: iban,
    narrative: plainText(details.narrative, 'narrative'),
  };
}

/**
 * The currency is compared with the recipient's account here and with the sender's in `debit`, so
 * both accounts must share it. The order keeps the recipient's account number even if the request
 * gave an IBAN.
 */
function internalOrder(holder: Holder, body: JsonRecord): Order {
  const { amount, currency_code: currency } = record(body.amount);
  const recipient = recipientOf(holder, text(body.recipient_account_number)) ?? invalid('recipient account');
  if (recipient.account.currency !== currency) invalid('currency');
  return {
    ...debit(holder, body.sender_account_id, amount, currency),
    partnerName: recipient.holder.state.profile.companyName,
    partnerAccount: recipient.account.number,
    narrative: plainText(body.narrative, 'narrative'),
  };
}

async function create(context: ApiContext, route: Transfer['route']): Promise<Response> {
  const { holder } = context.var;
  // `||` refuses an empty header as well as a missing one.
  const idempotencyKey = context.req.header('idempotency-key') || invalid('idempotency key');
  const request = await bodyOf(context);
  // Repeating a key with an equal body answers with the first transfer again and creates nothing,
  // so a caller can safely retry after a lost answer. The same key with another body is a
  // conflict. The comparison ignores the order of object keys.
  let transfer = holder.state.transfers.find((earlier) => earlier.idempotencyKey === idempotencyKey);
  if (transfer && !isDeepStrictEqual(transfer.request, request))
    refuse(409, 'IDEMPOTENCY', 'The key belongs to another transfer');
  if (!transfer) {
    const order = route === 'internal' ? internalOrder(holder, request) : outgoingOrder(holder, request);
    // Fixed at creation, with the threshold itself included. A later change of the holder's limit
    // does not affect this transfer.
    const needsDocument = order.amount >= holder.state.documentsMandatoryFrom;
    transfer = {
      ...order,
      id: holder.nextId(),
      route,
      idempotencyKey,
      request,
      needsDocument,
      documents: [],
      authorised: false,
    };
    holder.state.transfers.push(transfer);
  }
  return context.json({ id: transfer.id, is_documents_mandatory: transfer.needsDocument });
}

/** The transfer of the path, which must still wait for its authorisation. */
export function waitingTransfer({ req, var: { holder } }: ApiContext): Transfer {
  // The id in the path is text, so the numeric id is turned into text for the comparison.
  const transfer = found(
    holder.state.transfers.find(({ id }) => String(id) === req.param('id')),
    'Transfer',
  );
  return transfer.authorised ? refuse(409, 'ALREADY_AUTHORISED', 'The transfer was already authorised') : transfer;
}

/**
 * The balance changes first, because the row records it as `balanceAfter`. The current time, say
 * 2024-03-05T14:07:30Z, is cut into the date 2024-03-05 and the time 14:07.
 */
function book(holder: Holder, row: Omit<NewRow, 'date'>): void {
  const account = holder.account(row.account);
  account.amount = roundMoney(account.amount + row.amount, account.currency);
  holder.addRows([{ ...row, date: nowIso().slice(0, 10), time: nowIso().slice(11, 16), balanceAfter: account.amount }]);
}

function execute(holder: Holder, transfer: Transfer): void {
  const { id, account, amount, partnerName, partnerAccount, narrative, documents } = transfer;
  const sender = holder.account(account);
  // The balance may have fallen since the transfer was created. The check stands before any
  // change, so a refusal leaves the transfer waiting and it can be authorised later.
  requireFunds(sender, amount);
  transfer.authorised = true;
  const recipient = recipientOf(holder, partnerAccount);
  // False when no account of this bank matches, and also when the recipient's account has another
  // currency. In both cases only the sender's side is booked, and with no type set its row is
  // described as SEPA_OUTGOING.
  const isWithinBank = recipient?.account.currency === sender.currency;
  // Inside the bank a transfer is one thing, with one id and one type on both sides, by whichever route it was sent.
  const both = { id, narrative, type: isWithinBank ? 'INTERNAL' : undefined };
  // Only the sender's row takes the documents along.
  book(holder, { ...both, account, amount: -amount, partnerName, partnerAccount, documents });
  if (!isWithinBank) return;
  const from = { partnerName: holder.state.profile.companyName, partnerAccount: account };
  book(recipient.holder, { ...both, account: recipient.account.number, amount, ...from });
}

export function transferRoutes(api: Api): void {
  api.get('/dictionary/countries', (context) => context.json({ countries: COUNTRIES }));

  api.get('/transfer/outgoing/beneficiary-bank-information', (context) => {
    const iban = context.req.query('iban') ?? '';
    if (normalizeIban(iban) !== iban || !/^[A-Z]{2}/.test(iban)) invalid('IBAN');
    return context.json({
      ...bankOf(iban),
      supportedSystems: ['SCT', 'SWIFT'],
      isInternalRecipient: recipientOf(context.var.holder, iban) !== undefined,
    });
  });

  api.get('/transfer/internal/account-identification', (context) => {
    const { holder } = context.var;
    if (!holder.state.accounts.some(({ id }) => String(id) === context.req.query('sender-account-id')))
      invalid('sender account');
    // The number may also be an IBAN. The answer always gives the account number and the currency,
    // and does not name the customer.
    const { account } = found(recipientOf(holder, context.req.query('number') ?? ''), 'Account');
    return context.json({ account: { number: account.number, currency: { name: account.currency } } });
  });

  api.post('/v2/transfer/outgoing', (context) => create(context, 'outgoing'));
  api.post('/transfer/internal', (context) => create(context, 'internal'));

  // `waitingTransfer` runs before `startChallenge`, so no challenge is opened for a transfer that
  // is already authorised. The action name, such as `payment_100012`, ties the later confirmation
  // to this one transfer.
  api.get('/v2/transfer/:route/:id/authorize/request-challenge', (context) => {
    const challenge = startChallenge(context.var.holder, `payment_${waitingTransfer(context).id}`);
    return context.json({ ...challenge, channel: context.req.query('channel') });
  });

  // The last step, after creating the transfer, requesting the challenge and confirming the code.
  // Every check comes before `execute`. A refusal for a missing document leaves the verification
  // in place, so the caller can add the document and try again while it lasts.
  api.patch('/v2/transfer/:route/:id/authorize', (context) => {
    const transfer = waitingTransfer(context);
    if (transfer.route !== context.req.param('route')) invalid('transfer route');
    requireVerification(context, `payment_${transfer.id}`);
    if (transfer.needsDocument && transfer.documents.length === 0) refuse(400, 'DOCUMENTS', 'A document is required');
    execute(context.var.holder, transfer);
    return context.json({ id: transfer.id, state: 'COMPLETED' });
  });
}
