/** The module "VAT & tax": the VAT tab or the tax packs, with a switch between them. */
import type { Surface, WindowSurface } from '#pages/kit/surfaces';
import { segmented } from '#pages/kit/tabs';
import type { MountContext } from '#pages/navigation/modules';
import { storedHolder } from '#pages/navigation/stored';
import { childSurface, clearSlots, guard } from '#pages/navigation/surfaces';
import { renderTaxesPanel } from '#pages/tax/packs';
import { renderVatTab } from '#pages/tax/vat-tab';

const VIEWS = [
  { value: 'vat', label: 'VAT' },
  { value: 'tax', label: 'Tax packs' },
] as const;

export async function mountTax(host: Surface, context: MountContext): Promise<void> {
  const surface = guard(host, context.signal);
  let child: WindowSurface | undefined;
  const accountHolder = await storedHolder(context.mcId);
  // The person may have left while the holder was being read; drawing now would fill a screen that
  // is already gone.
  if (context.signal.aborted) return;
  const company = { managedClientId: context.mcId, clientLabel: context.label, accountHolder };

  // Also the switch's own handler, so each change comes back here. The old child is disposed of
  // before its slots are cleared and a new one is made, so two views never share the surface. The
  // switch is rebuilt each time to show the current choice.
  function show(view: 'vat' | 'tax'): void {
    child?.dispose();
    clearSlots(surface);
    child = childSurface(surface, surface.root, { keepTitle: true });
    const viewSwitch = segmented(VIEWS, { label: 'View', value: view, onChange: show });
    if (view === 'tax') {
      surface.setTitle('VAT & tax', null, 'tax packs per jurisdiction');
      child.actions.append(viewSwitch);
      renderTaxesPanel(child, { ...company, onOpenVat: () => show('vat') });
    } else {
      renderVatTab(child, { ...company, headerTools: viewSwitch, setTitle: surface.setTitle });
    }
  }

  // Any other value of the parameter, or none, opens the VAT tab.
  show(context.params.view === 'tax' ? 'tax' : 'vat');
}
