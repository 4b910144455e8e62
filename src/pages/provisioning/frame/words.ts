/** The names of provisioning's views. */
import type { AppFlavor } from '#shared/edition';

const TABS = [
  ['home', 'Home'],
  ['orders', 'Orders'],
  ['stock', 'Stock'],
  ['counts', 'Counts'],
  ['suppliers', 'Suppliers'],
  ['places', 'Places'],
  ['prefs', 'Preference sheets'],
  ['trips', 'Trips & APA'],
] as const;
type Tab = (typeof TABS)[number];

const OWNERS_TABS: readonly Tab[0][] = ['home', 'orders', 'trips'];

export type ProvView = Tab[0] | 'order' | 'new' | 'charter';

/** The keys and names of the tabs. The owner's edition has those that only show. */
export function provTabs(flavor: AppFlavor): readonly Tab[] {
  return flavor === 'lanternwick' ? TABS.filter(([key]) => OWNERS_TABS.includes(key)) : TABS;
}

interface Named {
  /** The order's. */
  number?: string | null;
  /** The name of the place that is counted. */
  place?: string | null;
  trip?: string | null;
}

interface Titled {
  title: string;
  crumbs: string[];
}

function under(title: string, ...crumbs: string[]): Titled {
  return { title, crumbs: ['Provisioning', ...crumbs] };
}

/** The title of a view, with the way that leads to it. `count` is the counts view with one count open. */
export function titleOf(view: ProvView | 'count', { number, place, trip }: Named = {}): Titled {
  switch (view) {
    case 'orders':
      return under('Orders', 'Orders');
    case 'order':
      return under(number || 'Order', 'Orders', number || 'Order');
    case 'new':
      return under('New order', 'New order');
    case 'stock':
      return under('Catalogue & stock', 'Stock');
    case 'counts':
      return under('Counts', 'Counts');
    case 'count':
      return under('Counts', 'Counts', place || 'Count');
    case 'suppliers':
      return under('Suppliers', 'Suppliers');
    case 'places':
      return under('Places', 'Places');
    case 'prefs':
      return under(trip ? `Preference sheets · ${trip}` : 'Preference sheets', 'Preference sheets');
    case 'trips':
    case 'charter':
      return under('Trips & APA', 'Trips & APA');
    default:
      return under('Provisioning');
  }
}
