/** What the dashboard's widgets are, and what each of them draws from. */
import type { DashboardSummary } from '#core/homes/dashboard/records';
import type { OrdersWaiting } from '#core/provisioning/orders/lists';
import type { NetworkEvent } from '#core/reconcile/events/record';
import type { SyncAccountStatus } from '#core/sync/overview/record';
import type { Content } from '#pages/kit/el';
import type { LedgerFilter } from '#pages/navigation/ledger-link';
import type { RouteParams } from '#pages/navigation/routes';
import type { OwedModel } from '#pages/payments/owed';
import { asKind, COMPANY_KINDS, type CompanyKind } from '#shared/company-kind';

export type WidgetSize = 's' | 'm' | 'l';

export const SIZE_NAME: Record<WidgetSize, string> = { s: 'Small', m: 'Medium', l: 'Large' };

/** A company without a kind has widgets and a layout of its own. */
export type KindKey = CompanyKind | 'none';

export const ALL: readonly KindKey[] = [...COMPANY_KINDS, 'none'];

export function kindKeyOf(kind: unknown): KindKey {
  return asKind(kind) ?? 'none';
}

export interface DashboardView {
  /** The company's primary managed client. */
  mcId: number;
  d: DashboardSummary;
  type: CompanyKind | null;
  /** The latest first. */
  events: readonly NetworkEvent[];
  sync: SyncAccountStatus | null;
  /** What the person's companies owe them, and the sentence to show when that was not read. Null while it is read. */
  owed: { model: OwedModel | null; words: string | null } | null;
  /** The orders that wait for this person. */
  orders: OrdersWaiting | null;
  /** Opens a module, of this company unless another is named. */
  go(module: string, mcId?: number, params?: RouteParams): void;
  /** Whether the company offers the module. */
  has(module: string): boolean;
  /** Opens the payments that the filter leaves. */
  ledger(filter: LedgerFilter): void;
}

export interface HomeWidget {
  id: string;
  title: string;
  /** One sentence for the list of widgets to add. */
  blurb: string;
  /** The name of an icon of the catalogue. */
  icon: string;
  sizes: readonly WidgetSize[];
  /** The size in which it is added. */
  size: WidgetSize;
  types: readonly KindKey[];
  link?: { module: string; label: string; params?: RouteParams };
  /** Says what is open or done, which nobody knows before the whole company has arrived on this Mac. */
  needsAll?: true;
  /** Says what the banks hold or moved, which nobody knows before their ledgers have arrived. */
  needsLedger?: true;
  /** Writes the heading as a small label, without the icon. */
  eyebrow?: boolean;
  /** In place of the title. */
  heading?(view: DashboardView): string;
  /** A word beside the heading; empty for none. */
  aside?(view: DashboardView): string;
  render(view: DashboardView, size: WidgetSize): Content;
}
