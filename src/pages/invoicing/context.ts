/** What every invoice screen is drawn from: who looks, from where, how fresh the data are, and what has been done. */

import type { Nodes, ScreenNode } from '#pages/kit/screens/nodes';
import { SERVICE_NAME } from '#shared/addresses';
import { getOrCreate } from '#shared/collections';
import { localDay, localTime } from '#shared/days';
import type { InvoiceFacts, InvoiceForm, InvoiceJournalEntry } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { kindLabel } from './words/invoice';

/** What a control of these screens asks for. The module's frame carries it out. */
export type InvoicesAct =
  | {
      a:
        | 'noop'
        | 'menu'
        | 'back'
        | 'drop'
        | 'orders'
        | 'trips'
        | 'close'
        | 'add-line'
        | 'create'
        | 'send'
        | 'record'
        | 'cancel';
    }
  | { a: 'filter'; state: string }
  | { a: 'select' | 'open' | 'open-send' | 'pdf' | 'edit' | 'delete'; id: number }
  | { a: 'from-order' | 'create-order'; order: string }
  | { a: 'new'; type?: InvoiceForm }
  | { a: 'apa'; period: string }
  | { a: 'sheet'; kind: 'send' | 'payment' | 'cancel' }
  | { a: 'copy'; link: string }
  | { a: 'remove-line'; line: number }
  | { a: 'toggle-bill'; bill: string }
  | { a: 'topup'; period: string; amount_minor: number };

export type InvoiceNode = ScreenNode<InvoicesAct>;
export type InvoiceNodes = Nodes<InvoicesAct>;

/** The acts of each invoice, the oldest first. */
export type Journal = ReadonlyMap<number, readonly InvoiceJournalEntry[]>;

export interface InvoiceContext extends Omit<InvoiceFacts, 'journal'> {
  journal: Journal;
  /** When what is on screen was read from the service. */
  readAt: string | null;
  /** It is a kept copy. */
  offline: boolean;
  readOnly: boolean;
}

export function ctxOf(
  { journal, ...facts }: InvoiceFacts,
  readAt: string | null,
  offline: boolean,
  readOnly = false,
): InvoiceContext {
  const byInvoice = new Map<number, InvoiceJournalEntry[]>();
  for (const entry of journal) getOrCreate(byInvoice, entry.id, () => []).push(entry);
  return { ...facts, journal: byInvoice, readAt, offline, readOnly };
}

export function canIssue({ can, readOnly }: Pick<InvoiceContext, 'can' | 'readOnly'>): boolean {
  return can.issue && !readOnly;
}

/** When this computer read it, on its own clock: "14:02", with the day when it is not today's. */
function readWords(at: string): string {
  const moment = Date.parse(at);
  const day = localDay(moment);
  return joinPresent([localTime(moment), day !== localDay() && dayLong(day)]);
}

export function statusWords(ctx: InvoiceContext): string {
  const { readAt, offline } = ctx;
  if (!readAt) return offline ? 'Not connected · nothing kept on this Mac yet' : 'Reading…';
  const moment = readWords(readAt);
  return offline ? `Kept from ${moment} · not connected` : `Up to date · ${moment}`;
}

/** The head shows the freshness only until the first refresh, so the foot always says it. */
export function footWords(ctx: InvoiceContext, extra?: string): string {
  return joinPresent([statusWords(ctx), extra]);
}

/** "As of 14:02" */
export function asOf(ctx: InvoiceContext): string | null {
  return ctx.readAt && `As of ${readWords(ctx.readAt)}`;
}

export function crumbsOf({ company, kind }: InvoiceContext, ...parts: string[]): string[] {
  return [`${company} · ${kindLabel(kind)}`, 'Invoices', ...parts];
}

export const SERVICE_ADDS_UP = `Totals and VAT are worked out by ${SERVICE_NAME}, never by this Mac.`;
