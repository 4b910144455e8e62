/** The fleet's page: the yachts' years side by side, what waits for the reader, and the price sets. */

import { m0, m2, momentWords, note, s0 } from '#pages/budget/report/words';
import { atWords } from '#pages/budget/words/days';
import type { CellDecl, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import type {
  BudgetedYacht,
  CompanyCash,
  FleetAnswer,
  FleetApprovals,
  FleetItem,
  FleetRow,
} from '#shared/budget/service-reports/fleet';
import { word0250 } from '#shared/budget/words/screen-formats';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayAndMonth, dayLong } from '#shared/written-days';
import { HOME_ZONE } from '#shared/zones';

/**
 * An empty string falls back to EUR just as a null does, because the test is `||`. The set sheet
 * resolves its currency here too, so typed prices and the page's figures share one default.
 */
export function reportingCurrency({ fleet }: FleetAnswer): string {
  return fleet.reporting_currency || 'EUR';
}

/**
 * Each name is a stem. figureOf builds both `<name>_reporting_minor` and `<name>_minor` from it,
 * so a new member needs both fields on BudgetedYacht.
 */
type Figure = 'budget' | 'paid' | 'committed' | 'projected' | 'delta';

/** In the reporting currency, or in the yacht's own where there is no rate for it. */
function figureOf(row: BudgetedYacht, figure: Figure, reporting: string): [minor: number, currency: string] {
  // Amount and currency leave as one pair, so callers spread it into m0 or s0 and cannot put one
  // currency's sign on the other's number. The choice is made per figure, not per yacht.
  const reported = row[`${figure}_reporting_minor`];
  return isPresent(reported) ? [reported, reporting] : [row[`${figure}_minor`], row.currency];
}

/**
 * Both branches give eight cells, one for each heading in yachtsCard. A row without a budget has
 * its name, one cell of words and six dashes; adding a column means changing both branches and the
 * headings.
 */
function yachtCells(row: FleetRow, reporting: string): CellDecl[] {
  if (!row.budget_on) {
    const sub = row.kind === 'vessel' ? 'Vessel' : 'Company';
    const rest = ['—', '—', '—', '—', '—', '—'].map((text) => ({ text }));
    return [{ text: row.name, strong: true, sub }, { text: row.words || word0250('phase3.fleet.budget_off') }, ...rest];
  }
  const money = (figure: Figure) => m0(...figureOf(row, figure, reporting));
  // The next cash need is written in the yacht's own currency and the price per metre in the
  // reporting one. Neither goes through figureOf, so two currencies can stand in one row.
  const next = row.next_cash;
  return [
    { text: row.name, strong: true, sub: joinPresent([row.loa_words, row.plan.words]) },
    { text: money('budget') },
    { text: money('paid'), sub: `${row.paid_pct}%` },
    { text: money('committed') },
    { text: money('projected'), sub: `${row.projected_pct}% · ${s0(...figureOf(row, 'delta', reporting))}` },
    { text: row.lines_words ?? '—' },
    { text: m0(row.per_metre_reporting_minor, reporting) },
    next ? { text: m0(next.amount_minor, row.currency), sub: next.words } : { text: '—' },
  ];
}

function yachtsCard({ fleet }: FleetAnswer, reporting: string): ScreenBlock {
  const rows = fleet.rows.map((row) => ({ act: `yacht:${row.uid}`, cells: yachtCells(row, reporting) }));
  // The order must match yachtCells. `num` below picks columns by index from zero and leaves out
  // 0, the yacht, and 5, the lines, which hold words.
  const head = ['Yacht', 'Budget', 'Paid', 'Committed', 'Projected', 'Lines', '€ a metre', 'Next cash need'];
  return {
    k: 'card',
    title: `Yachts · ${fleet.count ?? rows.length}`,
    chip: { text: joinPresent([`Budget ${fleet.fiscal_year ?? ''}`.trim(), reporting]), tone: 'mute' },
    wide: true,
    body: [
      { k: 'table', head, num: [1, 2, 3, 4, 6, 7], rows },
      note(joinPresent([fleet.words, 'Click a yacht for its Overview.'], ' ')),
    ],
  };
}

/**
 * Gives the row without an `act`; approvalsCard adds that, since it knows the company's uid. An
 * amount that comes without a currency is written in the reporting one.
 */
function itemRow(item: FleetItem, reporting: string) {
  const { kind, amount_minor, currency, payee, budget, rule, reason, asked, from_name, to_name } = item;
  const right = isPresent(amount_minor) ? m2(amount_minor, currency ?? reporting) : undefined;
  if (kind === 'bill')
    return { title: `${payee || 'A supplier'} · bill`, sub: joinPresent([budget?.note, rule]), right };
  if (kind === 'move') {
    // The request's own time wins over the item's. With neither, `at` is an empty string, so `at
    // && when` adds nothing and trim removes the space left after the name.
    const at = asked?.at ?? item.at ?? '';
    const when = `on ${dayAndMonth(at.slice(0, 10))} at ${momentWords(at).time}`;
    const who = `asked by ${asked?.who ?? item.asked_by_name ?? 'someone'} ${at && when}`.trim();
    return { title: `Move · ${from_name} → ${to_name}`, sub: joinPresent([reason && `“${reason}”`, who]), right };
  }
  // Any other kind is titled by its reference, then its number, and at last by the bare kind, so
  // the title is not left out.
  return { title: item.ref ?? item.number ?? kind, sub: item.note ?? undefined, right };
}

/**
 * A null means that the approvals could not be read, which is told apart from an answer with no
 * companies. Only the second says that nothing waits, and only an answer gets a chip.
 */
function approvalsCard(approvals: FleetApprovals | null, reporting: string): ScreenBlock {
  // Each company gives two blocks, its heading and its rows, even when its items are empty. The
  // note about nothing waiting therefore depends on there being no companies at all.
  const waiting = (approvals?.companies ?? []).flatMap(({ uid, name, words, items }): ScreenBlock[] => [
    { k: 'sub', text: joinPresent([name, words]) },
    { k: 'rows', rows: items.map((item) => ({ ...itemRow(item, reporting), act: `approvals:${uid}` })) },
  ]);
  const nothing = approvals ? 'Nothing waits for you in the fleet.' : 'The fleet’s approvals could not be read.';
  return {
    k: 'card',
    title: 'Fleet approvals',
    chip: approvals ? { text: approvals.words, tone: approvals.count.decide > 0 ? 'warn' : 'good' } : undefined,
    body: [
      ...(waiting.length > 0 ? waiting : [note(nothing)]),
      { k: 'acts', acts: [{ id: 'approvals', label: 'Approvals' }] },
    ],
  };
}

/**
 * Gives a single note for a company without a forecast, otherwise a table of balances and perhaps
 * a warning. cashCard joins the blocks of all companies into one body.
 */
function cashBlocks({ name, budget_on, error, words, currency, opening, ...cash }: CompanyCash): ScreenBlock[] {
  if (!budget_on || error) return [note(words || `${name}: no cash forecast.`)];
  const { floor_minor, next_words, then_words, first_below } = cash;
  // The balance is that of the first account with the operating role. Without such an account, the
  // opening's own amount and time stand in for it.
  const operating = opening?.accounts.find(({ role }) => role === 'operating');
  const at = operating?.at ?? opening?.at;
  const rows = [
    {
      k: joinPresent([`${name} · balance`, at && atWords(at, HOME_ZONE)], ' '),
      v: m2(operating?.minor ?? opening?.minor, currency),
      strong: true,
    },
    { k: 'Floor', v: m0(floor_minor, currency) },
    ...(next_words ? [{ k: 'Next top-up', v: next_words }] : []),
    ...(then_words ? [{ k: 'Then', v: then_words }] : []),
  ];
  // Holds just the end of the sentence that is completed below, and is falsy when no week falls
  // below the floor, which drops the note.
  const low =
    first_below &&
    `in week ${first_below.week}: ${m2(first_below.balance_minor, currency)} on ${dayLong(first_below.ends)}`;
  return [{ k: 'kv', rows }, ...(low ? [note(`Without top-ups the balance goes below the floor ${low}.`)] : [])];
}

function cashCard(companies: readonly CompanyCash[]): ScreenBlock {
  // This is the opposite of the first test in cashBlocks. The two must change together, or a
  // company that shows only a note could be sorted among the forecasts and enable the button.
  const hasForecast = ({ budget_on, error }: CompanyCash) => budget_on && !error;
  // Companies with a forecast come first: for such a `one` against an `other` without, 0 - 1 is
  // -1. The sort is stable, so the given order holds within each group, and toSorted leaves the
  // answer's own array as it was.
  const inOrder = companies.toSorted((one, other) => Number(hasForecast(other)) - Number(hasForecast(one)));
  const acts = [{ id: 'cash', label: 'Cash', disabled: !companies.some(hasForecast) }];
  return { k: 'card', title: 'Fleet cash', body: [...inOrder.flatMap(cashBlocks), { k: 'acts', acts }] };
}

function assumptionsCard({ assumptions }: FleetAnswer): ScreenBlock {
  const sets = assumptions?.sets ?? [];
  const rows = sets.map(({ set, name, version, fiscal_year, chip, applied }) => {
    // A set applied to nobody gives an empty string here, so the words "applied to" are left out
    // with it.
    const names = applied.map((company) => company.name).join(', ');
    const sub = joinPresent([`${fiscal_year}`, chip, names && `applied to ${names}`]);
    return { title: `${name} · v${version}`, sub, act: `set:${set}` };
  });
  const acts = [
    { id: 'new-set', label: 'New assumption set…', primary: true },
    { id: 'preview', label: 'Preview', disabled: sets.length === 0, hint: 'Save a set first' },
  ];
  return {
    k: 'card',
    title: 'Assumptions',
    body: [
      rows.length > 0 ? { k: 'rows', rows } : note(assumptions?.words || 'No assumption set yet'),
      note(
        'A set changes the market prices for the yachts you choose: fuel per litre, berth rates and crew-day rates. Preview shows each yacht’s draft line by line before you apply it; an approved plan never changes.',
      ),
      { k: 'acts', acts },
    ],
  };
}

/**
 * The uid stands in for an empty name, so the row still has a title to click.
 */
function holdingsCard({ fleet: { holdings, holding_words } }: FleetAnswer): ScreenBlock {
  const rows = holdings.map(({ uid, name }) => ({ title: name || uid, act: `holding:${uid}` }));
  const none = note(holding_words || 'None of your companies is a holding.');
  return { k: 'card', title: 'Holding view', body: [rows.length > 0 ? { k: 'rows', rows } : none] };
}

/**
 * Builds the whole record from the answer and changes nothing. The reporting currency is settled
 * once and handed to the cards that write amounts in it. When the cash could not be had, its card
 * gets an empty list and is left with a disabled button.
 */
export function fleetScreen(answer: FleetAnswer): ScreenRecord {
  const { fleet, approvals, cash } = answer;
  const reporting = reportingCurrency(answer);
  const managedBy = fleet.title || fleet.managed_by?.name;
  return {
    title: 'Managed fleet',
    crumbs: ['Fleet budget'],
    chips: [...(managedBy ? [{ text: managedBy }] : []), { text: 'Phase 3b' }],
    blocks: [
      yachtsCard(answer, reporting),
      { k: 'cols', cols: [[approvalsCard(approvals, reporting)], [cashCard(cash?.companies ?? [])]] },
      { k: 'cols', cols: [[assumptionsCard(answer)], [holdingsCard(answer)]] },
    ],
  };
}
