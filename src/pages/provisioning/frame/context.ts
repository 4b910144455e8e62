/** The one record from which every view of provisioning is drawn. */
import type { ProvHome } from '#core/provisioning/home';
import type { ProvState } from '#core/provisioning/state';
import type { Content } from '#pages/kit/el';
import type { Surface } from '#pages/kit/surfaces';
import type { Department } from '#shared/budget/heads';
import { dayParts } from '#shared/days';
import type { AppFlavor } from '#shared/edition';

export type ProvView =
  'home' | 'orders' | 'order' | 'new' | 'stock' | 'counts' | 'suppliers' | 'places' | 'prefs' | 'trips' | 'charter';

export interface ProvHead {
  title: string;
  crumbs: readonly string[];
  chips?: Content;
  actions?: Content;
}

/** What a view opens with. A field that is left out stays as it is. */
interface Opened {
  order?: string | null;
  period?: string | null;
  count?: string | null;
}

export interface ProvContext {
  readonly s: Surface;
  readonly page: HTMLElement;
  readonly mcId: number;
  readonly label: string;
  readonly flavor: AppFlavor;
  readonly st: ProvState;
  readonly readOnly: boolean;

  view: ProvView;
  /** Null for all departments. */
  dept: Department | null;
  /** The group of the orders list. */
  group: string;
  /** What is searched for in the stock. */
  q: string;
  /** Null when it could not be read. */
  home: ProvHome | null;
  readAt: string | null;
  openOrder: string | null;
  /** The trip whose preference sheets or close-out are shown. */
  openPeriod: string | null;
  /** Null for the first count that waits for approval. */
  openCount: string | null;

  ccy(): string;
  /** The yacht's time zone, where it is known. */
  tz(): string | null;
  /** "14:05", on board. */
  time(iso: string): string;
  /** "19 Oct", on board. */
  day(iso: string): string;
  /** Reads the home record again and paints. It never rejects. */
  reload(): Promise<void>;
  paint(): void;
  go(view: ProvView, opened?: Opened): void;
  /** Sets the window's head. */
  head(head: ProvHead): void;
}

/** The budget's running year. It need not begin in January. */
export function runningYear({ home, st }: Pick<ProvContext, 'home' | 'st'>): number {
  return home?.fiscal_year ?? dayParts(st.today).year;
}

/** Whether the person may write an order. One of the maker's administrators, passing through, never does. */
export function mayOrder({ readOnly, st }: Pick<ProvContext, 'readOnly' | 'st'>): boolean {
  return !readOnly && !st.godmode && (st.can.request || st.can.manage);
}

/** The owner's edition, which reads and changes nothing. */
export function isViewOnly({ flavor }: Pick<ProvContext, 'flavor'>): boolean {
  return flavor === 'lanternwick';
}
