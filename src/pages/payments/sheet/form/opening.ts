/** What the payment sheet reads before it shows. Every read falls back, so the sheet always opens. */
import type { PaymentSource } from '#core/bank/entity';
import { bridge } from '#pages/kit/bridge';
import { fmtMoney } from '#pages/kit/format';
import { toast, toastError } from '#pages/kit/toast';
import { isOneOf } from '#shared/values';
import { ENABLED_TYPES, type PayAccount, pickPayBank, type SheetDraft, seedOf } from './model';

export interface PaymentSheetOptions {
  /** A draft or a recorded payment to start from. */
  draft?: SheetDraft;
  /** A stored document to pay. */
  invoiceId?: number;
  /** The bank to pay from. */
  bankMc?: number;
  /** The bank the person came from, which is preferred. */
  from?: number;
  /** The idempotency key of a recorded payment, which the sheet resumes. */
  resumeKey?: string;
  heading?: string;
  /** Shows the payment as it was stored. */
  locked?: boolean;
}

export type Opening = Awaited<ReturnType<typeof readOpening>>;

/** An invoice may be paid in parts, so this is said and forbids nothing. */
export async function tellEarlierPayment(mcId: number, invoiceId: number): Promise<void> {
  const payments = await bridge.paymentList(mcId).catch(() => []);
  const earlier = payments.find(
    ({ sourceInvoiceId, status }) => sourceInvoiceId === invoiceId && !isOneOf(status, ['failed', 'cancelled']),
  );
  if (!earlier) return;
  const amount = fmtMoney(earlier.amount, earlier.currency);
  toast(`This invoice has a payment of ${amount} already — look under “Payments…” before you pay it again`, {
    tone: 'error',
  });
}

async function startingDraft(mcId: number, { draft, invoiceId }: PaymentSheetOptions): Promise<SheetDraft | null> {
  if (draft || invoiceId === undefined) return draft ?? null;
  try {
    void tellEarlierPayment(mcId, invoiceId);
    return await bridge.paymentDraftFromInvoice(mcId, invoiceId);
  } catch (error) {
    toastError(error);
    return null;
  }
}

export async function readOpening(mcId: number, options: PaymentSheetOptions) {
  const sources: PaymentSource[] = await bridge.paymentSources(mcId).catch(() => []);
  const draft = await startingDraft(mcId, options);
  const payMc = pickPayBank(sources, options.from ?? mcId, options.bankMc, draft?.currency);
  const source = sources.find((each) => each.mcId === payMc);
  const [live, cards, payees, capabilities, session] = await Promise.all([
    bridge.bankAccounts(payMc).catch(() => []),
    bridge.bankCards(payMc).catch(() => []),
    bridge.beneficiariesList(mcId).catch(() => []),
    bridge.bankCapabilities(payMc).catch(() => null),
    bridge.sessionStatus().catch(() => null),
  ]);
  const accounts: PayAccount[] = live.length > 0 ? live : (source?.accounts ?? []);
  const isRecorded = Boolean(options.resumeKey || options.locked);
  const seed = seedOf(accounts, draft, isRecorded);
  const types = ENABLED_TYPES.filter(
    (type) => !capabilities || capabilities.paymentTypes.includes(type) || (isRecorded && type === seed.type),
  );
  return {
    /** The company's managed client, under which payees are saved and invoices are read. */
    mcId,
    /** The managed client of the bank that pays. */
    payMc,
    options,
    sources,
    source,
    accounts,
    cards,
    payees,
    types,
    seed,
    isRecorded,
    isSentInBankApp: capabilities?.paymentAuth === 'bank_app',
    canAskOwner: session?.state === 'active' && !options.resumeKey,
  };
}
