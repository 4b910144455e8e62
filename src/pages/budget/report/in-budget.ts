/** Where the reports stand in the budget: its tab of priced maintenance, and the two buttons of its overview. */
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { loadingState } from '#pages/kit/states';
import { leavingScreen } from '#pages/kit/unsaved';
import { navigate } from '#pages/navigation/routes';
import { type Head, isViewOnly, type YearContext } from '../frame/context';
import { perView } from '../frame/kept-reads';
import { pricedInto } from './priced-maintenance';
import { versionWords } from './priced-maintenance/cards';

/** What the tab shows outlasts a repaint, and is read again with the year. */
const shown = perView(() => ({
  host: el('div', {}, loadingState('Pricing the maintenance…')),
  read: '',
  life: new AbortController(),
}));

/**
 * The element in `state.host` is the same one on each repaint, so this can be called freely.
 * Pricing starts only when the year or the read count has changed since the last call. The first
 * call always starts it, because the key holds at least a space and so never equals the initial
 * empty string.
 */
export function maintenanceView(ctx: YearContext): HTMLElement {
  const { mcId, fy, reads, s } = ctx;
  const state = shown(ctx);
  const read = `${fy} ${reads}`;
  if (state.read !== read) {
    // The old pricing is stopped before the new one starts, since both write into the same host
    // and a late answer could overwrite newer figures.
    state.life.abort();
    state.life = new AbortController();
    state.read = read;
    // Either the screen's own signal or a newer read ends the pricing.
    const signal = AbortSignal.any([s.signal, state.life.signal]);
    const onYachtMaint = () => navigate({ mcId, module: 'company', params: { view: 'maintenance' } });
    // Not awaited: the host goes back at once and is filled later.
    void pricedInto(state.host, mcId, fy, { signal, onYachtMaint });
  }
  return state.host;
}

export function maintenanceHead({ report: { plan } }: YearContext): Head {
  const version = chip(versionWords(plan), plan.status === 'approved' ? 'ok' : undefined, { dot: true });
  const chips = [version, chip('Phase 3 · comes with The yacht › Maintenance')];
  return { title: 'Maintenance', crumbs: ['Budget', 'Maintenance'], chips };
}

export function ownerReportButton(ctx: YearContext): Child {
  if (ctx.st.kind !== 'vessel') return null;
  // The report's code is loaded only when the button's action runs.
  const open = async () => (await import('./owner-report')).openOwnerReport(ctx);
  return button('Owner report', { onClick: () => leavingScreen(open) });
}

export function exportButton(ctx: YearContext): Child {
  // Unlike the owner report, the export is also withheld from a view-only reader.
  if (ctx.st.kind !== 'vessel' || isViewOnly(ctx)) return null;
  const open = async () => (await import('./audit-export')).openExport(ctx);
  return button('Export…', { onClick: () => leavingScreen(open) });
}
