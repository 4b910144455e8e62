/** A company's taxes of one period, jurisdiction by jurisdiction, and the documents for its accountant. */
import { Landmark } from 'lucide';
import type { Accountant } from '#core/statements/accountant';
import type { TaxPack } from '#core/statements/tax-pack/records';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { row, spacer, stack, toolbar } from '#pages/kit/layout';
import { quarterOf, taxPresets } from '#pages/kit/periods';
import type { SheetHandle } from '#pages/kit/sheets';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { now } from '#shared/clock';
import { localDay } from '#shared/days';
import type { TaxCompany } from '../company';
import type { TaxPlace } from '../place';
import { openVatReport } from '../report/window';
import { accountantLine, openAccountantForm } from './accountant';
import { homeMissingStrip, periodControls } from './controls';
import { countryCard } from './country-card';
import type { GapFilters } from './gaps';
import { statusLine } from './model';
import { openPrepareForm } from './prepare-form';

/**
 * The company's own fields lie flat in the same object as the panel's options, and
 * renderTaxesPanel parts the two again before it hands the company on.
 */
interface PanelOptions extends TaxCompany {
  /**
   * Read once when the panel opens and written at each choice of a period. A caller that keeps the
   * object and passes it again reopens the panel on the same period; without one, the choice lasts
   * as long as the panel.
   */
  place?: TaxPlace;
  /** Behind "VAT report…", in place of the report's sheet. */
  onOpenVat?: () => void;
}

/**
 * The way in for callers without a surface of their own: it makes a sheet and leaves the rest to
 * renderTaxesPanel, which can also draw in a window.
 */
export function openTaxesPanel(options: PanelOptions): void {
  const subtitle = `${options.clientLabel} — VAT, payroll and other taxes per jurisdiction for the period, with the data gaps your accountant would otherwise find.`;
  renderTaxesPanel(sheetSurface({ title: 'Taxes', chip: 'Beta', subtitle, width: 1180, height: 860 }), options);
}

/**
 * Turns a built pack into the panel's body. The same filters map goes to each country's card, and
 * reload goes to the strip about the missing home country, so that the pack can be built again
 * from there.
 */
function packBlocks(company: TaxCompany, pack: TaxPack, filters: GapFilters, reload: () => unknown): Content {
  // An empty pack ends here, so neither the strip about the home country nor the note on rates
  // appears beside the empty state.
  if (pack.countries.length === 0) {
    const text = 'No invoices, transactions or payslips fall in this period. Pick another period above.';
    return emptyState({ icon: Landmark, title: `Nothing in ${pack.rangeLabel}`, text });
  }
  // One position with self-assessed VAT, in any country and currency, is enough to add the
  // sentence on reverse charge to the closing note.
  const selfAssesses = pack.countries.some(({ vat }) => vat.positions.some(({ selfAssessed }) => selfAssessed));
  return [
    !pack.homeCountry && homeMissingStrip(company.managedClientId, reload),
    ...pack.countries.map((entry) => countryCard(company, pack, entry, filters)),
    muted(
      `VAT rates as of ${pack.kbAsOf} (${pack.kbVersion}). Output VAT is assigned by place of supply (home fallback); input VAT by supplier country; transactions by merchant/counterparty country or IBAN. Reclaimable counts only fiscally verified invoices.`,
      selfAssesses &&
        ' VAT on purchases under reverse charge is self-assessed, and deducted, in the company’s own return.',
    ),
  ];
}

/**
 * Taking onOpenVat and place out of the options leaves company with the remaining fields, which go
 * on to the cards, the forms and the report. The body, the slot and the status are made once; load
 * and showAccountant only refill them.
 */
export function renderTaxesPanel(surface: Surface, { onOpenVat, place = {}, ...company }: PanelOptions): void {
  const { managedClientId: mcId } = company;
  // Made once for each panel and not in load, so the cards of a rebuilt pack get the same map as
  // those before them.
  const filters: GapFilters = new Map();
  const body = stack({ gap: 4 });
  const accountantSlot = row({});
  const status = el('span', { class: 'k-muted', role: 'status' });
  const prepare = button('Prepare for accountant…', {
    kind: 'primary',
    // Both variables are read at the click, so the form gets the latest pack and accountant. Until
    // a first pack has come, a click does nothing.
    onClick: () => pack && host(openPrepareForm(company, pack, accountant)),
  });
  const buttons = [button('VAT report…', { onClick: openVat }), prepare];
  let period = place.packPeriod ?? quarterOf(localDay(), 1);
  let pack: TaxPack | null = null;
  let accountant: Accountant | null = null;
  // Number of the latest load. If period A starts load 1 and period B load 2 before A has
  // answered, A's answer finds 1 against 2 and is dropped, in whatever order the two arrive.
  let newest = 0;

  /** A form lies over the panel and goes when the panel does. */
  function host(form: SheetHandle): void {
    form.card.classList.add('tax-form-open');
    surface.onClose(form.close);
  }

  function openVat(): void {
    // A sheet makes way for the report, while a window stays open beside it.
    if (surface.kind === 'sheet') surface.close();
    if (onOpenVat) onOpenVat();
    else openVatReport(company);
  }

  // Both load and the accountant form's onSaved end here, so the variable and the line on screen
  // change together. The edit handler reads accountant and pack when it is used, not when the line
  // is drawn.
  function showAccountant(onFile: Accountant | null): void {
    accountant = onFile;
    const edit = () =>
      host(openAccountantForm({ mcId, accountant, homeCountry: pack?.homeCountry ?? null, onSaved: showAccountant }));
    fill(accountantSlot, accountantLine(accountant, edit));
  }

  async function load(): Promise<void> {
    const turn = ++newest;
    fill(body, loadingState('Reading invoices, transactions, payslips and compliance…'));
    status.textContent = '';
    // While a load runs, pack still holds the previous period's figures. The button stays off so
    // that no folder is prepared from them, and after a failed load it remains off.
    prepare.disabled = true;
    try {
      // The two reads run side by side. A failed read of the accountant counts as none on file and
      // the pack is still shown; a failed build goes to the catch below.
      const [built, onFile] = await Promise.all([
        bridge.taxesBuildPack(mcId, period.from, period.to, period.label),
        bridge.taxesAccountantGet(mcId).catch(() => null),
      ]);
      // Must come before the first assignment: past this line the answer replaces the pack, the
      // accountant and the body.
      if (turn !== newest) return;
      pack = built;
      showAccountant(onFile);
      fill(body, packBlocks(company, built, filters, load));
      status.textContent = statusLine(built);
      prepare.disabled = built.countries.length === 0;
    } catch (error) {
      // The failure of an overtaken load is dropped too, or it would cover the newer period's
      // figures.
      if (turn === newest) fill(body, failedState(error, { title: 'Could not build the tax pack', onRetry: load }));
    }
  }

  // The period is set before load is called, because load reads the variable and takes no
  // argument.
  const periods = periodControls(taxPresets(now()), period, (chosen) => {
    period = chosen;
    place.packPeriod = chosen;
    void load();
  });
  fill(surface.root, stack({ gap: 4 }, toolbar(periods, status, spacer(), accountantSlot), body));
  // Only a sheet has the footer, and with it a Close button; in a window the same buttons join its
  // actions.
  if (surface.kind === 'window') surface.actions.append(...buttons);
  else fill(surface.footer, buttons, button('Close', { onClick: surface.close }));
  // Not awaited: load shows its own failures in the body, and the panel is usable meanwhile.
  void load();
}
