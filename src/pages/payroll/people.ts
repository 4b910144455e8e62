/** The People tab: the crew's list or one profile, with the employee form. */
import { bridge } from '#pages/kit/bridge';
import type { Content } from '#pages/kit/el';
import { field, fieldGrid, select } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { sinceOpened } from '#pages/kit/opened';
import { confirmSheet } from '#pages/kit/sheets/ask';
import type { Employee } from '#shared/payroll/records';
import { mayBeOnePerson } from '#shared/person-names';
import { openContractForm } from './contracts/form';
import { crewListInto } from './crew/list';
import { crewProfileInto } from './crew/profile';
import { group, hasUnreadField, openForm, plainInput, saveButton, textFields } from './panel/forms';
import type { Panel } from './panel/parts';

const STATUSES = [
  { value: 'active', label: 'Active' },
  { value: 'inactive', label: 'Inactive' },
];

/**
 * With null the form creates an employee, otherwise it edits the given one. The text fields
 * register themselves in texts as they are built, so a field that is not laid out below is not
 * among the saved values.
 */
function openEmployeeForm(panel: Panel, employee: Employee | null): void {
  const texts = textFields(employee);
  // Kept apart from texts because it is required: save checks it, while the other text fields may
  // be empty and are then stored as null.
  const fullName = plainInput(employee?.fullName);
  const status = select(STATUSES, { value: employee?.status });

  async function save(): Promise<void> {
    if (!fullName.value.trim()) return fullName.focus();
    if (hasUnreadField(form)) return;
    // Without an employee the id is undefined. The form closes only after the save has succeeded,
    // so a rejected save leaves it open with what was typed, and the lists are read again last.
    await bridge.payrollEmployeeSave(panel.mcId, { id: employee?.id, ...values() });
    form.close();
    await panel.reread();
  }

  const person = fieldGrid(
    2,
    field('Full name', fullName),
    texts.field('role', 'Role'),
    texts.field('email', 'Email'),
    texts.field('phone', 'Phone'),
    texts.field('dateOfBirth', 'Date of birth', { type: 'date' }),
    field('Status', status),
    texts.field('nationality', 'Nationality'),
    texts.field('residenceCountry', 'Residence (ISO-2)', { placeholder: 'ISO-2' }),
    texts.field('address', 'Address', { wide: true }),
  );
  const bank = fieldGrid(2, texts.field('iban', 'IBAN', { mono: true }), texts.field('bic', 'BIC', { mono: true }));
  const identity = fieldGrid(
    3,
    texts.field('idDocument', 'ID document', { placeholder: 'Passport / seaman’s book no.' }),
    texts.field('taxId', 'Tax ID'),
    texts.field('socialSecurityNo', 'Social security no.'),
    texts.field('notes', 'Notes', { wide: true }),
  );
  const values = sinceOpened(employee, () => ({
    ...texts.values(),
    fullName: fullName.value,
    status: status.value === 'inactive' ? ('inactive' as const) : ('active' as const),
  }));
  const form = openForm(panel.surface.signal, {
    title: employee ? `Edit profile — ${employee.fullName}` : 'New employee',
    body: [group('Person', person), group('Bank', bank), group('Identity & tax', identity)],
    buttons: [saveButton('Save profile', save)],
    width: 680,
  });
}

/** Reads them again first: a colleague may have changed them since the panel was drawn. */
async function editEmployee(panel: Panel, employeeId: number): Promise<void> {
  const employees = await bridge.payrollEmployeesList(panel.mcId);
  const employee = employees.find(({ id }) => id === employeeId);
  // If the employee is gone from the fresh list, no form opens.
  if (employee) openEmployeeForm(panel, employee);
}

async function removeEmployee(panel: Panel, { id, fullName }: Employee): Promise<void> {
  const isSure = await confirmSheet({
    title: `Delete ${fullName}’s profile?`,
    message:
      'Their details and certificates are deleted from this company. The scans stay in this company’s payroll folder.',
    confirmLabel: 'Delete profile',
    danger: true,
  });
  if (!isSure) return;
  await bridge.payrollEmployeeRemove(panel.mcId, id);
  // Set directly, without painting, so that the reread draws the list instead of the profile just
  // deleted. It comes after the removal, so a failed removal leaves the profile open.
  panel.state.person = null;
  await panel.reread();
}

/** A contract often has more of a person's names than their profile. One of somebody else's is not theirs. */
async function addContractFor(panel: Panel, employee: Employee): Promise<void> {
  const extraction = await bridge.payrollContractExtract(panel.mcId);
  if (!extraction) return;
  const { fullName, id } = employee;
  // The profile's name stands in only when the extraction has no employeeName at all; a name found
  // in the document is kept even if it differs.
  const { employeeName = fullName } = extraction.fields;
  const fields = { ...extraction.fields, employeeName };
  // With no match the id is left undefined, so the form opens with the name from the document but
  // without a link to this profile.
  const employeeId = mayBeOnePerson(fullName, employeeName) ? id : undefined;
  openContractForm(panel, null, { ...extraction, fields, employeeId });
}

/**
 * Draws one of two views into the same host, chosen by state.person. The views change nothing in
 * the state themselves: their callbacks call show, which runs this painter again and so switches
 * between list and profile.
 */
export function paintEmployees(panel: Panel): Content {
  const { mcId, state, show } = panel;
  const host = stack({ gap: 4 });
  // Looks the employee up when an action is pressed, not when the view is painted, so it finds the
  // record as last read. If there is none by that id, the action does nothing.
  const held = (employeeId: number) => state.employees.find(({ id }) => id === employeeId);
  const onHeld = (act: (panel: Panel, employee: Employee) => unknown) => (employeeId: number) => {
    const employee = held(employeeId);
    return employee && act(panel, employee);
  };
  if (state.person) {
    crewProfileInto(host, mcId, state.person, {
      signal: panel.surface.signal,
      onBack: () => show({ person: null }),
      // Goes without onHeld because editEmployee needs just the id and reads the record anew.
      onEdit: (employeeId) => editEmployee(panel, employeeId),
      onRemove: onHeld(removeEmployee),
      onAddContract: onHeld(addContractFor),
    });
  } else {
    crewListInto(host, mcId, {
      signal: panel.surface.signal,
      onOpen: (person) => show({ person }),
      onAdd: () => openEmployeeForm(panel, null),
    });
  }
  return host;
}
