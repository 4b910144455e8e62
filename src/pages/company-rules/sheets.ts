/** The two sheets that change rules: the cash rules and the reserve. */

import { typedMoney } from '#pages/budget/draft/typed';
import { screenMoney0, screenMoney2 } from '#pages/budget/words/money';
import { CADENCE_WORDS } from '#pages/cash/words';
import { bridge } from '#pages/kit/bridge';
import { checkbox } from '#pages/kit/choice';
import { el } from '#pages/kit/el';
import { amountInput, field, fieldGrid, select, textInput } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { onlyTouched, sinceOpened } from '#pages/kit/opened';
import { formSheet } from '#pages/kit/sheets/form';
import { toast } from '#pages/kit/toast';
import { type AccountChoice, CADENCES, type RulesAnswer } from '#shared/company/rules';
import { refusalOfAmount } from '#shared/typed-amount';
import { currencyWord, trimmedNumber } from '#shared/written-money';
import { dayOrDash, INCOME_WORDS, reserveChoices } from './words';

/**
 * What both sheets start from: the answer and the accounts as they were last read, and the way
 * back to the screen after a save.
 */
export interface RulesSheet {
  mcId: number;
  label: string;
  answer: RulesAnswer;
  accounts: readonly AccountChoice[];
  /** Reads the screen again. */
  onSaved: () => void;
}

const EYEBROW = 'Settings · Budget & Provisioning rules';

/**
 * The input's value stays text; openCashRules turns it into a number when it collects the changes.
 */
function daysInput(label: string, value: number, max: number): HTMLInputElement {
  return textInput({ type: 'number', label, value: String(value), attributes: { min: 0, max } });
}

export function openCashRules({ mcId, answer: { cash, currency }, onSaved }: RulesSheet): void {
  // The stored floor is in hundredths: 10,000,000 starts the field at one hundred thousand. A
  // floor of null leaves it empty, whereas 0 is a real floor and is shown.
  const floor = amountInput({
    label: `Floor of the operating account, in ${currencyWord(currency)}`,
    placeholder: 'e.g. 100,000',
    value: cash.floor_minor === null ? '' : trimmedNumber(cash.floor_minor / 100, 2),
  });
  const cadence = select(
    CADENCES.map((value) => ({ value, label: CADENCE_WORDS[value] })),
    { label: 'Top-up rhythm', value: cash.cadence },
  );
  const lead = daysInput('Days before the due date', cash.lead_days, 60);
  const terms = daysInput('Days after the bill’s date', cash.terms_days, 120);
  const income = select(
    (['operating', 'elsewhere'] as const).map((value) => ({ value, label: INCOME_WORDS[value] })),
    { label: 'Charter income', value: cash.charter_income },
  );
  const apa = checkbox('Count the APA money in the operating account', { checked: cash.apa_in_operating });

  // The fields are read through a function, so a save sees what they hold at that moment. A select
  // gives back plain text; looking it up in CADENCES restores its type, with the stored rhythm as
  // the fallback.
  const changes = onlyTouched(() => ({
    floor_minor: typedMoney(floor.value, currency),
    cadence: CADENCES.find((each) => each === cadence.value) ?? cash.cadence,
    lead_days: Number(lead.value),
    terms_days: Number(terms.value),
    charter_income: income.value === 'operating' ? ('operating' as const) : ('elsewhere' as const),
    apa_in_operating: apa.input.checked,
  }));

  // Gives back null when the sheet is done, and otherwise an error to show, with the field it
  // belongs to where that is known.
  async function save() {
    // Tested before the changes are looked at, so a company with no floor yet has to write one
    // even to change just the rhythm.
    if (typedMoney(floor.value, currency) === null) {
      return { error: `Write the floor in ${currencyWord(currency)} — it is never prefilled.`, field: floor };
    }
    const changed = changes();
    // Nothing was changed: the sheet ends without a call, a toast or a new read.
    if (Object.keys(changed).length === 0) return null;
    const saved = await bridge.cashRules(mcId, changed);
    if (!saved.ok) return saved.error;
    toast('Cash rules saved');
    onSaved();
    return null;
  }

  formSheet({
    eyebrow: EYEBROW,
    title: 'Change the cash rules',
    width: 480,
    focus: floor,
    body: [
      field('Floor of the operating account', floor, {
        hint: 'The top-ups keep the operating account above it. Nothing is filled in for you.',
      }),
      field('Top-up rhythm', cadence),
      fieldGrid(
        2,
        field('Ask the owner (days before the due date)', lead),
        field('Bills with no due date (days after the bill’s date)', terms),
      ),
      field('Charter income', income),
      apa,
    ],
    onSubmit: save,
  });
}

const ENDS_RESERVE = 'This ends the reserve: no more transfers are planned. What it holds stays in its account.';

/** The reserve's own account, or else the first that is named for it. */
function preselected({ answer: { reserve }, accounts }: RulesSheet): string {
  // A stored account wins even if it is not in the list. The empty string means that neither was
  // found, and makes openReserve show its placeholder.
  return reserve?.account ?? accounts.find(({ label, apa }) => !apa && /reserve/i.test(label))?.qzid ?? '';
}

function reserveFacts({ answer: { reserve, currency }, accounts }: RulesSheet, account: string) {
  const monthly = reserve && `${screenMoney0(reserve.monthly_minor, currency)} a month`;
  // The defaults turn a missing field into null. With no reserve both would otherwise be
  // undefined, pass the tests for null below and be worded as money.
  const { balance_minor: balance = null, moved_minor: moved = null } = reserve ?? {};
  const into = reserve?.account_label ?? accounts.find(({ qzid }) => qzid === account)?.label;
  return keyValues([
    [
      'Refit & survey reserve',
      reserve ? `${screenMoney0(reserve.target_annual_minor, currency)} a year = ${monthly}` : 'Not set yet',
    ],
    ['Into', into],
    ['Balance', balance === null ? null : screenMoney2(balance, currency)],
    ['Moved this year', moved === null ? null : screenMoney0(moved, currency)],
    ['Transfers', reserve && `last ${dayOrDash(reserve.last_on)} · next ${dayOrDash(reserve.next_on)}`],
  ]);
}

/**
 * One sheet both sets a first reserve and changes or ends an existing one. The amount field drives
 * the monthly hint, the sentence at the foot, the button's state and what is saved, all by way of
 * target().
 */
export function openReserve(options: RulesSheet): void {
  const { mcId, label, answer, accounts, onSaved } = options;
  const { reserve, currency } = answer;
  // No reserve counts as a target of 0, for which the field starts empty and not with a nought.
  const current = reserve?.target_annual_minor ?? 0;
  const shown = current > 0 ? screenMoney0(current, currency) : '';
  const account = preselected(options);
  const unwritten = `Write the amount a year in ${currencyWord(currency)}`;
  const monthly = el('span', { 'aria-live': 'polite' });
  const setAside = el('span');
  const amount = amountInput({
    label: 'Amount a year',
    value: shown,
    onInput: reckon,
  });
  // The first account listed is the one that pays: taken for the reserve's, its money would count as set aside.
  const placeholder = account ? undefined : 'Not chosen yet';
  const choice = select(reserveChoices(reserve, accounts), { label: 'Account', value: account, placeholder });
  // The field shows whole units, so a target with cents would differ from itself.
  const target = () => (shown && amount.value === shown ? current : typedMoney(amount.value, currency));

  function reckon(): void {
    // Null stands for an amount that can't be read. Dividing by 1200 takes out twelve months and a
    // hundred minor units at once: 10,000,000 a year gives 8,333 whole units a month, and twelve
    // of those make 99,996, just under the 100,000 written.
    const minor = target();
    // Cut down to whole units, so that twelve transfers never pass the year's amount.
    const each = screenMoney0(Math.floor((minor ?? 0) / 1200) * 100, currency);
    // A nought ends the reserve only where there is one to end; otherwise it reads as a plain
    // monthly amount of nothing.
    const moved = minor === 0 && current > 0 ? ENDS_RESERVE : `${each} a month, moved on the last day of each month.`;
    monthly.textContent = minor === null ? `${unwritten}.` : moved;
    // While the amount can't be read, the sentence at the foot keeps the stored figure.
    setAside.textContent = screenMoney0(minor ?? current, currency);
  }

  // Has the same two keys as the object built below, to be comparable with it. That is also why an
  // account not chosen, an empty string in the select, is turned into null there.
  const stored = reserve && { target_annual_minor: current, account: reserve.account };
  const values = sinceOpened(stored, () => ({
    target_annual_minor: target() ?? current,
    account: choice.value || null,
  }));

  async function save() {
    // Sent all the same, a field that can't be read would keep the old target, or set one of nothing.
    if (target() === null) return { error: refusalOfAmount(unwritten, amount.value), field: amount };
    // The amount is known to be readable by now, so the fallback to the old target inside values()
    // doesn't come into play.
    const saved = await bridge.reserve(mcId, values());
    if (!saved.ok) return saved.error;
    toast('Reserve saved');
    onSaved();
    return null;
  }

  // onInput runs only on typing, so without this first call the hint and the set-aside figure
  // would open empty. It needs both spans and target() to exist already.
  reckon();
  formSheet({
    eyebrow: EYEBROW,
    title: 'Set your reserve',
    width: 560,
    focus: amount,
    body: [
      reserveFacts(options, account),
      field('Amount a year', amount, { hint: monthly }),
      field('Account', choice, { hint: `Only ${label}’s own accounts. The APA account is kept apart.` }),
      el(
        'p',
        { class: 'k-muted' },
        'A transfer, not spend: kept apart from the budget’s lines. It shows as “plus ',
        setAside,
        ' set aside” beside the budget, and the cash forecast counts each month’s transfer as money out.',
        current > 0 && ' An amount of 0 ends it.',
      ),
    ],
    // A text holds the button back and null frees it. The account is compared with the one
    // preselected at opening, since that is what the select showed before anyone touched it.
    why() {
      const minor = target();
      // A blank holds the button back without a word: the line under the field says what is missing.
      if (minor === null) return ' ';
      return minor === current && choice.value === account ? 'Nothing changed yet' : null;
    },
    onSubmit: save,
  });
}
