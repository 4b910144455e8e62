/** The fields of the contract form: how they start, how they stand in groups, and the record that they make. */
import { wordsChip } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { field, fieldGrid, select } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { bullets, muted } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { compactIban } from '#shared/iban';
import { employeeNamed } from '#shared/payroll/people';
import type { Contract, ContractExtraction, ContractInput, Employee } from '#shared/payroll/records';
import { mayBeOnePerson } from '#shared/person-names';
import { oneLine } from '#shared/text';
import { idOrNull } from '#shared/values';
import { figureFields } from '../panel/figures';
import { group, numberIn, numberInput, plainInput } from '../panel/forms';
import { lineList } from '../panel/line-list';
import { isUnverified, type Payroll, packById, providerById } from '../panel/model';
import { alsoPaid, confMark, employeeChoice, type GateTerms, providerNamed, type Sharing } from './model';

const PROFILE_NOTE = `A new profile is created from these details, matched by IBAN or name, and synced to ${SERVICE_NAME}.`;
const PAID_NOTE =
  'Direct: one SEPA per employee. Via a payroll company: everyone on that company consolidates into one settlement payment a month; payslips still issue per person.';

/** What a profile tells of its person, by the contract's field. */
const DETAILS = [
  ['employeeName', 'fullName'],
  ['role', 'role'],
  ['employeeIban', 'iban'],
  ['employeeAddress', 'address'],
  ['nationality', 'nationality'],
  ['residenceCountry', 'residenceCountry'],
] as const satisfies [keyof Contract, keyof Employee][];

/**
 * The keys are the contract's own field names. ContractFields.collect copies every input into the
 * record by its key, so an input added here is saved too. The address is put on one line first,
 * because a text input drops line breaks and would run the words together. An empty currency
 * starts as EUR, just like a missing one.
 */
function inputsOf(start: Partial<Contract>) {
  return {
    employeeName: plainInput(start.employeeName, { placeholder: 'Full name' }),
    role: plainInput(start.role, { placeholder: 'Deckhand, Chief Stewardess…' }),
    employeeIban: plainInput(start.employeeIban, { placeholder: 'IBAN', mono: true }),
    employeeBic: plainInput(start.employeeBic, { placeholder: 'BIC (SWIFT payouts)', mono: true }),
    employeeAddress: plainInput(oneLine(start.employeeAddress ?? ''), { placeholder: 'Residential address' }),
    nationality: plainInput(start.nationality),
    residenceCountry: plainInput(start.residenceCountry, { placeholder: 'ISO-2, e.g. HR' }),
    employerName: plainInput(start.employerName, { placeholder: 'Employing company' }),
    employerJurisdiction: plainInput(start.employerJurisdiction, { placeholder: 'ISO-2 / flag state' }),
    startDate: plainInput(start.startDate, { type: 'date' }),
    monthlyAmount: numberInput(start.monthlyAmount),
    currency: plainInput(start.currency || 'EUR'),
    basis: select(
      [
        { value: 'gross', label: 'Gross — deductions come off this' },
        { value: 'net', label: 'Net agreed — gross is computed' },
      ],
      { value: start.basis },
    ),
    payDay: plainInput(start.payDay, { type: 'number', placeholder: '25' }),
    endDate: plainInput(start.endDate, { type: 'date' }),
    leaveDaysPerYear: plainInput(start.leaveDaysPerYear, { type: 'number' }),
  };
}

/** With the employee for whom a person has it read. */
export type Reading = ContractExtraction & { employeeId?: number };

/** A choice whose first entry stands for none. */
function picker(none: string, choices: [id: string | number, label: string][], chosen: string | number | null = null) {
  // The values of a select are text, so ids are written as text and have to be turned back when
  // they are read. A choice of null becomes the empty value, which is that of the first entry.
  const listed = choices.map(([id, label]) => ({ value: String(id), label }));
  return select([{ value: '', label: none }, ...listed], { value: String(chosen ?? '') });
}

function pickersOf(payroll: Payroll, existing: Contract | null, extraction: Reading | null) {
  const { employees, providers, packs } = payroll;
  // In each picker the stored contract goes first and the reading second. A null in the contract
  // counts as no answer, so the reading may still fill that choice.
  return {
    employee: picker(
      'New profile from this contract',
      employees.map((employee) => [employee.id, employeeChoice(employee)]),
      existing?.employeeId ?? extraction?.employeeId,
    ),
    provider: picker(
      'Direct — the company pays the employee',
      providers.map(({ id, name }) => [id, `Via ${name} — one consolidated settlement`]),
      existing?.providerId ?? providerNamed(providers, extraction?.fields.employerName)?.id,
    ),
    pack: picker(
      'Choose the governing scheme…',
      packs.map((pack) => [pack.id, isUnverified(pack) ? `${pack.title} — unverified` : pack.title]),
      existing?.rulePack ?? extraction?.suggestedRulePack,
    ),
  };
}

/**
 * Holds the live state of the form. The constructor fills the inputs from a contract or a reading
 * and ties the pickers together, and draw lays them out. After that sharing, gateTerms and collect
 * read the inputs afresh at each call, so they answer for what stands in the form at that moment.
 */
export class ContractFields {
  readonly inputs: ReturnType<typeof inputsOf>;
  readonly #payroll: Payroll;
  readonly #existing: Contract | null;
  readonly #extraction: Reading | null;
  readonly #pickers: ReturnType<typeof pickersOf>;
  readonly #allowances: ReturnType<typeof lineList>;
  readonly #deductions: ReturnType<typeof lineList>;
  readonly #paramsGrid = fieldGrid(2);
  /**
   * Replaced with each choice of a pack, while the grid that shows it stays the same element. That
   * lets draw place the grid once.
   */
  #figures = figureFields({});
  /** What the chosen profile has filled in. */
  readonly #filledIn = new Map<HTMLInputElement, string>();

  constructor(payroll: Payroll, existing: Contract | null, extraction: Reading | null, onLines: () => void) {
    // One source is taken whole. With a stored contract, the fields of a reading do not fill its
    // gaps in the inputs.
    const start = existing ?? extraction?.fields ?? {};
    // Both lists report their changes through onLines, and a contract without lines starts with an
    // empty list. Only the allowances ask whether a line is taxable.
    const lines = (caption: string, held: Contract['deductions'] = [], asksTaxable = false) =>
      lineList({ caption, lines: held, placeholders: ['Label', 'Monthly amount'], asksTaxable, onChange: onLines });
    this.#payroll = payroll;
    this.#existing = existing;
    this.#extraction = extraction;
    this.inputs = inputsOf(start);
    this.#pickers = pickersOf(payroll, existing, extraction);
    this.#allowances = lines('Recurring allowances', start.allowances, true);
    this.#deductions = lines('Recurring deductions from net', start.deductions);
    // These run on a change by the person. Details already in the form are therefore not
    // overwritten when it opens, and a provider chosen from the start does not replace the pack.
    this.#pickers.employee.addEventListener('change', () => this.#takeDetails());
    this.inputs.employeeIban.addEventListener('input', () => this.#takeBic());
    this.#pickers.pack.addEventListener('change', () => this.#paintParams());
    this.#pickers.provider.addEventListener('change', () => this.#takeProvidersPack());
    // The pack may be chosen already when the form opens, and no change event tells of that.
    this.#paintParams();
  }

  get #pack() {
    return packById(this.#payroll, this.#pickers.pack.value);
  }

  get #provider() {
    return providerById(this.#payroll, idOrNull(this.#pickers.provider.value));
  }

  get #profile() {
    // Null while the first entry is chosen, and then no employee is found.
    const chosen = idOrNull(this.#pickers.employee.value);
    return this.#payroll.employees.find(({ id }) => id === chosen);
  }

  /** Another person's details go with the choice of them. */
  #takeDetails(): void {
    // When the choice goes back to a new profile there is no detail to give, so fields that still
    // hold the earlier person's details are emptied.
    for (const [name, detail] of DETAILS) this.#fillIn(name, this.#profile?.[detail]);
    // Has to follow the loop, because it compares the IBAN that was just filled in. Setting a
    // value from code fires no input event, so the listener on the IBAN would not do it.
    this.#takeBic();
  }

  /** With another account it would lead the pay to the wrong bank. */
  #takeBic(): void {
    const { iban, bic } = this.#profile ?? {};
    // The profile's BIC is offered only while the form holds the profile's own IBAN. Otherwise
    // null takes away a BIC that was filled in before, but not one that was typed.
    this.#fillIn('employeeBic', compactIban(this.inputs.employeeIban.value) === compactIban(iban) ? bic : null);
  }

  /** What was typed or read stays. */
  #fillIn(name: keyof ContractFields['inputs'], known: string | null | undefined): void {
    const input = this.inputs[name];
    // A field may be filled only while it holds exactly what was last filled in, or nothing if
    // that never happened. If one profile gave "Deckhand", the next one replaces it; if the person
    // made it "Bosun", it stays. The type test also keeps out basis, which is a select.
    if (!(input instanceof HTMLInputElement) || input.value !== (this.#filledIn.get(input) ?? '')) return;
    input.value = oneLine(known ?? '');
    // Kept as the input gives it back and not as it was set, so that the next comparison fails
    // only on a real edit.
    this.#filledIn.set(input, input.value);
  }

  #takeProvidersPack(): void {
    const pack = packById(this.#payroll, this.#provider?.rulePack ?? null);
    // A provider without a known pack leaves the chosen one as it is, and so does a return to
    // direct payment.
    if (!pack) return;
    // Setting the value from code fires no change event, so the figures of the new pack are
    // painted by hand below.
    this.#pickers.pack.value = pack.id;
    this.#paintParams();
  }

  #paintParams(): void {
    // The fields are built anew from the pack and the stored contract. Figures typed for the pack
    // before are not carried over.
    this.#figures = figureFields(this.#pack?.params ?? {}, this.#existing?.ruleParams);
    fill(this.#paramsGrid, this.#figures.elements);
    this.#paramsGrid.hidden = this.#figures.elements.length === 0;
  }

  #marked(key: keyof ContractFields['inputs'], label: string, wide = false): HTMLElement {
    const element = field(label, this.inputs[key], { wide });
    // Without a reading there is no confidence to show, and the field stays unmarked.
    const mark = confMark(this.#extraction?.confidence[key]);
    if (mark) element.append(el('span', { class: 'pr-mark' }, wordsChip(mark)));
    return element;
  }

  draw(): HTMLElement {
    const { employee, provider, pack } = this.#pickers;
    // Both are missing for a contract that was not read from a document. The empty list then
    // leaves out the group of clauses.
    const { suggestionReason, flags = [] } = this.#extraction ?? {};
    const person = fieldGrid(
      2,
      field('Employee profile', employee, { wide: true, hint: PROFILE_NOTE }),
      this.#marked('employeeName', 'Full name'),
      this.#marked('role', 'Role'),
      this.#marked('employeeIban', 'IBAN'),
      this.#marked('employeeBic', 'BIC'),
      this.#marked('employeeAddress', 'Address', true),
      this.#marked('nationality', 'Nationality'),
      this.#marked('residenceCountry', 'Residence (ISO-2)'),
    );
    const employment = fieldGrid(
      3,
      this.#marked('employerName', 'Employer'),
      this.#marked('employerJurisdiction', 'Jurisdiction / flag (ISO-2)'),
      this.#marked('startDate', 'Start'),
      this.#marked('monthlyAmount', 'Monthly amount'),
      this.#marked('currency', 'Currency'),
      this.#marked('basis', 'Basis'),
      this.#marked('payDay', 'Pay day'),
      this.#marked('endDate', 'End (optional)'),
      this.#marked('leaveDaysPerYear', 'Leave days / year'),
    );
    const suggestion = suggestionReason && muted(`Reader suggestion: ${suggestionReason}`);
    return stack(
      { gap: 5 },
      group('Person', person),
      group('Employment', employment),
      group('Payment route', field('Paid', provider, { hint: PAID_NOTE })),
      group('Rule pack', field('Governing scheme', pack, { hint: suggestion }), this.#paramsGrid),
      group('Allowances & deductions', this.#allowances, this.#deductions),
      flags.length > 0 && group('Clauses to read', bullets(flags)),
    );
  }

  /** Whom the contract is for. While nobody is chosen, it may be somebody else who shares their account. */
  get #person() {
    const { employeeName, employeeIban } = this.inputs;
    // Looks among the employees by the typed name and IBAN. The match may rest on the account
    // alone, which is why sharing compares the names afterwards.
    const named = employeeNamed(this.#payroll.employees, employeeName.value, employeeIban.value);
    return this.#profile ?? named;
  }

  #alsoPaid(employeeId: number): Contract | undefined {
    const { employeeName, startDate, endDate } = this.inputs;
    // The name and dates come from the inputs and not from the stored contract, so an end date
    // just typed already counts.
    return alsoPaid(this.#payroll.contracts, employeeId, {
      id: this.#existing?.id,
      employeeName: employeeName.value,
      startDate: startDate.value,
      endDate: endDate.value,
    });
  }

  /** Who is paid to the same account under a name that may be another person's, with their contract for the same days. */
  sharing(): Sharing | null {
    const person = this.#person;
    // There is nothing to ask when nobody matches, when the person was chosen from the list, or
    // when both names may mean one person. What remains is a match by account under a different
    // name: a typed name with the IBAN of another employee gives that employee and their contract.
    const isClear = !person || this.#profile || mayBeOnePerson(person.fullName, this.inputs.employeeName.value);
    return isClear ? null : { employee: person, other: this.#alsoPaid(person.id) };
  }

  gateTerms(): GateTerms {
    const { employeeName, monthlyAmount, startDate, employeeIban } = this.inputs;
    // An amount that gives no number goes on as 0, with the typed text beside it to tell the two
    // apart. For other, the id 0 stands for nobody. It is used when no person is found and also
    // when sharing has found one, so that the contract of somebody who only shares the account is
    // not counted as this person's.
    return {
      employeeName: employeeName.value,
      monthlyAmount: numberIn(monthlyAmount) ?? 0,
      typedAmount: monthlyAmount.value,
      startDate: startDate.value,
      employeeIban: employeeIban.value,
      pack: this.#pack,
      provider: this.#provider,
      other: this.#alsoPaid(this.sharing() ? 0 : (this.#person?.id ?? 0)),
    };
  }

  /**
   * The employee is the one chosen in the picker. A person found only by name or IBAN is not
   * linked here, and employeeId stays null.
   */
  collect(status: Contract['status']): ContractInput {
    const { inputs } = this;
    // The order of the keys matters. The spread comes first and gives each input as text, with
    // null for an empty one. The numbers further down then replace their text, so a pay day of
    // "25" ends as 25, and an empty monthly amount ends as 0 and not null. With the spread last,
    // the text would win. The rule version is that of the pack as it is loaded now, and not the
    // one stored with the contract.
    return {
      ...Object.fromEntries(Object.entries(inputs).map(([key, { value }]) => [key, value || null])),
      id: this.#existing?.id,
      opened: this.#existing,
      monthlyAmount: numberIn(inputs.monthlyAmount) ?? 0,
      payDay: numberIn(inputs.payDay),
      leaveDaysPerYear: numberIn(inputs.leaveDaysPerYear),
      allowances: this.#allowances.lines().map(({ taxable = false, ...line }) => ({ ...line, taxable })),
      deductions: this.#deductions.lines(),
      employeeId: idOrNull(this.#pickers.employee.value),
      providerId: this.#provider?.id ?? null,
      rulePack: this.#pack?.id ?? null,
      ruleVersion: this.#pack?.version ?? null,
      // What the contract does not set itself follows the law from year to year.
      ruleParams: this.#figures.changed(),
      contractFilePath: this.#extraction?.contractFilePath ?? this.#existing?.contractFilePath,
      extractionConfidence: this.#extraction?.overallConfidence ?? this.#existing?.extractionConfidence,
      notes: this.#existing?.notes,
      status,
    };
  }
}
