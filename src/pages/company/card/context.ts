import type { CardOp, CardView } from '#shared/company/card/records';

/** What the screen gives its header and its sections. */
export interface CardContext {
  mcId: number;
  /** The latest answer. While an editor is open it can be newer than what is drawn. */
  view: CardView;
  /** Whether the card stands on the company's own page. */
  isEmbedded: boolean;
  signal: AbortSignal;
  /** The last failure of a change, by the path of its field, item or list. */
  notes: Map<string, string>;
  /** The kind chosen for the next document, and what is said of the last. */
  adding: { docType: string; note: string; isBusy: boolean };
  kind: { value: HTMLElement; why: HTMLElement };
  /** Makes a block once, so that no repaint repeats its reads. Nothing is kept of a null. */
  once(name: string, make: () => HTMLElement | null): HTMLElement | null;
  /** Holds back every paint until the answered function is called. */
  holdPaint(): () => void;
  paint(): void;
  show(view: CardView): void;
  refresh(): Promise<void>;
  /** Sends a change. Its failure becomes the note at the key. */
  edit(ops: CardOp[], key: string): Promise<void>;
  /** Tells the company's other views of a change. */
  announce(): void;
  /** The person has gone on to another screen. */
  leave(): void;
}
