/** A VAT return run: all that the accountant files from, for one company and one period. Amounts are decimals. */
import type { VatScope, VatType } from '#shared/vat-words';
import type { TxnVatClassification } from '../bank-rows/record';
import type { EcSale, RefundKind, VatDetermination, VatStatus } from '../determinations';
import { DIR } from '../law/citations';
import type { VatFiling } from '../profile/record';

/** Stands for a currency or a counterparty that is not known. */
export const MISSING = '—';

function returnLine<Code extends string>(
  code: Code,
  side: 'output' | 'input' | 'info',
  label: string,
  articles: string,
) {
  return { code, side, label, cite: `${DIR} arts. ${articles}` };
}

/** In the order in which they stand in every return. */
export const RETURN_LINES = [
  returnLine('OUT_SALES', 'output', 'Output VAT on the company’s taxable supplies', '2(1)(a),(c), 193'),
  returnLine('OUT_RC', 'output', 'VAT self-assessed on services received under reverse charge', '44, 196'),
  returnLine('OUT_ICA', 'output', 'VAT self-assessed on intra-EU acquisitions of goods', '2(1)(b), 20, 40, 200'),
  returnLine('OUT_IMPORT', 'output', 'Import VAT that is declared here and not paid to customs', '2(1)(d), 211'),
  returnLine('IN_DOMESTIC', 'input', 'Deductible input VAT charged by suppliers', '168(a), 178(a)'),
  returnLine('IN_SELF', 'input', 'Deduction of the reverse-charge and acquisition VAT', '168(c)–(d), 178(b)–(f)'),
  returnLine('IN_IMPORT', 'input', 'Deductible import VAT', '168(e), 178(e)'),
  returnLine('SUP_EU_GOODS', 'info', 'Intra-EU supplies of goods (exempt; EC sales list)', '138, 262'),
  returnLine(
    'SUP_EU_SERVICES',
    'info',
    'Services to businesses in other member states (reverse charge; EC sales list)',
    '44, 196, 262',
  ),
  returnLine(
    'SUP_EXEMPT_CREDIT',
    'info',
    'Exports and supplies for qualifying vessels (exempt with the right to deduct)',
    '146, 148, 169(b)',
  ),
  returnLine('SUP_OUTSIDE', 'info', 'Services to customers outside the EU (place of supply abroad)', '44, 59'),
];

export type ReturnLineCode = (typeof RETURN_LINES)[number]['code'];

export interface Period {
  from: string;
  to: string;
}

/** What a paper is known by in a kept run. */
export interface PaperNames extends Pick<VatDetermination, 'invoiceId' | 'date'> {
  /** The document's vault uid. */
  ref: string | null;
  vendor: string | null;
  number: string | null;
}

export interface RunDocument extends VatDetermination, PaperNames {
  /**
   * Set if its date alone doesn't decide: it came, was corrected or was deleted after the run of its own days was kept, or no run
   * was kept for them.
   */
  late?:
    | 'counted'
    | 'counted-later'
    | 'counted-elsewhere'
    | 'to-correct'
    | 'to-decide'
    | 'corrected'
    | 'reclaimed'
    | 'removed'
    | 'unkept';
  /**
   * The kept return that has it, if that is to be corrected. It needn't be the one of its own days, since a purchase that came late
   * is deducted in a later return.
   */
  filedIn?: Period;
  /** Set where the run that was kept for these very days deducts another part of the same VAT. */
  hasOtherShare?: boolean;
  /** Set where the next run deducts it too, unless this period's is kept again. */
  inNextRun?: boolean;
  /** Set on a sale that is declared, though it may be a copy or the correction of another. */
  mayRepeat?: boolean;
  /** Papers that repeat it, and so aren't counted beside it. If `isSure` isn't set, a person has to say whether they do. */
  copies?: (PaperNames & { isSure: boolean })[];
  /** Set where a person has said what can be deducted of it. */
  isSettled?: boolean;
  /**
   * Set on a paper beside which another one of its purchase is counted: a person has said so, or nothing would be deducted of this
   * one anyway.
   */
  isPutAside?: boolean;
}

/** What a period's run makes of one document. One that is still to be read or decided adds nothing. */
export interface FiledVat extends Pick<VatDetermination, 'direction'> {
  /** The day that places it in a period. */
  date: string | null;
  /** The state in whose return it is due or deducted, if there is one. */
  state: string | null;
  /** What is owed in a return, including what is self-assessed. */
  due: number;
  selfAssessed: number;
  /** What is deducted in a return. `selfDeducted` is the part of it that was self-assessed. */
  deducted: number;
  selfDeducted: number;
  /** What a person has to answer first. The run may also ask about papers whose own answer is clear, as it does about copies. */
  question: string | null;
}

export interface ReturnDraft extends Period {
  country: string;
  vatNumber: string | null;
  currency: string;
  lines: { code: ReturnLineCode; label: string; net: number; vat: number; documents: number[]; cite: string }[];
  /** Positive to pay, negative to reclaim. */
  netDue: number;
  /** Set where these days are no return of this state: how often it takes them. */
  otherFiling?: VatFiling;
}

export interface RefundClaim {
  country: string;
  route: RefundKind;
  currency: string;
  vat: number;
  documents: number[];
  /** The last day to claim it. */
  deadline: string | null;
  belowMinimum: boolean;
  /** Set if it is for a whole year. Then less VAT is enough for a claim than for a part of a year. */
  isOfYear?: boolean;
  conditions: string;
  cite: string;
}

/** What a run files, in a few figures. */
export interface FiledFigures {
  returns: Pick<ReturnDraft, 'country' | 'currency' | 'netDue' | 'otherFiling'>[];
  refunds: Pick<RefundClaim, 'country' | 'currency' | 'vat'>[];
}

export interface EcSaleEntry extends EcSale {
  currency: string;
  documents: number[];
}

export interface OutsideFlow {
  type: VatType;
  counterparty: string;
  currency: string;
  inflow: number;
  outflow: number;
  count: number;
}

export interface Movements {
  count: number;
  byScope: Record<VatScope, number>;
  byType: { type: VatType; direction: 'in' | 'out' | 'none'; currency: string; count: number; amount: number }[];
  undocumentedSupplies: { currency: string; count: number; amount: number }[];
  toType: number;
  outsideFlows: OutsideFlow[];
}

export interface VatRunSummary extends Period {
  mcId: number;
  engineVersion: string;
  lawVersion: string;
  kbVersion: string;
  profileConfirmed: boolean;
  documents: number;
  byStatus: Record<VatStatus, number>;
  returns: ReturnDraft[];
  refunds: RefundClaim[];
  ecSales: EcSaleEntry[];
  notRecoverable: { invoiceId: number; vat: number; currency: string; reason: string }[];
  review: { invoiceId: number; reasons: string[] }[];
  /** What keeps the run from being ready. */
  gaps: string[];
  /**
   * How many bills of its days have no document yet, since they aren't paid. Every period has some, and a later run counts them, so
   * they don't keep this one from being ready.
   */
  billsToPay?: number;
  transactions: Movements;
  inputsHash: string;
}

export interface VatRunItems {
  documents: RunDocument[];
  transactions: TxnVatClassification[];
}

export interface VatRunPreview {
  summary: VatRunSummary;
  items: VatRunItems;
}

/** What the screens show of a document. They don't get its whole answer, which is long. */
export type ShownDocument = Pick<RunDocument, 'invoiceId' | 'date' | 'vendor' | 'number' | 'supplierVat'>;

/** A prepared run as the screens get it. The core holds the whole, and keeps that. */
export interface ShownVatRun {
  summary: VatRunSummary;
  items: {
    documents: ShownDocument[];
    /** The transactions whose type a person should set or confirm. */
    transactions: TxnVatClassification[];
  };
}

/** The states of documents whose VAT counts in no figure yet. */
export const UNDECIDED = ['review', 'not-read'] as const satisfies VatStatus[];

export function isWithin({ date }: Pick<RunDocument, 'date'>, { from, to }: Period): boolean {
  return Boolean(date && date >= from && date <= to);
}

/** The documents whose figures are the run's. */
export function countedIn(documents: RunDocument[], period: Period): RunDocument[] {
  return documents.filter((document) => (document.late ? document.late === 'counted' : isWithin(document, period)));
}
