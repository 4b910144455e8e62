/** What the payment sheet reads before it shows. Every read falls back, so the sheet always opens. */
import type { PaymentSource } from '#core/bank/entity';
import { accessFor, can } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { toast, toastError } from '#pages/kit/toast';
import { isPortalKind } from '#shared/bank-kinds';
import { isRecent } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { bankHolding, ENABLED_TYPES, type PayAccount, pickPayBank, type SheetDraft, seedOf } from './model';

export interface PaymentSheetOptions {
  /** A draft or a recorded payment to start from. */
  draft?: SheetDraft;
  /** The draft was typed in a sheet that this one follows. */
  isTyped?: boolean;
  /** A stored document to pay. */
  invoiceId?: number;
  /** The bank to pay from. */
  bankMc?: number;
  /** The bank the person came from, which is preferred. */
  from?: number;
  /** The idempotency key of a recorded payment, which the sheet resumes. */
  resumeKey?: string;
  heading?: string;
  /** What speaks against paying it. The review repeats each. */
  cautions?: readonly string[];
  /** The earlier payments of which the person was told before the sheet opened. */
  told?: string[];
  /** Shows the payment as it was stored. */
  locked?: boolean;
}

export type Opening = Awaited<ReturnType<typeof readOpening>>;

/** An invoice may be paid in parts, so this forbids nothing. Whoever sends it all the same is asked. */
export async function tellEarlierPayment(mcId: number, draft: SheetDraft): Promise<void> {
  const earlier = await bridge.paymentEarlier(mcId, draft).catch(() => null);
  if (earlier) toast(earlier, { tone: 'error' });
}

async function startingDraft(mcId: number, { draft, invoiceId }: PaymentSheetOptions): Promise<SheetDraft | null> {
  if (draft || invoiceId === undefined) return draft ?? null;
  try {
    const ofInvoice = await bridge.paymentDraftFromInvoice(mcId, invoiceId);
    void tellEarlierPayment(mcId, ofInvoice);
    return ofInvoice;
  } catch (error) {
    toastError(error);
    return null;
  }
}

/** A portal allows so many requests an hour, and each payment takes some. The review tells the time of an older balance. */
const READ_ONCE_IN_MS = HOUR_MS;

function isWorthReading({ kind, accounts }: PaymentSource): boolean {
  const isKnown = accounts.length > 0 && accounts.every(({ readAt }) => isRecent(parseStamp(readAt), READ_ONCE_IN_MS));
  return !isKnown || !isPortalKind(kind);
}

export async function readOpening(mcId: number, options: PaymentSheetOptions) {
  const sources: PaymentSource[] = await bridge.paymentSources(mcId).catch(() => []);
  const draft = await startingDraft(mcId, options);
  const bankMc = options.bankMc ?? bankHolding(sources, draft);
  const payMc = pickPayBank(sources, options.from ?? mcId, bankMc, draft?.currency);
  const source = sources.find((each) => each.mcId === payMc);
  const paysCards = [...(source?.paymentTypes ?? []), draft?.type].includes('card_topup');
  const [live, cards, payees, capabilities, session, hasDecider] = await Promise.all([
    !source || isWorthReading(source) ? bridge.bankAccounts(payMc).catch(() => []) : [],
    paysCards ? bridge.bankCards(payMc).catch(() => []) : [],
    bridge.beneficiariesList(mcId).catch(() => []),
    bridge.bankCapabilities(payMc).catch(() => null),
    bridge.sessionStatus().catch(() => null),
    bridge.paymentHasDecider(payMc).catch(() => true),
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
    /** Whose money it is. */
    company: accessFor(payMc)?.companyName ?? null,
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
    canAskOwner: session?.state === 'active' && hasDecider && !options.resumeKey && can(payMc, 'payments.draft'),
  };
}
