/** Sending a portal transfer: the first call creates it and asks for a one-time code, the second authorises it. */
import { attempt } from '#core/base/background';
import { log } from '#core/base/log';
import { paymentRefusal } from '#core/ledger/company-rules';
import { canBePaidBy } from '#core/payments/booked';
import { isNamedByBank, isTransferOfAnother, noteNamedByBank } from '#core/payments/intents';
import { type BankTransaction, isSettledState } from '#shared/bank-records';
import { addDays } from '#shared/days';
import { errorText } from '#shared/errors';
import { compactIban } from '#shared/iban';
import { currencyDecimals } from '#shared/money';
import type { PaymentDraft } from '#shared/payment-draft';
import { numberOrNull, record, text } from '#shared/values';
import { isPortalBank, TOLVIK_PAYMENT_TYPES } from '../capabilities';
import { bankStatusOf, isDefiniteRejection, type PreAuthCode, WebbankError, wasHeldBack } from '../errors';
import type {
  BankChallenge,
  BeneficiaryBankInfo,
  PaymentInDoubt,
  PaymentOrder,
  PaymentSubmitResult,
  PaymentTrace,
} from '../records';
import { roomForPayments, whyNoRoom } from '../request-budget';
import { forgetPrimedAccounts } from './accounts';
import { getTransferAttachments, uploadTransferAttachment } from './attachments';
import { countryIdForIban, findAccount, forgetBank, lookupBeneficiaryBank, requestsForBank } from './beneficiaries';
import { verification } from './cards';
import { liveTransactions, readTransaction } from './history';
import { pickStr } from './normalize';
import { apiPath, withQuery } from './paths';
import { bankSafeText } from './safe-text';
import { call, write } from './session';
import { isLoggedIn } from './token';

const DEFAULT_CHANNEL = 'nativeApp';
const CHALLENGE_KIND = 'plainOtp';
/** How far a computer's clock may be off. */
const CLOCK_MARGIN_DAYS = 7;
const LONGEST = { name: 70, address: 70, city: 35, narrative: 140 };
const NOT_FOUND =
  'The bank does not find this transfer. If that does not change, and nobody released it on the bank’s site or in its app, cancel it under Payments and pay it anew.';
/** Its key came with another address of the payee, which only the device that sent it knows. */
const BEGUN_OTHERWISE =
  'The bank knows this transfer from an earlier attempt, and does not let it go on from here. If nobody released it on the bank’s site or in its app, cancel it under Payments and pay it anew.';
/** The states of a transfer that was never authorised, or that came to nothing. */
const UNPAID_STATE = /authori[sz]ation|draft|cancel|reject|declin|fail|expired/i;

/** How many requests each step takes. */
const STEPS = { signIn: 4, create: 1, document: 2, code: 3 };
/** Roughly, for a sign-in with what is then read. */
const FIRST_READ = 8;
/** The bank's news, while somebody pays in a row. */
export const READ_MEANWHILE = 3;

interface Transfer {
  route: 'internal' | 'outgoing';
  id: string;
}

/** The bank was not told to pay. Any other code would leave the payment in doubt. */
function notPaid(sentence: string, code: PreAuthCode): WebbankError {
  return new WebbankError(sentence, 0, code);
}

/** Why the payment can't be finished within the limits on requests, of which it then spends none. Other banks set none. */
export async function whyPayLater(mcId: number, draft: PaymentDraft): Promise<string | null> {
  if (!isPortalBank(mcId)) return null;
  let requests = STEPS.create + STEPS.code;
  if (draft.documentPath) requests += STEPS.document;
  if (draft.type !== 'internal') requests += requestsForBank(mcId, compactIban(draft.beneficiaryIban));
  if (!(await isLoggedIn(mcId))) requests += STEPS.signIn;
  return whyNoRoom(mcId, requests);
}

/** How many of so many payments can go out in a row, each with its document; null if all can. */
export async function paymentsInRow(mcId: number, count: number) {
  if (!isPortalBank(mcId)) return null;
  return roomForPayments(mcId, count, (await isLoggedIn(mcId)) ? READ_MEANWHILE : READ_MEANWHILE + FIRST_READ);
}

/**
 * With an `existingTransferId` of the payment's own nothing is created: the transfer is authorised with the token, or its
 * code asked again.
 */
export async function submitPayment(mcId: number, order: PaymentOrder): Promise<PaymentSubmitResult> {
  const { draft, idempotencyKey, verificationToken, existingTransferId } = order;
  const denied = paymentRefusal(mcId, draft);
  if (denied) throw notPaid(denied, 'PAYMENTS_DISABLED');
  if (!TOLVIK_PAYMENT_TYPES.includes(draft.type)) {
    const sentence = `The ${draft.type} route isn't available yet — only SEPA, SWIFT and internal transfers are supported in this version.`;
    throw notPaid(sentence, 'ROUTE_NOT_AVAILABLE');
  }
  const route = draft.type === 'internal' ? 'internal' : 'outgoing';
  if (existingTransferId && isNamedByBank(idempotencyKey, existingTransferId)) {
    const transfer: Transfer = { route, id: existingTransferId };
    return namingTransfer(transfer, async () => {
      if (!verificationToken) await attachIfMissing(mcId, transfer, draft.documentPath);
      return resumeUnlessPaid(mcId, transfer, verificationToken);
    });
  }
  if (existingTransferId && (await isBookedAs(mcId, draft, existingTransferId))) {
    return { executed: true, bankTransferId: existingTransferId, challenge: null };
  }

  const created = await create(mcId, order);
  const transfer: Transfer = { route, id: created.id };
  return namingTransfer(transfer, async () => {
    const document = await attachDocument(mcId, transfer, draft.documentPath, created.needsDocument);
    return { ...(await resumeUnlessPaid(mcId, transfer)), ...document };
  }).catch((failure: WebbankError) => {
    // Only a code pays a transfer, and nobody has entered one for this, unless it was on another device.
    failure.isUnpaid = !existingTransferId && (failure.isUnpaid ?? true);
    throw failure;
  });
}

/**
 * Another device named the transfer, and could name any. Before it is authorised the portal does not show whom it pays, but
 * asked for the payment's own key it answers the payment's own transfer.
 */
async function isBookedAs(mcId: number, draft: PaymentDraft, transferId: string): Promise<boolean> {
  try {
    const booked = await readTransaction(mcId, transferId);
    return isSettledState(booked.state) && canBePaidBy(draft, booked);
  } catch (error) {
    if (bankStatusOf(error) === 404) return false;
    throw error;
  }
}

/** Once the transfer exists, every failure must name it, or the retry would make a second one. */
async function namingTransfer<Result>({ id }: Transfer, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    const failure = error instanceof WebbankError ? error : new WebbankError(errorText(error), 0);
    failure.bankTransferId = id;
    throw failure;
  }
}

async function resume(mcId: number, transfer: Transfer, token?: string | null): Promise<PaymentSubmitResult> {
  if (!token)
    return { executed: false, bankTransferId: transfer.id, challenge: await requestChallenge(mcId, transfer) };
  forgetPrimedAccounts(mcId);
  await write(mcId, 'PATCH', authorizePath(transfer), {}, verification(token));
  return { executed: true, bankTransferId: transfer.id, challenge: null };
}

/** A transfer that was never authorised may not be listed at all. */
async function standingOf(mcId: number, transferId: string): Promise<'paid' | 'unpaid' | 'on_its_way' | 'unlisted'> {
  try {
    const { state } = await readTransaction(mcId, transferId);
    if (isSettledState(state)) return 'paid';
    return UNPAID_STATE.test(state ?? '') ? 'unpaid' : 'on_its_way';
  } catch (error) {
    if (bankStatusOf(error) === 404) return 'unlisted';
    throw error;
  }
}

/**
 * The portal refuses to authorise a transfer twice without saying how the first time ended. Its transaction says. Where it
 * has neither, it may have dropped the transfer, or not have listed yet what somebody released elsewhere.
 */
async function resumeUnlessPaid(mcId: number, transfer: Transfer, token?: string | null): Promise<PaymentSubmitResult> {
  try {
    return await resume(mcId, transfer, token);
  } catch (error) {
    // The request never left.
    if (error instanceof WebbankError && wasHeldBack(error)) throw Object.assign(error, { isUnpaid: true });
    const wasRefused = isDefiniteRejection(error);
    if (!(error instanceof WebbankError) || !(wasRefused || error.status === 409)) throw error;
    const standing = await standingOf(mcId, transfer.id).catch(() => null);
    if (standing === 'paid') return { executed: true, bankTransferId: transfer.id, challenge: null };
    const isGone = error.status === 404 && standing === 'unlisted';
    const failure = isGone ? new WebbankError(NOT_FOUND, 404) : error;
    failure.isUnpaid = wasRefused && !isGone && (standing === 'unpaid' || standing === 'unlisted');
    throw failure;
  }
}

/**
 * Another device may have authorised the transfer, and may not have told of its id. The portal shows no key of ours, so
 * the transfer is known by its payee, sum and reference.
 */
async function unnamedTransfer(
  mcId: number,
  { draft, idempotencyKey, createdAt }: PaymentInDoubt,
): Promise<BankTransaction | undefined> {
  const latest = await liveTransactions(mcId);
  const from = addDays(createdAt.slice(0, 10), -CLOCK_MARGIN_DAYS);
  const [payee, narrative] = [
    compactIban(draft.beneficiaryIban ?? draft.toAccount),
    bankSafeText(draft.reference, LONGEST.narrative),
  ];
  return latest.transfers.find(
    (booked) =>
      booked.amount === -draft.amount &&
      booked.currency === draft.currency &&
      compactIban(booked.partnerAccount) === payee &&
      text(booked.narrative) === narrative &&
      text(booked.date) >= from &&
      !isTransferOfAnother(text(booked.id), idempotencyKey),
  );
}

export async function tracePayment(mcId: number, payment: PaymentInDoubt): Promise<PaymentTrace> {
  const { draft, idempotencyKey, transferId: named } = payment;
  const isOwn = named && (isNamedByBank(idempotencyKey, named) || (await isBookedAs(mcId, draft, named)));
  const transferId = isOwn ? named : text((await unnamedTransfer(mcId, payment))?.id);
  if (!transferId) return { state: 'unpaid' };
  const standing = await standingOf(mcId, transferId);
  if (standing === 'paid') return { state: 'paid', transferId };
  return { state: standing === 'unlisted' ? 'unpaid' : standing };
}

function authorizePath({ route, id }: Transfer): string {
  return apiPath`/api/client/v2/transfer/${route}/${id}/authorize`;
}

async function requestChallenge(
  mcId: number,
  transfer: Transfer,
  wanted = DEFAULT_CHANNEL,
  action = `payment_${transfer.id}`,
): Promise<BankChallenge> {
  // Nobody types a code that can't pay any more.
  const noRoom = whyNoRoom(mcId, STEPS.code);
  if (noRoom) throw new WebbankError(noRoom, 429, 'BUDGET_NO_ROOM');
  const query = { channel: wanted, challenge: CHALLENGE_KIND };
  const answer = await call(mcId, withQuery(`${authorizePath(transfer)}/request-challenge`, query));
  const channel = pickStr(answer, 'channel') ?? wanted;
  return {
    action: pickStr(answer, 'action') ?? action,
    challenge: pickStr(answer, 'challenge') ?? CHALLENGE_KIND,
    channel,
    channels: [channel],
  };
}

/** The portal sends the code of an internal transfer again by the outgoing route too. */
export async function resendPaymentChallenge(mcId: number, action: string, channel?: string): Promise<BankChallenge> {
  const id = /\d+/.exec(action)?.[0];
  if (!id) throw notPaid('Cannot resend: no transfer id in challenge', 'NO_TRANSFER_ID');
  return requestChallenge(mcId, { route: 'outgoing', id }, channel, action);
}

async function create(mcId: number, { draft, idempotencyKey, inDoubtSince }: PaymentOrder) {
  const senderId = await resolveAccountId(mcId, draft);
  const [path, body] =
    draft.type === 'internal'
      ? ['/api/client/transfer/internal', buildInternalCreateBody(senderId, draft)]
      : ['/api/client/v2/transfer/outgoing', await buildTransferCreateBody(mcId, senderId, draft)];
  const answer = await write(mcId, 'POST', path, body, { 'Idempotency-Key': idempotencyKey }).catch(
    (error: unknown) => {
      if (isDefiniteRejection(error)) forgetBank(mcId, compactIban(draft.beneficiaryIban));
      throw inDoubtSince && bankStatusOf(error) === 409 ? new WebbankError(BEGUN_OTHERWISE, 409) : error;
    },
  );
  const id = pickStr(answer, 'id', 'transferId', 'transfer_id');
  if (!id) throw notPaid('Bank: transfer create returned no id', 'NO_TRANSFER_ID');
  noteNamedByBank(idempotencyKey, id);
  return { id, needsDocument: record(answer).is_documents_mandatory === true };
}

/** The bank's id of the paying account, which must be in the payment's currency. */
async function resolveAccountId(mcId: number, draft: PaymentDraft): Promise<number> {
  const account = await findAccount(mcId, draft.fromAccount);
  const [from, to] = [account?.currency.toUpperCase(), draft.currency.toUpperCase()];
  if (from && to && from !== to) {
    const sentence = `This transfer needs a currency conversion (${from} → ${to}), which isn't enabled in-app yet — make it in the bank portal for now.`;
    throw notPaid(sentence, 'FX_NOT_SUPPORTED');
  }
  const id = numberOrNull(account?.id);
  if (id === null) throw notPaid('Could not resolve the sending account id', 'NO_ACCOUNT_ID');
  return id;
}

function buildInternalCreateBody(senderId: number, draft: PaymentDraft): object {
  const recipient = draft.toAccount?.replace(/\s+/g, '');
  if (!recipient) throw notPaid('A recipient Tolvik account number is required', 'NO_RECIPIENT');
  return {
    sender_account_id: senderId,
    amount: { amount: String(draft.amount), currency_code: draft.currency },
    recipient_account_number: recipient,
    exchange_id: null,
    narrative: bankSafeText(draft.reference, LONGEST.narrative),
  };
}

async function buildTransferCreateBody(mcId: number, senderId: number, draft: PaymentDraft): Promise<object> {
  const iban = compactIban(draft.beneficiaryIban);
  const bank = await lookupBeneficiaryBank(mcId, iban);
  const countryId = bank.countryId ?? (await countryIdForIban(mcId, iban));
  if (countryId === null) throw notPaid('Could not resolve the beneficiary country', 'NO_COUNTRY_ID');
  return assembleTransferCreateBody(draft, { senderId, iban, bank, countryId });
}

/** The portal asks for two decimals, whatever the currency. Rounding to them would change a dinar's third. */
function amountText({ amount, currency }: PaymentDraft): string {
  return amount.toFixed(Math.max(2, currencyDecimals(currency)));
}

/**
 * The portal demands an address, so that of the payee's bank stands in where none was typed. The sheet takes it over, so both are
 * written alike: another device, which doesn't have the sheet's, then asks for the very same payment.
 */
function placeText(typed: string | null | undefined, ofBank: string, longest: number): string {
  return bankSafeText(typed, longest) || bankSafeText(ofBank, longest) || ofBank;
}

function assembleTransferCreateBody(
  draft: PaymentDraft,
  { senderId, iban, bank, countryId }: { senderId: number; iban: string; bank: BeneficiaryBankInfo; countryId: number },
): object {
  return {
    sender_account: { id: senderId },
    beneficiary_details: {
      address: placeText(draft.beneficiaryAddress, bank.bankAddress, LONGEST.address),
      city: placeText(draft.beneficiaryCity, bank.city, LONGEST.city),
      country_id: countryId,
      zip_code: draft.beneficiaryZip || bank.zipCode,
      company: bankSafeText(draft.beneficiaryName, LONGEST.name),
    },
    beneficiary_account: {
      bank_country_id: countryId,
      bank_name: bankSafeText(draft.beneficiaryBank, LONGEST.name) || bank.bankName,
      bank_address: bank.bankAddress,
      iban,
      swift: compactIban(draft.beneficiaryBic || bank.bic),
      supported_systems: bank.supportedSystems,
    },
    transfer_details: {
      currency: draft.currency,
      amount: amountText(draft),
      narrative: bankSafeText(draft.reference, LONGEST.narrative),
      express: false,
    },
  };
}

/** A document that the bank does not insist on never stops the payment. */
async function attachDocument(
  mcId: number,
  transfer: Transfer,
  path: string | null | undefined,
  isMandatory: boolean,
): Promise<Pick<PaymentSubmitResult, 'documentAttached' | 'documentError'>> {
  if (!path) {
    if (!isMandatory) return { documentAttached: null, documentError: null };
    throw notPaid(
      'This payment requires a supporting document — attach the invoice, then pay again.',
      'DOCUMENT_REQUIRED',
    );
  }
  try {
    await uploadTransferAttachment(mcId, transfer.id, path);
    return { documentAttached: true, documentError: null };
  } catch (error) {
    if (isMandatory) throw error;
    log.warn(`[payments] optional document upload failed (continuing): ${errorText(error)}`);
    return { documentAttached: false, documentError: errorText(error) };
  }
}

/** The attempt that made the transfer may have failed to upload the document without which the bank never pays. */
function attachIfMissing(mcId: number, transfer: Transfer, path: string | null | undefined): Promise<void> {
  return attempt('[payments] attaching the document to a resumed transfer', async () => {
    if (!path || (await getTransferAttachments(mcId, transfer.id)).length > 0) return;
    await uploadTransferAttachment(mcId, transfer.id, path);
  });
}
