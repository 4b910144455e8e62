/*
 * Connects the bridge's payment calls to the modules that draft, check, send, approve and follow
 * payments. Arguments arrive from outside the type checker's reach, so ids, texts and drafts are
 * mostly normalised here before they are handed on. A payment usually passes from a draft, through
 * the questions about earlier payments and present obstacles, to execution or to an owner's
 * approval. The helpers above the table hold what takes more than one call, such as working out
 * what is still owed or adding warnings to the list.
 */
import type { Operations, Sender } from '#bridge/operations';
import { indicativeQuote } from '#core/bank/connector';
import { paymentsInRow } from '#core/bank/portal/payments';
import type { PaymentQuote } from '#core/bank/records';
import { asUser } from '#core/bank/request-budget';
import * as router from '#core/bank/router';
import { host } from '#core/base/host';
import { mapInSteps, promptly } from '#core/base/steps';
import { readPaper } from '#core/documents/files';
import { getInvoice } from '#core/documents/ingest/stored';
import { shownDocument } from '#core/documents/rights';
import { assertCan, canAct, roleRefusal } from '#core/identity/access';
import { changed, markDirtyLazy } from '#core/sharing/changed';
import { withRecordEntries } from '#core/sharing/records';
import { perCompany } from '#core/store/per-company';
import { moneyDirectionOf } from '#shared/document-kinds';
import type { PaymentDraft } from '#shared/payment-draft';
import { idOf, isOneOf, numberOr, text, textOrNull, texts } from '#shared/values';
import { askOwner, decide, listApprovals, recordWithProof } from './approval';
import { hasDecider } from './approval/deciders';
import type { DecisionWord } from './approval/decisions';
import { addBeneficiary, type BeneficiaryForm, listBeneficiaries, removeBeneficiary } from './beneficiaries';
import { payDirectoryStatus, publishPayDirectory, resolvePayDirectory } from './directory';
import { draftFromInvoice, transferType } from './drafts';
import { accountWords, paidBefore, rivalWords } from './earlier';
import { approvedSum, asBilled } from './earlier/billed';
import { paidForDocuments } from './earlier/certain';
import { readBanksAside, unreadWords } from './earlier/read-banks';
import { restToPay } from './earlier/rest';
import { executePayment } from './execute';
import { cancelPayment, refreshAtBank } from './follow';
import { listOutgoingCompany, paymentRow } from './intents';
import { whyNotNow } from './not-now';
import { accountsToChoose, type PayeeAccount } from './payee-accounts';
import { readDraft } from './read-draft';
import type { ListedPayment, PaymentResume } from './records';

/** For what is still owed of the document, or for all of it when that is nothing. It names no account that is in question. */
function draftOfDocument(documentId: number): PaymentDraft & { accounts: PayeeAccount[] } {
  const document = getInvoice(documentId);
  if (!document) throw new Error('Invoice not found');
  // Refused before any sum is worked out, so that a document for incoming money never becomes a
  // payment draft.
  if (moneyDirectionOf(document) === 'in') {
    throw new Error('This document is for money that comes in, so there is nothing to pay.');
  }
  // An approved sum takes the place of the document's own, and amount and currency are replaced
  // together so that the two always belong to each other.
  const asked = approvedSum({ mcId: document.managedClientId, sourceInvoiceId: documentId });
  const { amount: total, currency } = asked ?? { amount: document.total, currency: document.currency };
  const draft = draftFromInvoice({ ...document, total, currency }, '', transferType(currency, document.vendor));
  const rest = restToPay(draft.amount, draft.currency, paidForDocuments([documentId]).get(documentId) ?? []);
  const accounts = accountsToChoose(document);
  // When there are accounts to choose from, the three bank fields are cleared and the choice goes
  // along in accounts. With none this is false, which spreads to nothing and leaves the draft's
  // own account in place.
  const inQuestion = accounts.length > 0 && { beneficiaryIban: null, beneficiaryBic: null, beneficiaryBank: null };
  // The order of the spreads matters: the cleared fields must come after the draft to override it.
  // With 1200 billed and 200 paid the amount is 1000; once all 1200 are paid the rest is 0 and the
  // full 1200 is offered again.
  return { ...draft, ...inQuestion, amount: rest || draft.amount, documentPath: document.filePath || null, accounts };
}

/** What the payment sheet says of earlier payments when it opens. Sending asks the person about them. */
function earlierWordsFor(mcId: number, draft: PaymentDraft): string | null {
  const verdict = paidBefore(asBilled({ ...draft, mcId }));
  // The verdict holds either a refusal or a remark on earlier payments, and the sheet shows both
  // as plain words. Nothing is blocked here.
  return verdict && ('refusal' in verdict ? verdict.refusal : verdict.earlier);
}

/** To look for rivals takes a while in a large ledger, so it pauses after each payment. */
function listWithRivals(mcId: number): Promise<ListedPayment[]> {
  const list = mapInSteps(listOutgoingCompany(mcId), 1, (payment) => {
    // The full row is loaded only for payments that are still open; for the others both warnings
    // are null and no search is made.
    const row = isOneOf(payment.status, ['pending', 'awaiting_owner', 'awaiting_bank']) ? paymentRow(payment.id) : null;
    // A payment that is awaiting its bank gets no rival warning, but it is still checked for
    // another account.
    const isHere = payment.status !== 'awaiting_bank';
    return { ...payment, rival: row && isHere ? rivalWords(row) : null, otherAccount: row && accountWords(row) };
  });
  return promptly(list);
}

async function pickDocument(): Promise<string | null> {
  const { dialogs, windows } = host();
  // Only the first chosen file is used. Closing the dialog leaves path undefined, which is
  // answered with null and not as an error.
  const [path] = await dialogs.openFiles({
    parent: windows.focused() ?? windows.pages()[0],
    title: 'Attach payment document',
    filters: [{ name: 'Documents', extensions: ['pdf', 'jpg', 'jpeg', 'png', 'webp', 'heic'] }],
  });
  if (!path) return null;
  // The result is not needed; the file is read so that a failure comes up while the person is
  // choosing it, and not when the payment is sent.
  await readPaper(path);
  return path;
}

/** A payment can be made without a quote, so a bank that gives none answers an empty one. */
function quote(mcId: number, draft: PaymentDraft): Promise<PaymentQuote> {
  // Every rejection is answered this way, a lost connection included, so the sheet cannot tell a
  // missing quote from a failed request.
  return router.getPaymentQuote(mcId, draft).catch(() => indicativeQuote(draft));
}

/** The payment sheet saves the payee of what it has sent, also for somebody who pays but prepares nothing. */
function changeBeneficiaries<Result>(mcId: number, write: () => Result): Result {
  // Either right is enough. assertCan is reached only by somebody who may not execute, and it
  // stops the call before anything is written.
  if (!canAct(mcId, 'payments.execute')) assertCan(mcId, 'payments.draft');
  const result = withRecordEntries(mcId, write);
  // Comes after the write, so a write that throws marks nothing as changed.
  markDirtyLazy(mcId, 'payments');
  return result;
}

/**
 * The first argument, the sender, is used by none of these. Most calls name the company next, but
 * those about a single recorded payment take the payment's id instead.
 */
export const paymentOperations = {
  // The company id is ignored, because the draft takes its company from the document itself. The
  // document id goes through shownDocument before anything is read from it.
  paymentDraftFromInvoice: (_sender: Sender, _id: number, documentId: number) =>
    draftOfDocument(shownDocument(documentId)),
  paymentEarlier: (_sender: Sender, id: number, draft: PaymentDraft) => earlierWordsFor(idOf(id), readDraft(draft)),
  /** `resumeKey` is that of a recorded payment. */
  paymentProblem: async (_sender: Sender, id: number, draft: PaymentDraft, resumeKey?: string | null) =>
    roleRefusal(idOf(id), 'payments.execute') ??
    whyNotNow(idOf(id), readDraft(draft), { idempotencyKey: text(resumeKey) }),
  // A count that is missing or not a number is taken as 0.
  paymentRoom: (_sender: Sender, id: number, count: number) => paymentsInRow(idOf(id), numberOr(count, 0)),
  paymentReadBanks: (_sender: Sender, id: number) => readBanksAside(idOf(id)),
  paymentUnreadBanks: (_sender: Sender, id: number) => unreadWords(idOf(id)),
  paymentBeneficiaryLookup: (_sender: Sender, id: number, iban: string) =>
    asUser(() => router.lookupBeneficiaryBank(idOf(id), text(iban))),
  paymentInternalRecipientLookup: (_sender: Sender, id: number, fromAccount: string, number: string) =>
    router.lookupInternalRecipient(idOf(id), text(fromAccount), text(number)),
  paymentResendOtp: (_sender: Sender, id: number, action: string, channel?: string) =>
    asUser(() => router.resendPaymentChallenge(idOf(id), text(action), text(channel) || undefined)),
  paymentPickDocument: (_sender: Sender) => pickDocument(),
  paymentQuote: (_sender: Sender, id: number, draft: PaymentDraft) => quote(idOf(id), readDraft(draft)),
  // A first attempt comes without resume, and its parts are then normalised from nothing. A
  // repeated one brings the key of the recorded payment, the verification token if there is one,
  // and what the person has already been told.
  paymentExecute: (_sender: Sender, id: number, draft: PaymentDraft, resume?: PaymentResume | null) =>
    executePayment(idOf(id), readDraft(draft), {
      idempotencyKey: text(resume?.idempotencyKey),
      verificationToken: textOrNull(resume?.verificationToken),
      told: texts(resume?.told),
    }),
  // Returns a promise, since the search for rivals is spread over many small steps.
  paymentList: (_sender: Sender, id: number) => listWithRivals(idOf(id)),
  paymentCancel: (_sender: Sender, id: number, paymentId: number) => cancelPayment(idOf(id), idOf(paymentId)),
  paymentRefreshAtBank: (_sender: Sender, paymentId: number) => refreshAtBank(idOf(paymentId)),

  paymentHasDecider: (_sender: Sender, id: number) => hasDecider(idOf(id)),
  // Goes through changed, under the same 'payments' name that changeBeneficiaries marks, so that a
  // new request counts as a change to the company's payments.
  paymentAskOwner: (_sender: Sender, id: number, draft: PaymentDraft, note?: string | null, told?: string[]) =>
    changed(idOf(id), 'payments', () => askOwner(idOf(id), readDraft(draft), textOrNull(note), texts(told))),
  approvalsList: (_sender: Sender, id: number) => listApprovals(idOf(id)),
  // The decision is passed on as text, so its type here is no proof that the word is a known one.
  // The version is optional and becomes null when absent.
  approvalDecide: (
    _sender: Sender,
    id: number,
    recordId: string,
    decision: DecisionWord,
    note?: string | null,
    version?: string | null,
  ) => decide(idOf(id), text(recordId), text(decision), textOrNull(note), { version: textOrNull(version) }),
  // Takes no company id; the payment's id is all that says which company this concerns.
  paymentRecordApproval: (_sender: Sender, paymentId: number, proofPath: string, note?: string | null) =>
    recordWithProof(idOf(paymentId), text(proofPath), textOrNull(note)),

  beneficiariesList: perCompany((_sender: Sender, id: number) => listBeneficiaries(idOf(id))),
  beneficiariesAdd: perCompany((_sender: Sender, id: number, payee: BeneficiaryForm) =>
    changeBeneficiaries(idOf(id), () => addBeneficiary(idOf(id), { ...payee })),
  ),
  beneficiariesRemove: perCompany((_sender: Sender, id: number, beneficiaryId: number) =>
    changeBeneficiaries(idOf(id), () => removeBeneficiary(idOf(id), idOf(beneficiaryId))),
  ),

  payDirectoryStatus: (_sender: Sender, id: number) => payDirectoryStatus(idOf(id)),
  // The passphrase is optional: without one, null is handed on.
  payDirectoryPublish: (_sender: Sender, id: number, passphrase?: string | null) =>
    asUser(() => publishPayDirectory(idOf(id), textOrNull(passphrase))),
  payDirectoryResolve: (_sender: Sender, id: number, uid: string) => resolvePayDirectory(idOf(id), text(uid)),
} satisfies Operations;
