/** The words that several steps say of an import's lines. */
import { fmtMoney } from '#pages/kit/format';
import type { ImportLine } from '#shared/import/lines';
import type { ImportProgress } from '#shared/import/sessions';
import { formatCount } from '#shared/written-money';

const TYPE_WORDS = {
  invoice: 'invoice',
  receipt: 'receipt',
  credit_note: 'credit note',
  proforma: 'pro-forma',
  other: 'document',
} as const satisfies Record<ImportLine['docType'], string>;

export function kindWords({ side, docType }: Pick<ImportLine, 'side' | 'docType'>): string {
  return `${side === 'sales' ? 'Sale' : 'Purchase'} · ${TYPE_WORDS[docType]}`;
}

/** An amount in major units; a dash where there is none. */
export function moneyWords(amount: number | null, currency: string | null): string {
  return amount === null ? '—' : fmtMoney(amount, currency);
}

/** The line's place as the person counts: "3 of 1,204". */
export function positionWords(index: number, total: number): string {
  return `${formatCount(Math.min(index + 1, total))} of ${formatCount(total)}`;
}

export function progressWords({ phase, message, done, total }: ImportProgress): string {
  if (phase === 'done') return '';
  return total > 0 ? `${message} ${formatCount(Math.min(done, total))} of ${formatCount(total)}` : message;
}
