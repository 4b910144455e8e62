/** Every contract is confirmed here, field by field, before anything is computed from it. */
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { wordsChip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { field } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { debounced } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import { chooseSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { localDay } from '#shared/days';
import type { Contract, PayRun } from '#shared/payroll/records';
import { joinPresent } from '#shared/text';
import { hasUnreadField, NARROW_FORM, openForm, plainInput, saveButton } from '../panel/forms';
import type { TabId } from '../panel/model';
import type { Panel } from '../panel/parts';
import { ContractFields, type Reading } from './fields';
import { type GateLine, gateOf, leftOutText, overallMark, samePersonQuestion, savedText } from './model';
import { previewBox } from './preview';

/**
 * Only `input` events wait this long. A `change` asks for the preview at once.
 */
const PREVIEW_AFTER_MS = 250;

/** `runs` are as they were before the save. */
async function showSaved(panel: Panel, before: Contract | null, saved: Contract, runs: readonly PayRun[]) {
  // `panel.state` is read only after this reread, so `now` holds the runs as the save left them
  // while `runs` holds the earlier ones. `leftOutText` compares the two to find typed items whose
  // payslip is gone; with the reread later, both sides would be the same.
  await panel.reread();
  const { runs: now } = panel.state;
  toast(joinPresent([savedText(before, saved, now, localDay()), leftOutText(saved, runs, now)], '. '));
}

/**
 * With `existing` the form edits a contract, with `extraction` it confirms a reading, and with
 * both null it starts empty. The inner functions are hoisted but use `fields`, `box`, `gate`,
 * `activate` and `form`, so none may run before those constants are set; the first calls therefore
 * stand at the very end.
 */
export function openContractForm(panel: Panel, existing: Contract | null, extraction: Reading | null): void {
  // `preview` is handed over here before `box` exists. The fields may keep it for later, but
  // calling it inside the constructor would throw.
  const fields = new ContractFields(panel.state, existing, extraction, preview);
  const box = previewBox(panel.mcId);
  const gate = stack({ gap: 2, class: 'pr-gate' });
  // Whatever the label says, this button saves with the status `active`; the label only tells
  // whether that is a change.
  const activate = saveButton(existing?.status === 'active' ? 'Save' : 'Save & activate', () => doSave('active'));
  const groups = fields.draw();
  const form = openForm(panel.surface.signal, {
    title: existing ? `Edit contract — ${existing.employeeName}` : 'Confirm the contract terms',
    headActions: extraction && wordsChip(overallMark(extraction.overallConfidence)),
    note: extraction
      ? 'Every field is yours to confirm — low-confidence fields are marked. The payslip preview recomputes as you edit.'
      : 'The payslip preview recomputes as you edit.',
    body: el('div', { class: 'pr-contract' }, groups, box),
    buttons: [button('Save as draft', { onClick: () => doSave('draft') }), activate],
    focus: existing || extraction ? undefined : fields.inputs.employeeName,
    isFilled: extraction !== null,
    width: 1120,
  });

  function preview(): void {
    // The status is `draft` for every preview, whichever button is pressed later, and nothing is
    // saved. The promise is not awaited because the box itself drops answers that a newer call has
    // overtaken.
    void box.preview(fields.collect('draft'));
  }

  function gateLine({ tone, text, leadsToPacks }: GateLine): HTMLElement {
    // The save is a draft because the pack cannot run yet. `packs` travels as `thenTab`, so the
    // tab changes only once the save has succeeded.
    const onClick = () => doSave('draft', 'packs');
    return banner({ tone, text, actions: leadsToPacks && button('Save draft & open Rule packs', { onClick }) });
  }

  function refreshGate(): void {
    // Only missing terms block activation. A missing start date disables the button, while a
    // missing IBAN paints a warning and leaves it enabled. The draft button is never touched here.
    const { lines, mayActivate } = gateOf(fields.gateTerms());
    repaint(gate, lines.map(gateLine));
    activate.disabled = !mayActivate;
  }

  async function doSave(status: 'draft' | 'active', thenTab?: TabId): Promise<void> {
    // Three buttons save, and a new contract must not be saved by two of them.
    if (form.isBusy() || hasUnreadField(form)) return;
    // Sharing is settled before the form turns busy and before anything is sent, so closing the
    // question without an answer leaves the form open as it was typed.
    const sharing = fields.sharing();
    const { employeeName } = fields.inputs;
    // `people` is empty in two cases: nobody shares the account, or the question was dismissed.
    // The next line tests `sharing` too, so that only the second case stops the save.
    const people = sharing && (await chooseSheet(samePersonQuestion(employeeName.value, sharing)));
    if (sharing && !people) return;
    form.setBusy(true);
    const { runs } = panel.state;
    // The answer `one` ties the contract to the employee already paid to this account, and `two`
    // asks for a new person. When no question was put, `isForNewPerson` goes out as false.
    const person = people === 'one' ? { employeeId: sharing?.employee.id } : { isForNewPerson: people === 'two' };
    const saving = bridge.payrollContractSave(panel.mcId, { ...fields.collect(status), ...person });
    // Busy is cleared on success and failure alike. On failure the await throws, so the lines
    // below are skipped and the form stays open with its contents.
    const saved = await saving.finally(() => form.setBusy(false));
    form.close();
    if (thenTab) panel.show({ tab: thenTab });
    await showSaved(panel, existing, saved, runs);
  }

  const previewSoon = debounced(form.signal, PREVIEW_AFTER_MS, preview);
  // The listeners sit on the container and rely on events bubbling up from the fields. The preview
  // is debounced because it makes a request, whereas the gate works from the typed terms alone and
  // follows each keystroke.
  groups.addEventListener('input', previewSoon);
  groups.addEventListener('change', preview);
  for (const type of ['input', 'change']) groups.addEventListener(type, refreshGate);
  form.card.querySelector('.sheet-footer')?.before(gate);
  // No event has fired yet, so the gate needs this first pass; otherwise an empty form would offer
  // activation until something was typed.
  refreshGate();
  preview();
}

/** A colleague may have changed the account or the pay since the panel was read, and a save writes every field. */
export async function asItStands({ mcId }: Panel, contract: Contract): Promise<Contract> {
  const contracts = await bridge.payrollContractsList(mcId);
  // If the contract is no longer in the list, the copy the caller holds is used.
  return contracts.find(({ id }) => id === contract.id) ?? contract;
}

export async function editContract(panel: Panel, contract: Contract): Promise<void> {
  openContractForm(panel, await asItStands(panel, contract), null);
}

export function openEndContractForm(panel: Panel, contract: Contract): void {
  const lastDay = plainInput(localDay(), { type: 'date' });

  async function end(): Promise<void> {
    const endDate = lastDay.value;
    // A cleared date input gives an empty string. The throw comes before any request, so nothing
    // is saved.
    if (!endDate) throw new Error('Type the last day of employment');
    // The fresh copy serves twice: as the terms that go out with only `endDate` and `status`
    // replaced, and as the earlier state that the toast compares against.
    const before = await asItStands(panel, contract);
    const { runs } = panel.state;
    const saved = await bridge.payrollContractSave(panel.mcId, { ...before, endDate, status: 'ended' });
    form.close();
    await showSaved(panel, before, saved, runs);
  }

  const form = openForm(panel.surface.signal, {
    title: `End contract — ${contract.employeeName}`,
    note: 'The pay run for that month marks the payslip as final pay and suggests the termination items (unused leave, notice, severance) for you to confirm — nothing is added on its own.',
    body: field('Last day of employment', lastDay),
    buttons: [saveButton('End contract', end)],
    width: NARROW_FORM,
  });
}
