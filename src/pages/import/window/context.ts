/** What the steps of the import's window share: the state of the page, its places, and its way to call the core. */
import type { bridge } from '#pages/kit/bridge';
import type { ImportReadAnswer } from '#shared/import/lines';
import type { ReadOptions } from '#shared/import/platforms';
import type { ImportSummary, LineView, PaymentCandidate } from '#shared/import/sessions';

export const STEPS = ['source', 'lines', 'files', 'sync'] as const;

export type Step = (typeof STEPS)[number];

export interface PageState {
  step: Step;
  companies: Awaited<ReturnType<typeof bridge.importCompanies>>;
  /** The chosen company's primary managed client. */
  mcId: number | null;
  /** How the export was read, until an import starts from it. */
  read: ImportReadAnswer | null;
  /** What the person said of that export. The rest of its options the core tells from the file. */
  answers: Partial<ReadOptions>;
  session: ImportSummary | null;
  view: LineView | null;
  /** Where the chosen payment stands among those shown. */
  chosen: number;
  /** The person chose that payment. Otherwise it is only the best there is. */
  chosenByHand: boolean;
  /** Where the file on screen stands among the line's. */
  filePlace: number;
  /** What a search found; null while the line's own payments are shown. */
  found: PaymentCandidate[] | null;
  /** What is typed into the search. */
  query: string;
  busy: boolean;
}

export interface ImportPage {
  state: PageState;
  body: HTMLElement;
  foot: HTMLElement;
  paint(): void;
  go(step: Step): void;
  /**
   * Runs one call at a time, and drops any that is asked for meanwhile. Null for one that was dropped or has failed,
   * whose sentence is shown.
   */
  run<Answer>(call: () => Promise<Answer>, label?: string): Promise<Answer | null>;
}
