/** What a line can become, told from what was found for it. */
import {
  type Duplicate,
  type ImportAction,
  type ImportSummary,
  isFree,
  type LineDecision,
  type LineView,
  type PaymentCandidate,
} from '#shared/import/sessions';
import type { PageState } from '../context';

export const DECISION_WORDS: Record<ImportAction, string> = {
  match: 'Matched to a payment',
  'no-payment': 'No payment yet',
  cash: 'Paid in cash',
  skip: 'Skipped',
  'not-ours': 'Not ours',
  duplicate: 'Already held',
  enrich: 'Adds to what is held',
  bill: 'A To Pay bill',
};

type Shown = Pick<PageState, 'view' | 'found' | 'chosen'>;

export function shownPayments({ view, found }: Pick<Shown, 'view' | 'found'>): PaymentCandidate[] {
  return found ?? view?.candidates ?? [];
}

/** Goes back from what a search found to the line's own payments. */
export function endSearch(state: PageState): void {
  if (state.found) Object.assign(state, { found: null, chosen: 0, chosenByHand: false });
  state.query = '';
}

/** The chosen payment, when the line can have it. */
export function freePayment(state: Shown): PaymentCandidate | null {
  const payment = shownPayments(state)[state.chosen];
  return payment && isFree(payment) ? payment : null;
}

/** The payment that a line starts out with: the decided one, the clear one, or else the first that is free. */
export function firstChoice({ candidates, decision, clear }: LineView): number {
  const key = decision?.transferKey ?? clear;
  const place = candidates.findIndex((payment) => (key ? payment.key === key : isFree(payment)));
  return Math.max(0, place);
}

function heldDocument(duplicates: readonly Duplicate[], mustGain: boolean): number | undefined {
  const same = duplicates.find(({ strength, adds }) => strength === 'same' && (!mustGain || adds.length > 0));
  return (same ?? duplicates[0])?.invoiceId;
}

export interface Named {
  invoiceId?: number;
  billUid?: string;
}

/**
 * The decision to send; null when what it needs is not there. A held document is tied to the payment only where that
 * is the exact one, or was chosen by hand, now or earlier: the first of some weak ones is chosen by nobody.
 */
export function decisionFor(
  state: Shown & Pick<PageState, 'chosenByHand'>,
  action: ImportAction,
  named: Named = {},
): LineDecision | null {
  const { view, chosenByHand } = state;
  if (!view) return null;
  const payment = freePayment(state);
  const paid = payment && { transferKey: payment.key, transferLabel: `${payment.date ?? ''} · ${payment.label}` };
  if (action === 'match') return paid && { action, ...paid };
  if (action === 'enrich' || action === 'duplicate') {
    const invoiceId = named.invoiceId ?? heldDocument(view.duplicates, action === 'enrich');
    if (invoiceId === undefined) return null;
    const isDecided = payment?.key === view.decision?.transferKey;
    const isMeant = action === 'enrich' && (chosenByHand || isDecided || payment?.exact);
    return { action, invoiceId, ...(isMeant && paid) };
  }
  if (action === 'bill') {
    const billUid = named.billUid ?? view.bills[0]?.bill;
    return billUid === undefined ? null : { action, billUid };
  }
  return { action };
}

/** What Enter decides, whose button is the primary one. A payment that nobody chose is not matched on a mere guess. */
export function entered(state: Shown & Pick<PageState, 'chosenByHand'>): ImportAction | null {
  const suggested = state.view?.suggested ?? null;
  return suggested === 'no-payment' && state.chosenByHand && freePayment(state) ? 'match' : suggested;
}

/** The walk goes on in the order of the file, and comes back to what was left out only from its end. */
export function lineAfter(next: number, current: number, lines: number): number {
  const isLast = current >= lines - 1;
  return next > current || isLast ? next : current + 1;
}

export function acceptedWords(accepted: number): string {
  if (accepted === 0) return 'No line has a clear match';
  return `${accepted} clear ${accepted === 1 ? 'match' : 'matches'} accepted — each can be changed on its line`;
}

/** Whether the line is shown as one that still wants its files from the export's links. */
export function lacksLinked({ wantedFiles, files, fileState }: LineView, { status }: ImportSummary): boolean {
  return status === 'open' && fileState !== 'fetching' && files.length < wantedFiles;
}
