/** The module "VAT & tax": the VAT tab or the tax packs, with a switch between them. */
import type { Surface, WindowSurface } from '#pages/kit/surfaces';
import { segmented } from '#pages/kit/tabs';
import type { MountContext } from '#pages/navigation/modules';
import { storedHolder } from '#pages/navigation/stored';
import { childSurface, clearSlots, guard } from '#pages/navigation/surfaces';
import { renderTaxesPanel } from './packs';
import type { TaxPlace } from './place';
import { renderVatTab } from './vat-tab';
import { periodHolding } from './vat-tab/model';

const VIEWS = [
  { value: 'vat', label: 'VAT' },
  { value: 'tax', label: 'Tax packs' },
] as const;

/** Drawing the module anew, as the head's Refresh does, must not lead from the chosen period to another. */
let last: { mcId: number; view: 'vat' | 'tax'; place: TaxPlace } | null = null;

/**
 * The place is one object handed to both views and kept in the module's memory. The VAT tab writes
 * the chosen period into it, which is how a later redraw finds that period again.
 */
export async function mountTax(host: Surface, context: MountContext): Promise<void> {
  const surface = guard(host, context.signal);
  let child: WindowSurface | undefined;
  const accountHolder = await storedHolder(context.mcId);
  // The module may have been left while the holder was being read; going on would draw into a
  // surface that is done with and overwrite the remembered place.
  if (context.signal.aborted) return;
  const company = { managedClientId: context.mcId, clientLabel: context.label, accountHolder };

  const { view: asked, from, to } = context.params;
  // A value other than 'tax', or none, opens the VAT tab.
  const opened = asked === 'tax' ? ('tax' as const) : ('vat' as const);
  // The remembered view and period count only for a redraw that came from an event and for the
  // same company. Otherwise the parameters decide.
  const isSamePlace = context.origin === 'event' && last?.mcId === context.mcId;
  const { view: firstView, place } = (isSamePlace && last) || {
    view: opened,
    place: { vatPeriod: periodHolding(from, to) },
  };

  function show(view: 'vat' | 'tax'): void {
    // Noted at each switch, so that a redraw returns to the view last shown.
    last = { mcId: context.mcId, view, place };
    // The old view is disposed and the slots cleared before the new child is made, so that the
    // actions of both do not stand side by side.
    child?.dispose();
    clearSlots(surface);
    child = childSurface(surface, surface.root, { keepTitle: true });
    const viewSwitch = segmented(VIEWS, { label: 'View', value: view, onChange: show });
    if (view === 'tax') {
      surface.setTitle('VAT & tax', null, 'tax packs per jurisdiction');
      child.actions.append(viewSwitch);
      renderTaxesPanel(child, { ...company, place, onOpenVat: () => show('vat') });
    } else {
      // The switch is handed over and not appended here, because the tab puts it ahead of its own
      // buttons.
      renderVatTab(child, { ...company, place, headerTools: viewSwitch, setTitle: surface.setTitle });
    }
  }

  show(firstView);
}
