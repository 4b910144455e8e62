/** The rules that the forecast and the top-ups follow. */
import type { BudgetContext } from '#pages/budget/frame/context';
import { note } from '#pages/budget/parts/text';
import { segSwitch } from '#pages/charts/switches';
import { bridge } from '#pages/kit/bridge';
import { el, flag } from '#pages/kit/el';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { part, row, stack } from '#pages/kit/layout';
import { formSheet } from '#pages/kit/sheets/form';
import { toast } from '#pages/kit/toast';
import { CADENCES } from '#shared/company/rules';
import { currencyWord, money0 } from '#shared/written-money';
import { type Held, load, stateOf } from '../forecast/state';
import { kvRows } from '../parts';
import { CADENCE_WORDS } from '../words';
import { MOST_DAYS, readRules, ruleFields } from './changes';
import { rulesSheet } from './model';

/**
 * Pairs of value and label, in the order of `CADENCES`, as the switch takes them.
 */
export const CADENCE_CHOICES = CADENCES.map((cadence) => [cadence, CADENCE_WORDS[cadence]] as const);

/** The rules in force, with what the forecast does not know of them. Without a fresh read nobody may edit. */
async function rulesNow({ mcId }: BudgetContext, { answer, seat, accountName }: Held) {
  // A rejected call becomes null, while a refused one keeps its error in `read`. In both cases
  // `fresh` is null, and the sheet opens for reading with the rules the forecast already holds.
  const read = await bridge.rules(mcId).catch(() => null);
  // Losing the accounts costs no more than names, so the failure gives an empty list and the sheet
  // still opens.
  const accounts = await bridge.accounts(mcId).catch(() => []);
  const fresh = read?.ok ? read.answer : null;
  // The fresh rules are spread last and win; the forecast's copy fills in whatever they do not
  // carry.
  const cash = { ...answer.rules, ...fresh?.cash };
  // Looks for a name in the forecast's opening first, then in the accounts list, and shows the
  // bare reference if neither knows it.
  const nameOf = (ref: string) =>
    answer.opening.accounts.find((account) => account.ref === ref)?.name ??
    accounts.find(({ qzid }) => qzid === ref)?.label ??
    ref;
  return {
    yacht: seat.yacht || 'the yacht',
    cash,
    apaNames: cash.apa_accounts.map(nameOf),
    operatingName: accountName,
    reserve: fresh?.reserve ?? null,
    canEdit: seat.rules && fresh?.canEdit === true,
    ccy: answer.currency,
    // To a person who may edit, a failed read must not look like a missing right.
    failure: seat.rules && read && !read.ok ? read.error : null,
  };
}

/**
 * Reads the facts, builds the controls and then the form around them. The typed values live in
 * `fields`, and each check or save reads them afresh against the rules in force.
 */
export async function openRules(ctx: BudgetContext, held: Held): Promise<void> {
  const facts = await rulesNow(ctx, held);
  // The page may have been left while the rules were being read; opening a sheet then would put it
  // over another page.
  if (ctx.s.signal.aborted) return;
  const { cash, ccy, canEdit } = facts;
  const fields = ruleFields(cash, ccy);
  const reading = () => readRules(fields, cash, ccy);
  const model = rulesSheet(facts);
  // Text nodes are kept so that an edit can change the wording in place. The inputs are not drawn
  // again, so the person keeps focus and cursor.
  const [askAhead, terms, income] = [new Text(model.askAhead), new Text(model.terms), new Text(model.income)];

  // Stores the change first, since `reading` works from `fields`. A value that does not read is
  // absent from the changes, so its sentence falls back to the rule in force: typing 61 lead days
  // shows the old number. It uses `form`, which is assigned further down, so it must not run
  // before the sheet is built.
  function edit(change: Partial<typeof fields>): void {
    Object.assign(fields, change);
    const edited = rulesSheet({ ...facts, cash: { ...cash, ...reading().changes } });
    askAhead.data = edited.askAhead;
    terms.data = edited.terms;
    income.data = edited.income;
    form.check();
  }

  const days = (rule: keyof typeof MOST_DAYS, label: string) =>
    textInput({
      type: 'number',
      label,
      value: fields[rule],
      attributes: { min: 0, max: MOST_DAYS[rule] },
      onInput: (typed) => edit({ [rule]: typed }),
    });
  // The keys match the rules a fault can name, which lets `save` point to the faulty input
  // directly.
  const inputs = {
    floor_minor: textInput({
      label: `Floor of the operating account, in ${currencyWord(ccy)}`,
      placeholder: `e.g. ${money0(10_000_000, ccy)}`,
      value: fields.floor_minor,
      attributes: { inputmode: 'numeric' },
      onInput: (floor_minor) => edit({ floor_minor }),
    }),
    lead_days: days('lead_days', 'Days before the due date'),
    terms_days: days('terms_days', 'Days after the bill’s date'),
  };
  const rhythm = segSwitch('Top-up rhythm', CADENCE_CHOICES, fields.cadence, (cadence) => edit({ cadence }));
  const incomeChoice = select(
    [
      { value: 'operating', label: `Into ${facts.operatingName ?? 'the operating account'}` },
      { value: 'elsewhere', label: 'Kept out of the operating account' },
    ],
    { label: 'Charter income', value: fields.charter_income, onChange: (charter_income) => edit({ charter_income }) },
  );

  // An object with `field` ties the error to an input, a plain string is an error for the form as
  // a whole, and null means it is saved.
  async function save() {
    const { changes, fault } = reading();
    if (fault) return { error: fault.error, field: inputs[fault.rule] };
    // Sends just the rules that differ, so a rule the person did not touch is not written back
    // from this sheet's older reading.
    const saved = await bridge.cashRules(ctx.mcId, changes);
    if (!saved.ok) return saved.error;
    toast('Cash rules saved');
    stateOf(ctx).cadence = null;
    // Not awaited: the save has succeeded by now, and its result does not depend on how the reload
    // goes.
    void load(ctx, true);
    return null;
  }

  // Null allows saving. A fault allows it too, on purpose of the flow: the press reaches `save`,
  // which returns the message with its field, where a blocked button could not show which input is
  // wrong.
  function whyNot(): string | null {
    if (!canEdit) return facts.failure ?? 'Only people with people.admin change these';
    const { changes, fault } = reading();
    return fault || Object.keys(changes).length > 0 ? null : 'Nothing changed yet';
  }

  // Disabling the fieldset turns off the form controls inside it together, so no input needs its
  // own check of the right to edit.
  const controls = el(
    'fieldset',
    { class: 'cf-fields', disabled: flag(!canEdit) },
    field('Floor · the lowest the operating account may go', inputs.floor_minor, { hint: model.floorHint }),
    field('Top-up rhythm', row({}, rhythm)),
    fieldGrid(
      2,
      field(askAhead, inputs.lead_days, { hint: model.askHint }),
      field('Bills with no due date', inputs.terms_days, { hint: terms }),
    ),
    stack({ gap: 1 }, model.apa, model.apaHint && note(model.apaHint)),
    field(income, incomeChoice),
  );
  // A person who cannot edit starts on Cancel, because a disabled input cannot take focus.
  const form = formSheet({
    eyebrow: model.eyebrow,
    title: model.title,
    note: model.intro,
    width: 560,
    body: [
      controls,
      part('Reserve', kvRows(model.reserve), model.reserveHint && note(model.reserveHint)),
      note(model.history),
    ],
    focus: canEdit ? inputs.floor_minor : 'cancel',
    why: whyNot,
    onSubmit: save,
  });
}
