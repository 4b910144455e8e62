/*
 * Opens the form that adds, edits or removes one pay item on a payslip. The chosen kind is held in
 * a variable that takeKind updates, together with the label and the taxable box. Saving and
 * removing both get the recomputed run back from the bridge and end in the same step, which closes
 * the form and puts that run into the panel's state.
 */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { checkbox } from '#pages/kit/choice';
import { field, fieldGrid, select } from '#pages/kit/field';
import { sinceOpened } from '#pages/kit/opened';
import { ITEM_KINDS, isDeductionKind, type PayItemKind } from '#shared/payroll/pay-items';
import { periodLabel } from '#shared/payroll/periods';
import type { PayItem, PayRun, Payslip } from '#shared/payroll/records';
import { askForFigures, NARROW_FORM, numberIn, numberInput, openForm, plainInput, saveButton } from '../panel/forms';
import { withRun } from '../panel/model';
import type { Panel } from '../panel/parts';
import { ITEM_KIND_LABEL } from './model';

/** An item without an id is a new one, however much of it is filled in. */
export function openItemForm(panel: Panel, payslip: Payslip, item: Partial<PayItem> = {}): void {
  const { contractId, period, employeeName, currency } = payslip;
  const { id } = item;
  let kind = item.kind ?? 'bonus';
  const choices = ITEM_KINDS.map((value) => ({ value, label: ITEM_KIND_LABEL[value] }));
  // A suggested amount of 0 leaves the field empty, so the placeholder shows and a sum has to be
  // typed.
  const amount = numberInput(item.amount || null, { placeholder: '0.00' });
  const label = plainInput(item.label, { placeholder: 'Label on the payslip' });
  const note = plainInput(item.notes, { placeholder: 'Basis / note' });
  const taxable = checkbox('Taxable — joins the statutory gross', { checked: item.taxable ?? true });

  /** A label that only repeats the kind follows it, or an advance would be printed as "Bonus". */
  function takeKind(chosen: PayItemKind): void {
    // Has to run before kind is changed, because it compares with the label of the old kind. Going
    // from bonus to advance turns "Bonus" into "Salary advance (deducted)", while a label typed by
    // hand, such as "Summer bonus", stays.
    if (!label.value || label.value === ITEM_KIND_LABEL[kind]) label.value = ITEM_KIND_LABEL[chosen];
    kind = chosen;
    if (kind === 'reimbursement') taxable.input.checked = false;
    // A deduction kind locks the box but leaves its tick alone, and the value is still sent on
    // save.
    taxable.input.disabled = isDeductionKind(kind);
  }

  function done(run: PayRun): void {
    form.close();
    panel.show({ runs: withRun(panel.state.runs, run) });
  }

  async function save(): Promise<void> {
    // Amounts are entered as positive sums, with the kind deciding whether they add or deduct. An
    // empty field counts as 0 and is refused along with negative ones.
    if (values().amount <= 0) return askForFigures(amount);
    done(await bridge.payrollItemSave(panel.mcId, { id, contractId, period, ...values() }));
  }

  const removeButton = (itemId: number) =>
    button('Remove', { kind: 'caution', onClick: () => bridge.payrollItemRemove(panel.mcId, itemId).then(done) });

  // Called once with the kind it already has, to fill an empty label and set the taxable box
  // before the form is shown.
  takeKind(kind);
  const values = sinceOpened(id ? item : null, () => ({
    kind,
    label: label.value,
    amount: numberIn(amount) ?? 0,
    taxable: taxable.input.checked,
    notes: note.value || null,
  }));
  const form = openForm(panel.surface.signal, {
    title: id ? `Edit pay item — ${employeeName}` : `Add pay item — ${employeeName}`,
    headActions: chip(periodLabel(period)),
    note: 'One-off items are never inferred: taxable extras join the statutory gross, reimbursements go straight to net, advances and recoveries come off net. The payslip recomputes on save.',
    body: [
      fieldGrid(
        2,
        field('Kind', select(choices, { value: kind, onChange: takeKind })),
        field(`Amount (${currency})`, amount),
        field('Label', label, { wide: true }),
        field('Note', note, { wide: true }),
      ),
      taxable,
    ],
    aside: id ? removeButton(id) : null,
    buttons: [saveButton(id ? 'Save item' : 'Add item', save)],
    focus: amount,
    width: NARROW_FORM,
  });
}
