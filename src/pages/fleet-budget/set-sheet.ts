/** The sheet of one price set: what it costs, which yachts it is for, and what it would do to their drafts. */

import { m0, s0, today } from '#pages/budget/report/words';
import type { ChipDecl, FieldDecl, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import type {
  AppliedCompany,
  AssumptionSet,
  FleetAnswer,
  PreviewedCompany,
  SetValues,
} from '#shared/budget/service-reports/fleet';
import { word0250 } from '#shared/budget/words/screen-formats';
import { dayParts } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { typedHundredths } from '#shared/typed-amount';
import { isPresent } from '#shared/values';
import { reportingCurrency } from './page';

/** The prices are as they are typed, in the reporting currency. */
export interface SetState {
  /** The saved set's id. */
  set: string | null;
  /**
   * May be blank. nameToSave then puts the default name in its place.
   */
  name: string;
  fiscal_year: number;
  /**
   * The three price fields bear the ids used in PRICES, which is how `state[id]` finds them. They
   * stay raw text, so a half-typed price survives a redraw.
   */
  fuel: string;
  berth: string;
  crew: string;
  /** The uids of the ticked companies. */
  companies: ReadonlySet<string>;
  /**
   * Null until there has been a preview. One company in it with the status `ok` is enough for
   * setSheet to offer applying.
   */
  preview: readonly PreviewedCompany[] | null;
  applied: readonly AppliedCompany[] | null;
}

/**
 * `id` names both the field on the sheet and the text in SetState, while `key` names the value
 * that is saved. `as const` keeps them as literal types, so `state[id]` is checked. The order is
 * that of the fields, and of the search for an unreadable price.
 */
const PRICES = [
  { id: 'fuel', key: 'fuel_l_minor', label: 'Fuel price a litre' },
  { id: 'berth', key: 'berth_night_minor', label: 'Berth a night' },
  { id: 'crew', key: 'crew_day_minor', label: 'Crew day rate' },
] as const;

/**
 * Every state spread from this shares the same empty Set. Ticking a company must therefore make a
 * new Set; adding to this one would tick it in every other fresh state.
 */
const NOTHING_CHOSEN = { companies: new Set<string>(), preview: null, applied: null };

/**
 * Prices are set for the year after the fleet's: a fleet in 2026 opens a set for 2027. Without a
 * fleet year, the year of today is used.
 */
export function newSet({ fleet }: FleetAnswer): SetState {
  const fiscal_year = (fleet.fiscal_year ?? dayParts(today()).year) + 1;
  return { set: null, name: '', fiscal_year, fuel: '', berth: '', crew: '', ...NOTHING_CHOSEN };
}

export function savedSet({ set, name, fiscal_year, values }: AssumptionSet): SetState {
  // Turns saved hundredths back into text that can be typed over: 185 becomes "1.85". A missing
  // price and a zero both become an empty field.
  const typed = (minor: number | undefined) => (minor ? `${minor / 100}` : '');
  const prices = {
    fuel: typed(values.fuel_l_minor),
    berth: typed(values.berth_night_minor),
    crew: typed(values.crew_day_minor),
  };
  return { set, name, fiscal_year, ...prices, ...NOTHING_CHOSEN };
}

/** What is no amount is left out. */
export function setValues(state: SetState, currency: string): SetValues {
  // Prices that cannot be read give no entry, so a sheet without a readable price gives an empty
  // object. setSheet counts the keys to decide whether there is anything to save or preview.
  return Object.fromEntries(
    PRICES.flatMap(({ id, key }) => {
      // The options differ from those in unreadPrice, which also allows zero. The test is against
      // null, so it does not rest on whether the number is falsy.
      const minor = typedHundredths(state[id], currency, { allowSign: true });
      return minor === null ? [] : [[key, minor]];
    }),
  );
}

/** What is typed as a price and cannot be read as one. Saving without it would drop the price that the set had. */
export function unreadPrice(state: SetState, currency: string): string | null {
  // A blank field is a price left out on purpose and is no error.
  const isUnread = (typed: string) =>
    typed.trim() !== '' && typedHundredths(typed, currency, { allowSign: true, allowZero: true }) === null;
  // Only the first unreadable price is named, in the order of PRICES.
  const price = PRICES.find(({ id }) => isUnread(state[id]));
  return price ? `${price.label}: write an amount with at most two decimals, such as 1.85` : null;
}

/**
 * Serves both as the placeholder of the name field and as the fallback in nameToSave, so the name
 * shown in grey is the one that is used.
 */
function defaultName({ fiscal_year }: SetState): string {
  return `Fleet assumptions ${fiscal_year}`;
}

export function nameToSave(state: SetState): string {
  return state.name.trim() || defaultName(state);
}

/**
 * The list that comes with the assumptions wins, even when it is empty. The fleet's rows serve
 * only where that list is missing.
 */
function companiesOf({ fleet, assumptions }: FleetAnswer) {
  return assumptions?.fleet ?? fleet.rows;
}

function companyFields({ fleet, ...answer }: FleetAnswer, { companies }: SetState): FieldDecl[] {
  return companiesOf({ fleet, ...answer }).map(({ uid, name, budget_on }) => {
    // The listed company may come from the assumptions, so its plan, length and currency are
    // looked up in the fleet's rows by uid. There may be no such row.
    const row = fleet.rows.find((each) => each.uid === uid);
    const plan = row?.budget_on && [
      row.loa_words,
      `Budget ${fleet.fiscal_year} ${row.plan.words.toLowerCase()}`,
      row.currency,
    ];
    // A row's own words are used only where the company has its budget on but its row does not. In
    // the other cases without a plan, the stock words stand.
    const without = (budget_on && row && !row.budget_on && row.words) || word0250('phase3.fleet.budget_off');
    // A check field holds "1" when ticked and an empty string when not.
    const value = companies.has(uid) ? '1' : '';
    return { id: `co:${uid}`, label: name, kind: 'check', value, sub: plan ? joinPresent(plan) : without };
  });
}

function refusedChip(code: number | null | undefined): ChipDecl {
  return { text: joinPresent(['Refused', isPresent(code) && `${code}`]), tone: 'bad' };
}

function previewBlocks(company: PreviewedCompany, name: string, reporting: string): ScreenBlock[] {
  // The defaults cover fields that are left out. A company without its own currency is written in
  // the reporting one.
  const { status, code, words, plan, delta_minor = 0, lines = [], currency: ccy = reporting } = company;
  // A refused company gets one row with the reason and no table, so its lines are not read. The
  // service's words win; otherwise the row says "refused", with the code if there is one.
  if (status !== 'ok') {
    const sub = words || `refused${isPresent(code) ? ` (${code})` : ''}`;
    return [{ k: 'rows', rows: [{ title: name, sub, chip: refusedChip(code) }] }];
  }
  const rows = lines.map((line) => ({
    cells: [
      { text: joinPresent([line.head, line.name], ' '), sub: line.chip ?? undefined },
      { text: m0(line.from_minor, ccy) },
      { text: m0(line.to_minor, ccy), strong: true },
      { text: s0(line.delta_minor, ccy) },
    ],
  }));
  // A preview without a plan is headed "draft v1".
  const version = `${plan?.status ?? 'draft'} v${plan?.version ?? 1}`;
  return [
    { k: 'sub', text: joinPresent([name, version, `${s0(delta_minor, ccy)} in all`]) },
    rows.length > 0
      ? { k: 'table', head: ['Line', 'Now', 'With the set', 'Change'], num: [1, 2, 3], rows }
      : { k: 'note', text: 'No line of this draft uses these prices.' },
  ];
}

/**
 * `lines` is a count here, while in a preview it is the list of lines. A set that was already
 * applied still gets the good chip, but its words say that nothing changed.
 */
function appliedRow({ status, existing, lines = 0, words, code }: AppliedCompany, title: string) {
  if (status !== 'ok') return { title, sub: words ?? undefined, chip: refusedChip(code) };
  const sub = existing ? 'Applied already — nothing changed' : `Applied · ${plural(lines, 'line')} re-priced`;
  return { title, sub, chip: { text: 'Applied', tone: 'good' } };
}

function previewCard(answer: FleetAnswer, state: SetState, hasValues: boolean): ScreenBlock {
  const { preview, applied, companies } = state;
  const reporting = reportingCurrency(answer);
  // The company's own name comes first, then the one in the fleet's list, and the uid as a last
  // resort.
  const nameOf = ({ uid, name }: { uid: string; name?: string | null }) =>
    name || companiesOf(answer).find((company) => company.uid === uid)?.name || uid;
  const shown = (preview ?? []).flatMap((company) => previewBlocks(company, nameOf(company), reporting));
  const results = (applied ?? []).map((company) => appliedRow(company, nameOf(company)));
  const waiting = hasValues ? 'Preview to see each yacht’s draft line by line.' : 'Enter a value to preview.';
  // Previewing needs at least one readable price and one ticked company. The hint names the
  // missing price first, so with both missing it asks for the value.
  const isOff = !hasValues || companies.size === 0;
  const hint = hasValues ? 'Tick a yacht first' : 'Enter a value first';
  return {
    k: 'card',
    title: 'Preview',
    chip: preview || applied ? undefined : { text: 'Nothing changed yet', tone: 'mute' },
    body: [
      ...shown,
      ...(results.length > 0 ? [{ k: 'rows', rows: results } as const] : []),
      ...(shown.length + results.length > 0 ? [] : [{ k: 'note', text: waiting } as const]),
      { k: 'acts', acts: [{ id: 'set-preview', label: 'Preview', disabled: isOff, hint }] },
    ],
  };
}

/**
 * Redraws the sheet from the answer and the state alone. The readable prices are worked out once,
 * and the same flag governs the Save button and the preview card.
 */
export function setSheet(answer: FleetAnswer, state: SetState): ScreenRecord {
  const { set, name, preview } = state;
  const reporting = reportingCurrency(answer);
  const hasValues = Object.keys(setValues(state, reporting)).length > 0;
  // A Set keeps the count right: with two sets read, a newly saved third makes three, while
  // opening one of the two still gives two. Without assumptions it starts empty.
  const saved = new Set(answer.assumptions?.sets.map((each) => each.set));
  // A preview has saved the set since the fleet was read.
  if (set) saved.add(set);
  const sets = saved.size > 0 ? plural(saved.size, 'assumption set') : 'no assumption set yet';
  const prices = PRICES.map(({ id, label }): FieldDecl => {
    return { id, label, kind: 'money', value: state[id], half: true, sub: reporting };
  });
  // One accepted company is enough, even if others were refused.
  const canApply = preview?.some(({ status }) => status === 'ok') ?? false;
  // Save gives up its primary look once applying is possible, so one primary button stands at a
  // time. Its hint speaks of the name only when there is already a value.
  const save = {
    id: 'set-save',
    label: 'Save',
    primary: !canApply,
    disabled: !hasValues || !name.trim(),
    hint: hasValues ? 'Name the set first' : 'Nothing changed yet',
  };
  return {
    label: 'All companies · Fleet budget',
    title: set ? `${nameToSave(state)} · next version` : 'New assumption set',
    blocks: [
      { k: 'note', text: joinPresent([answer.fleet.managed_by?.name, sets, `for the ${state.fiscal_year} drafts`]) },
      {
        k: 'fields',
        fields: [{ id: 'name', label: 'Name', kind: 'text', value: name, placeholder: defaultName(state) }],
      },
      { k: 'sub', text: 'Applies to' },
      { k: 'fields', fields: companyFields(answer, state) },
      { k: 'fields', fields: prices },
      previewCard(answer, state, hasValues),
      {
        k: 'note',
        text: 'Preview shows each yacht’s draft line by line before you apply it; an approved plan never changes.',
      },
    ],
    acts: [
      { id: 'cancel', label: 'Cancel' },
      ...(canApply ? [{ id: 'set-apply', label: 'Apply to the drafts', primary: true }] : []),
      save,
    ],
  };
}
