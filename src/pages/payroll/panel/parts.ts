/** What a tab is given, and the small pieces that several tabs draw. */
import '../payroll.css';
import type { ListedPayment } from '#core/payments/records';
import type { bridge } from '#pages/kit/bridge';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import type { Surface } from '#pages/kit/surfaces';
import { muted, prose } from '#pages/kit/text';
import type { RulePackInfo } from '#shared/payroll/records';
import type { Payroll, TabId } from './model';

type PaymentRoom = Awaited<ReturnType<typeof bridge.paymentRoom>>;

export interface PanelState extends Payroll {
  tab: TabId;
  /** The key of the crew profile that is open. */
  person: string | null;
  /** The rule packs as they hold in the month of a run that is blocked by them. `packs` has this month's. */
  packsOfRun: RulePackInfo[] | null;
  /** The month to compute. */
  period: string;
  /** What waits for the owner or at a bank, and would go to another account than payroll has by now. */
  astray: ListedPayment[];
  /** How many salaries can be paid now, and when the next one can. Null if all can. */
  room: PaymentRoom;
}

export interface Panel {
  mcId: number;
  /** The bank from whose tab the person came. */
  from?: number;
  surface: Surface;
  state: PanelState;
  /** Paints with these changes, without reading again. */
  show(changes: Partial<PanelState>): void;
  /** Reads everything again. A failure is shown, and the lists stay as they were. */
  reread(): Promise<void>;
}

/** What a tab is for, with its actions beside it. */
export function tabHead(note: Content, ...actions: Content[]): HTMLElement {
  return el('div', { class: 'pr-tab-head' }, prose(note), row({}, ...actions));
}

export function withDetail(main: Content, detail: Content): HTMLElement {
  return stack({ gap: 0 }, main, detail && muted(detail));
}

export function rowActions(...actions: Content[]): HTMLElement {
  return row({ gap: 1, justify: 'end' }, ...actions);
}
