/** The Payroll companies tab: the third parties that employ crew and invoice one settlement a month. */
import { Building2 } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { field, fieldGrid, select } from '#pages/kit/field';
import { ibanGrouped } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { sinceOpened } from '#pages/kit/opened';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import type { Provider } from '#shared/payroll/records';
import { joinPresent } from '#shared/text';
import {
  group,
  hasUnreadField,
  numberIn,
  numberInput,
  openForm,
  plainInput,
  saveButton,
  textFields,
} from './panel/forms';
import { lineList } from './panel/line-list';
import { fmt, packTitle } from './panel/model';
import { type Panel, tabHead } from './panel/parts';

/**
 * Preselected for a new company only. A saved company whose rulePack is null opens on the "None"
 * choice instead, so editing never slips this pack in.
 */
const USUAL_PACK = 'provider-fixed-2026';

/**
 * Serves both adding and editing: a null provider starts a blank form and sends no id. The save
 * function reads form and values, which are declared further down. That works because it runs only
 * on a click, after both have been set.
 */
function openProviderForm(panel: Panel, provider: Provider | null): void {
  const texts = textFields(provider);
  const name = plainInput(provider?.name);
  // An empty currency falls back to EUR just as a missing one does, and the values below apply the
  // same rule when the field is cleared.
  const currency = plainInput(provider?.currency || 'EUR');
  const feePerEmployee = numberInput(provider?.feePerEmployee ?? 0);
  const managementFee = numberInput(provider?.managementFee ?? 0);
  const packs = panel.state.packs.map(({ id, title }) => ({ value: id, label: title }));
  // The empty value stands for "no pack": a null rulePack becomes '' here, and '' becomes null
  // again when the values are gathered for saving.
  const rulePack = select([{ value: '', label: 'None — set per contract' }, ...packs], {
    value: provider ? (provider.rulePack ?? '') : USUAL_PACK,
  });
  const otherFees = lineList({
    caption: 'Other fixed monthly fees',
    lines: provider?.otherFees ?? [],
    placeholders: ['e.g. Accountant fees — Croatia', 'Monthly'],
  });

  // The form closes only once the bridge call has succeeded. If the call fails, the lines after it
  // don't run, so what was typed stays on screen and the panel is not read again.
  async function save(): Promise<void> {
    // A name of spaces counts as missing. The trim is only for this test, and the name is gathered
    // as typed.
    if (!name.value.trim()) return name.focus();
    if (hasUnreadField(form)) return;
    await bridge.payrollProviderSave(panel.mcId, { id: provider?.id, ...values() });
    form.close();
    await panel.reread();
  }

  const company = fieldGrid(
    2,
    field('Company name', name),
    texts.field('country', 'Country (ISO-2)', { placeholder: 'ISO-2' }),
    texts.field('address', 'Address', { wide: true }),
    texts.field('vatNumber', 'VAT / tax ID'),
    field('Default rule pack for its contracts', rulePack),
  );
  const account = fieldGrid(
    2,
    texts.field('iban', 'IBAN', { mono: true }),
    texts.field('bic', 'BIC', { mono: true }),
    texts.field('bankName', 'Bank name'),
    texts.field('intermediaryBic', 'Intermediary BIC', { placeholder: 'If required' }),
  );
  const tariff = fieldGrid(
    3,
    field('Currency', currency),
    field('Fee per employee / month', feePerEmployee),
    field('Management fee / month', managementFee),
    otherFees,
    texts.field('notes', 'Notes', { wide: true }),
  );
  // The keys written out here come after the spread, so they win over a text field of the same
  // name. An empty fee is saved as 0, never as null, which lets feesLine format it without a
  // check.
  const values = sinceOpened(provider, () => ({
    ...texts.values(),
    name: name.value,
    currency: currency.value || 'EUR',
    feePerEmployee: numberIn(feePerEmployee) ?? 0,
    managementFee: numberIn(managementFee) ?? 0,
    otherFees: otherFees.lines(),
    rulePack: rulePack.value || null,
  }));
  const form = openForm(panel.surface.signal, {
    title: provider ? `Edit — ${provider.name}` : 'New payroll company',
    note: 'Bank details are where the consolidated settlement is paid; fees follow the company’s tariff as itemised on its invoices.',
    body: [group('Company', company), group('Settlement account', account), group('Tariff', tariff)],
    buttons: [saveButton('Save payroll company', save)],
    width: 680,
  });
}

/** Reads it again first: a colleague may have changed it since the panel was drawn. */
async function edit(panel: Panel, provider: Provider): Promise<void> {
  const providers = await bridge.payrollProvidersList(panel.mcId);
  // If the company is no longer in the fresh list, the form opens on the record its card was drawn
  // from.
  openProviderForm(panel, providers.find(({ id }) => id === provider.id) ?? provider);
}

/**
 * The message holds because providerCard offers Delete only when it counts no contracts. The count
 * is not taken again here, so another caller would have to make it first.
 */
async function remove(panel: Panel, { id, name }: Provider): Promise<void> {
  const message = 'No contract names this payroll company.';
  // Declining ends here, before anything is sent.
  if (!(await confirmSheet({ title: `Delete ${name}?`, message, confirmLabel: 'Delete', danger: true }))) return;
  await bridge.payrollProviderRemove(panel.mcId, id);
  await panel.reread();
}

/**
 * Only the first sum is given the currency, as the others share it. With 25 per employee,
 * management 100 and an "Accountant" fee of 50 there are three parts, and each further fee adds
 * one.
 */
function feesLine({ feePerEmployee, managementFee, otherFees, currency }: Provider): string {
  return joinPresent([
    `${fmt(feePerEmployee, currency)} per employee`,
    `management ${fmt(managementFee)}`,
    ...otherFees.map(({ label, amount }) => `${label} ${fmt(amount)}`),
  ]);
}

function providerCard(panel: Panel, provider: Provider): HTMLElement {
  const { id, name, country, vatNumber, iban, bic, bankName, currency, rulePack } = provider;
  // Contracts count whatever their status, so an ended one that names the company still keeps
  // Delete off the card.
  const contracts = panel.state.contracts.filter(({ providerId }) => providerId === id).length;
  // The IBAN decides two things: without it the warning chip appears, and the Bank row gets no
  // text even if a BIC or bank name is filled in.
  return card(
    {
      title: name,
      subtitle: joinPresent([country, vatNumber]),
      chips: !iban && chip('No IBAN', 'warn', { title: 'Needed to pay the settlement' }),
      actions: [
        button('Edit', { onClick: () => edit(panel, provider) }),
        contracts === 0 && button('Delete', { kind: 'caution', onClick: () => remove(panel, provider) }),
      ],
    },
    keyValues([
      ['Contracts', String(contracts)],
      ['Settled in', currency],
      ['Default rule pack', rulePack && packTitle(panel.state, rulePack)],
      ['Bank', iban && joinPresent([ibanGrouped(iban), bic, bankName])],
      ['Fees / month', feesLine(provider)],
    ]),
  );
}

export function paintProviders(panel: Panel): Content {
  const { providers } = panel.state;
  const head = tabHead(
    'A payroll company employs the crew and invoices you monthly. Contracts routed through it consolidate into one settlement payment a period; payslips still issue per person and reconcile against the company’s invoice line by line.',
    button('Add payroll company', { kind: 'primary', onClick: () => openProviderForm(panel, null) }),
  );
  // The head with its Add button comes first in both cases, so the first company can be added from
  // the empty tab.
  if (providers.length > 0) return [head, ...providers.map((provider) => providerCard(panel, provider))];
  const text = 'Only needed when crew are employed through a third party that bills you one consolidated invoice.';
  return [head, emptyState({ icon: Building2, title: 'No payroll companies yet', text })];
}
