/** Sends a reworked draft to the owner again, with a note. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { radioGroup } from '#pages/kit/choice';
import { el, fill } from '#pages/kit/el';
import { field } from '#pages/kit/field';
import { part, row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { strong } from '#pages/kit/text';
import { granted, wordsArea } from '../approval/asking';
import { changedWithReasons } from '../approval/page/seen-card';
import { lifeOf } from '../approval/story';
import { type BudgetContext, hasReport, type YearContext } from '../frame/context';
import { wholeYear } from '../frame/plan-lines';
import { reopened, type SidePanel } from '../frame/side-panel';
import { unsetRefusal } from '../lines/saving';
import { note } from '../parts/text';
import { mx, screenMoney0 } from '../words/money';
import { ownerName } from '../words/people';
import { bigTotal, code, lead, sheetButtons } from './parts';
import { isDraftEditor } from './state';
import { draftLines, draftSum, nowWords, standingTotal } from './words';

/**
 * The choices explain who decides. The second is disabled, and `propose()` sends the yacht id, the
 * year and the note, not the choice.
 */
const DECIDERS = [
  { value: 'owner', label: 'Needs the owner’s approval', hint: 'The owner approves the budget' },
  {
    value: 'told',
    label: 'Below the owner’s thresholds: told only',
    hint: 'for a revision of an approved budget: the total moves 5% or less and no bucket more than 10%',
    disabled: true,
  },
];

/** False, with nothing drawn, for a plan that is not the draft editor's. */
export function proposeSheet(ctx: BudgetContext, panel: SidePanel): boolean {
  if (!hasReport(ctx) || !isDraftEditor(ctx)) return false;
  const { mcId, fy } = ctx;
  const owner = ownerName(ctx);
  const message = wordsArea('', 3);
  // `defaultValue` holds the opening as it was last worked out, and `value` what is on show. The
  // live block below compares the two to carry over what was typed.
  message.defaultValue = openingNote(ctx);
  // Setting `value` by hand also cuts it loose from `defaultValue`: in a textarea, later changes
  // of the default no longer alter the text on show.
  message.value = message.defaultValue;
  const error = errorLine();

  // Besides drawing the totals, this callback keeps the note in step with the draft.
  const figures = panel.live(() => {
    // The check at the top of `proposeSheet` held when the sheet was opened; the report may be
    // gone by the time this runs.
    if (!hasReport(ctx)) return null;
    // The owner must not read of a total that the draft has left since.
    const now = openingNote(ctx);
    // `reopened` needs the typed text, the old opening and the new one, so it must run before the
    // next line overwrites the old opening. While the opening stays the same, the typed text is
    // left alone.
    if (now !== message.defaultValue) message.value = reopened(message.value, message.defaultValue, now);
    message.defaultValue = now;
    return totals(ctx);
  });

  async function propose(): Promise<void> {
    // A refusal found here is shown at once, and the `||` below then skips the call, so nothing is
    // sent. When the call itself is refused, `granted` has been handed the same error line, and
    // the sheet stays open with its note.
    const unset = unsetRefusal(ctx);
    if (unset) error.show(unset);
    if (unset || !(await granted(error, bridge.budget2Propose(mcId, fy, message.value.trim())))) {
      error.scrollIntoView({ block: 'center' });
      return;
    }
    await panel.done(`Proposed again — ${owner} gets a push and approves on iPhone or in the online bank`);
  }

  const form = el(
    'div',
    { class: 'b2-form' },
    el('h3', {}, 'Propose to the owner'),
    figures,
    field(`A note for ${owner}`, message, { hint: 'They read it at the top of their approval card.' }),
    part(
      'Who decides',
      radioGroup(DECIDERS, { label: 'Who decides', value: 'owner' }),
      note('A new year’s budget always goes to the owner.'),
    ),
    stack(
      { gap: 1 },
      row({ justify: 'space-between' }, strong(`Sent to ${ownerName(ctx, true)}`), code('budget.approve')),
      note(
        'Owner · push “A budget is waiting for your approval” · approves with Face ID on iPhone or in the online bank',
      ),
    ),
    panel.live(() => hasReport(ctx) && changedWithReasons(ctx, false)),
    error,
    sheetButtons(panel.close, button('Propose to the owner', { kind: 'primary', onClick: propose })),
  );
  fill(panel.aside, panel.head(`Budget ${fy} · ${nowWords(ctx)}`), form);
  // Tells the caller that the panel has been filled.
  return true;
}

function totals(ctx: YearContext): HTMLElement {
  const report = wholeYear(ctx);
  const ccy = ctx.ccy();
  // Adds up the draft lines of one bucket. The reserve is in neither sum and is written apart.
  const sumOf = (bucket: 'planned' | 'operational') => mx(draftSum(draftLines(report, bucket)), ccy);
  // A plan without a reserve reads as zero set aside, so the sentence keeps its shape.
  const reserve = screenMoney0(report.reserve?.target_annual_minor ?? 0, ccy);
  return stack(
    { gap: 1 },
    lead(bigTotal(report.totals.budget_minor, ccy)),
    note(`Planned ${sumOf('planned')} · Operational ${sumOf('operational')} · set aside ${reserve} apart`),
  );
}

/**
 * Gives an empty note when no total stands for the draft, and otherwise one sentence for the owner
 * to read first.
 */
function openingNote(ctx: YearContext): string {
  const total = standingTotal(ctx);
  if (!total) return '';
  // The words need an exact match in minor units: 12000000 asked and 12000000 set adds them,
  // 12000100 set does not. With nothing asked the left side is undefined, which equals no total.
  const asAsked = lifeOf(ctx).asked?.target_total_minor === total.target_minor ? ' as you asked' : '';
  return `Set to ${screenMoney0(total.target_minor, ctx.ccy())}${asAsked}.`;
}
