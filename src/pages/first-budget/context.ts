/** What the parts of the first budget's screen share. */
import type { LedgerFilter } from '#pages/navigation/ledger-link';
import type { Edit, Report } from './model';

/**
 * A `shown` figure stands in the focused field as it is planned, an `open` one is being typed, a `sent` one waits for the
 * report that has it, and a `refused` one is no amount.
 */
interface TypedFigure {
  text: string;
  state: 'shown' | 'open' | 'sent' | 'refused';
}

export interface Panel {
  readonly mcId: number;
  readonly mayEdit: boolean;
  /** The newest report of the year on screen. */
  readonly report: Report;
  /** By category. */
  readonly typed: Map<string, TypedFigure>;
  /** The category whose note, and the one whose months, are being edited. */
  readonly open: {
    note: { category: string; text: string } | null;
    split: { category: string; texts: string[] } | null;
  };
  /** Draws what is known, and focuses a field by its name if asked. */
  paint(focus?: string): void;
  /** Saves the plan as edited, then reads again. False when it was refused, or a later save took over. */
  save(edit: Edit, done: string): Promise<boolean>;
  /** Takes a line out of the plan, and offers it back for a while. */
  remove(category: string): Promise<void>;
  /** Payments out, in the bank's ledger. */
  openLedger(filter: Pick<LedgerFilter, 'dateFrom' | 'dateTo' | 'category'>): void;
}
