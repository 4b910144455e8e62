/** The third step: the draft as it would be made, and the button that makes it. */
import type { SeedResult } from '#core/budget/seeding/records';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Child, type Content, el } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { part, row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { loadInto, loadingState } from '#pages/kit/states';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { say0250 } from '#shared/budget/words/screen-formats';
import { addMonths, makeDay } from '#shared/days';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { compareRows, compareTable } from '../../approval/market-table';
import { keptRead } from '../../frame/kept-reads';
import { pills } from '../../frame/side-panel';
import { pctOn } from '../../lines/planning';
import { saved } from '../../lines/saving';
import { bigMoney } from '../../parts/figures';
import { note } from '../../parts/text';
import { screenMoney0 } from '../../words/money';
import { profileWords } from '../../words/profile';
import { lead } from '../parts';
import { MONTHS_NEEDED, startOf, type Wizard } from './model';

const NOT_WORKED_OUT = 'Could not work out the draft';

/**
 * The keys are the values that `seed()` sends as `from`. Here "market" stands for an empty draft,
 * as a shore budget has no market to start from.
 */
const SHORE_STARTS = [
  ['last12', 'Last 12 months of spending'],
  ['market', 'An empty draft'],
] as const;

/** The day from which a coming year's draft may be made: the service's, else three months before the year starts. */
const nextYearGate = keptRead(async ({ mcId, fy, st }) => {
  // Null means that no opening day applies: the current year and earlier ones can be drafted at
  // any time.
  if (fy <= st.currentFy) return null;
  const answer = await bridge.b0250Facts(mcId, fy - 1).catch(() => null);
  const served = answer?.ok ? answer.facts.next_year : null;
  // The service's answer counts only when it speaks of this very year; a failed or refused read
  // falls through to the day worked out below.
  if (served?.fiscal_year === fy) return served;
  const before = await bridge.budget2Plan(mcId, fy - 1).catch(() => null);
  // Takes the start month from the plan of the year before, and January when that plan cannot be
  // read.
  const start = makeDay(fy, before?.plan.body.start_month ?? 1, 1);
  // With a start in April, the draft for 2026 opens on 1 January 2026; with a start in January, on
  // 1 October 2025.
  return { fiscal_year: fy, opens_on: addMonths(start, -3) };
});

type Gate = Awaited<ReturnType<typeof nextYearGate>>;
type YearBefore = NonNullable<Awaited<ReturnType<typeof approvedYearToCome>>>;

/**
 * Each visit has the core work out the draft without storing it. The result is then shown either
 * as a summary, with the lines previewed on the page, or as a table against an approved year that
 * has yet to begin. Both end in the same button, which makes the draft from the same choices.
 */
export function linesStep(wizard: Wizard, signal: AbortSignal): Content {
  const { ctx } = wizard;
  const host = el('div', { class: 'b2-step-body' });
  loadInto(host, {
    signal,
    loading: loadingState('Working out the draft…'),
    async read() {
      const tried = await seed(wizard, true);
      // Thrown so that a refusal takes the same way as a failed read and ends in `failed` below.
      if (!tried.ok) throw new Error(tried.error || NOT_WORKED_OUT);
      const { result } = tried;
      // Read once the trial has succeeded, and side by side, as neither needs the other.
      const [gate, before] = await Promise.all([nextYearGate(ctx), approvedYearToCome(wizard)]);
      return { result, gate, before };
    },
    draw({ result, gate, before }) {
      // Opens the Propose step in the step bar, which checks this flag before it moves.
      wizard.isTried = true;
      // The comparison has its own table in the panel, so it returns before a preview is put on
      // the page.
      if (before) return comparison(wizard, result, before, gate);
      // The page draws the tried lines from here, so it must be set before the paint. `wizard.go`
      // clears it when the step is left.
      ctx.preview = result;
      ctx.paint();
      return [
        summary(wizard, result),
        gate && isClosed(wizard, gate) && note(`${opensWords(gate)}.`),
        makeRow(wizard, gate),
      ].flat();
    },
    failed(failure) {
      const error = errorLine();
      error.show(ipcErrorText(failure, NOT_WORKED_OUT));
      // The first step asks for what the market's figures need.
      const isUnmeasured = wizard.isYacht && !wizard.profile.loa_cm;
      // A missing or zero length is sent back to step 1, where it can be given; other failures
      // show the message alone.
      return isUnmeasured ? [error, row({}, button('Give the length', { onClick: () => wizard.go(1) }))] : error;
    },
  });
  return [!wizard.isYacht && shoreStart(wizard), host];
}

function seed(wizard: Wizard, dry: boolean) {
  const { ctx, profile, use, isEmpty: empty } = wizard;
  // The trial and the real call differ in `dry` alone, so a new choice that affects the draft
  // belongs here, where both calls pick it up.
  return bridge.budget2Seed(ctx.mcId, ctx.fy, { profile, use, from: startOf(wizard), empty, dry });
}

function shoreStart(wizard: Wizard): HTMLElement {
  const starts = pills(
    SHORE_STARTS,
    startOf(wizard) === 'market' ? 'market' : 'last12',
    (from) => {
      // The draft tried so far came from the other start, so Propose is shut again until `go(3)`
      // has worked out a new one. The pill for past spending is disabled while there are fewer
      // months of history than needed.
      Object.assign(wizard, { from, isTried: false });
      wizard.go(3);
    },
    (from) => from === 'last12' && wizard.monthsOfHistory < MONTHS_NEEDED,
  );
  return part('Start from', starts);
}

/** A yacht's year before, when it is approved but has no outturn yet to compare with. */
async function approvedYearToCome({ ctx: { mcId, fy, st }, isYacht, isEmpty, profile }: Wizard) {
  // With 2025 as the current year, a 2027 draft looks back at 2026, which has not begun, and goes
  // on. A 2026 draft looks back at 2025 and gets null, as do shore budgets and empty drafts.
  if (!isYacht || isEmpty || fy - 1 <= st.currentFy) return null;
  // Not caught, unlike the two reads below: a failure here fails the whole step, while missing
  // facts or market figures just leave their part of the comparison out.
  const report = await bridge.budget2Report(mcId, fy - 1, { basis: 'paid', season: 'all' });
  if (report?.plan.status !== 'approved') return null;
  const [facts, market] = await Promise.all([
    bridge.b0250Facts(mcId, fy - 1).catch(() => null),
    bridge.budget2Market(profile, fy).catch(() => null),
  ]);
  return { report, facts: facts?.ok ? facts.facts : null, market };
}

function summary({ isYacht }: Wizard, result: SeedResult): Child[] {
  const { plan, totals, reserve, lines, flags, flag_words, adds_line, previous, unfiled_minor } = result;
  const money = (minor: number) => screenMoney0(minor, plan.body.currency);
  const buckets = joinPresent([
    `Planned ${money(totals.planned_minor)}`,
    `Operational ${money(totals.operational_minor)}`,
    reserve && `plus ${money(reserve.target_annual_minor)} set aside`,
  ]);
  // A flag names its line by head; when the draft has no such line, the head itself is shown.
  const nameOf = (head: string) => lines.find(({ body }) => body.head === head)?.body.name ?? head;
  // Parts whose condition fails leave false or nothing in the list. The warning about unfiled
  // payments needs more than 1% of the total: 150000 against 10000000 shows it, 100000 does not.
  // Flags and their words are matched by position, so the two lists must keep the same order.
  return [
    eyebrow('Step 3 · the lines'),
    stack(
      { gap: 1 },
      lead(bigMoney(totals.total_minor, plan.body.currency)),
      note(isYacht ? buckets : plural(lines.length, 'line')),
      lines.length > 0 && againstLastYear(result),
    ),
    lines.length > 0 && previous?.is_part && banner({ tone: 'warn', text: partWords(previous) }),
    // A few small ones stay without a category for good.
    unfiled_minor * 100 > totals.total_minor && banner({ tone: 'warn', text: unfiledWords(money(unfiled_minor)) }),
    ...flags.map(({ head }, index) => banner({ tone: 'warn', text: [strong(`${nameOf(head)}. `), flag_words[index]] })),
    lines.length > 0 &&
      note(
        `The lines are on the left, each with ${isYacht ? 'last year’s outturn, the market’s share and ' : ''}where the figure came from. `,
        'Every line can be changed once the draft is made, with its source kept. Nothing is in force until the owner approves it.',
      ),
    adds_line && note(`Add by hand: ${adds_line}.`),
  ];
}

function partWords({ fiscal_year }: NonNullable<SeedResult['previous']>): string {
  return `Only a part of what ${fiscal_year} cost is known here. Check each line: a whole year may cost more.`;
}

function unfiledWords(amount: string): string {
  return `${amount} paid in the last 12 months has no category yet, so this draft lacks it. Come back once Tolvik has sorted the new payments, or set their categories under Bank.`;
}

function againstLastYear({ plan, previous, totals: { total_minor } }: SeedResult): HTMLElement {
  // A percentage needs a plan above zero to be measured against.
  if (!previous || previous.budget_minor <= 0) return note('No plan last year to compare with.');
  const { fiscal_year, budget_minor, outturn_minor } = previous;
  // The outturn is compared when there is one above zero; otherwise the sentence ends after the
  // plan.
  return note(
    strong(`${pctOn(total_minor, budget_minor)} on the ${fiscal_year} plan`),
    outturn_minor > 0
      ? `, ${pctOn(total_minor, outturn_minor)} on its outturn (${screenMoney0(outturn_minor, plan.body.currency)} projected).`
      : '.',
  );
}

function comparison(wizard: Wizard, result: SeedResult, { report, facts, market }: YearBefore, gate: Gate): Content {
  const { ctx, profile, panel } = wizard;
  // The band from the market's answer goes before the one in the profile, which serves when the
  // market could not be read.
  const words = profileWords(profile, market?.band ?? profile.band);
  const ccy = report.plan.currency || 'EUR';
  // The market’s own figures are in euros, and the draft’s in the plan’s currency.
  const rows = compareRows(report, facts, ccy === 'EUR' ? market?.preview : null, result);
  const banded = rows.filter(({ band }) => band).map(({ name }) => name);
  // The middle sentence is false when no row has a band, and is dropped when the sentences are
  // joined.
  const sentences = [
    `${joinPresent([`Market: benchmark set ${market?.set ?? wizard.market.set}`, words.market], ', ')}.`,
    banded.length > 0 && `${banded.join(', ')} ${pluralWord(banded.length, 'shows its', 'show their')} driver band.`,
    `The ${ctx.fy} figure of each line comes when the draft is made.`,
  ];
  function cancel(): void {
    // `seedFlow` reads this same key for its title, so the choice is forgotten before the page is
    // painted again.
    delete ctx.ui['first:start'];
    panel.close();
    ctx.paint();
  }
  return [
    part(
      'Yacht · Use',
      keyValues([
        ['Length', words.length],
        ['Use', words.use],
      ]),
      note(`From ${ctx.label}’s profile.`),
    ),
    stack(
      { gap: 2, class: 'b2-narrow-table' },
      eyebrow(`Lines · step 3 of 4 · per line, the ${ctx.fy - 1} approved figure and the market`),
      compareTable(rows, ctx.fy - 1, ccy),
      note(joinPresent(sentences, ' ')),
    ),
    row({}, button('Cancel', { onClick: cancel }), button('Back: Use', { onClick: () => wizard.go(2) })),
    makeRow(wizard, gate),
  ];
}

function isClosed({ ctx }: Wizard, gate: NonNullable<Gate>): boolean {
  // The opening day itself counts as open: with 1 October, the button is off on 30 September and
  // on the day after.
  return ctx.st.today < gate.opens_on;
}

function opensWords(gate: NonNullable<Gate>): string {
  return say0250('next_year.opens_on', gate);
}

/**
 * Used by the summary and the comparison alike, so both obey the same opening day.
 */
function makeRow(wizard: Wizard, gate: Gate): HTMLElement {
  const { ctx } = wizard;
  // Holds the gate while the year is still shut, and null otherwise. The words beside the button,
  // its disabled state and its title all follow from it.
  const closed = gate && isClosed(wizard, gate) ? gate : null;
  async function make(): Promise<void> {
    // A draft that was not made leaves the step as it is, so the choices are kept for another try.
    if (!(await saved(seed(wizard, false), 'The draft was not made'))) return;
    toast(`The ${ctx.fy} draft is made — change any line, then propose it`);
    // Must be awaited before the move, as step 4 draws its form only when the context has a
    // report.
    await ctx.reload();
    wizard.go(4);
  }
  return row(
    { justify: 'end', class: 'b2-sheet-end' },
    closed && muted(say0250('next_year.comes_with', closed)),
    button('Make the draft', {
      kind: 'primary',
      disabled: closed !== null,
      title: closed ? opensWords(closed) : undefined,
      onClick: make,
    }),
  );
}
