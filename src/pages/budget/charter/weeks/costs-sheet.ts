/** What the yacht spent on a charter's days. A person says which of it the charterer pays. */
import type { AdvanceCost } from '#core/budget/advance-costs';
import type { CharterCard } from '#core/budget/service/charters';
import { amountText } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { list, listRow } from '#pages/kit/list';
import { emptyState, loadInto } from '#pages/kit/states';
import type { CharterDetail, Statement } from '#shared/provisioning/charter';
import { billQzid } from '#shared/provisioning/ids';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayLong } from '#shared/written-days';
import type { YearContext } from '../../frame/context';
import { openAside } from '../../frame/side-panel';
import { note } from '../../parts/text';
import { screenMoney2 } from '../../words/money';
import { weekName } from '../advance/week-words';

const WORDS =
  'Only what is ticked is charged to the APA. The rest stays the yacht’s own cost, on the same line of the budget. An order on the APA is charged by itself: leave out the payment for it.';

/**
 * The amount at the end of the row is in the cost's own `currency`. Where the cost also carries an
 * original amount, that is written beside the day, in the currency it was paid in.
 */
function costRow(ctx: YearContext, { period }: CharterCard, cost: AdvanceCost): HTMLElement {
  const { target, what, on, amount_minor, currency, original, charged } = cost;
  const paid = original && screenMoney2(original.minor, original.currency);
  const tick = checkbox(what, {
    hint: joinPresent([dayLong(on), paid]),
    checked: charged,
    // A refusal comes back as an answer, not as a rejection, so it is thrown here to make the
    // change fail. The reload comes after that test: it runs only for a change that was accepted.
    async onChange(isCharged) {
      const answer = await bridge.budget2ChargeAdvance(ctx.mcId, ctx.fy, period.qzid, [target], isCharged);
      if (!answer.ok) throw new Error(answer.error);
      await ctx.reload();
    },
  });
  return listRow({ title: tick, end: amountText(screenMoney2(amount_minor, currency)) });
}

/** Until the charter is closed, for who may both read the ledger and change the budget. */
function mayCharge({ st, readOnly }: YearContext, { period }: CharterCard): boolean {
  return st.can.edit && st.can.txn && !readOnly && period.status !== 'closed';
}

/**
 * Null where nothing may be changed, so the cards can put the result straight among their
 * children. `openShownCosts` asks `mayCharge` for itself, as it opens the sheet without this
 * button.
 */
export function costsButton(ctx: YearContext, each: CharterCard): HTMLElement | null {
  if (!mayCharge(ctx, each)) return null;
  return button('What the APA pays…', { onClick: () => openCostsSheet(ctx, each) });
}

/** For who comes from the close of that charter's advance. */
export async function openShownCosts(ctx: YearContext): Promise<void> {
  // The charters are read anew, since this context need not hold them. Cancelled ones are searched
  // too, as their advance may have costs as well. If the charter isn't found or may not be
  // charged, nothing opens.
  const { charters, cancelled = [] } = await bridge.budget2Charters(ctx.mcId, ctx.fy);
  const shown = [...charters, ...cancelled].find(({ period }) => period.qzid === ctx.ui.charter);
  if (shown && mayCharge(ctx, shown)) openCostsSheet(ctx, shown);
}

/**
 * A sent statement stands. While it holds money back, the invoices that came since can still be put on the advance, or taken
 * off again.
 */
export function changeableCosts(
  costs: readonly AdvanceCost[],
  { apa, statements: [first, second] }: Pick<CharterDetail, 'apa' | 'statements'>,
): readonly AdvanceCost[] {
  if (!first) return costs;
  if (second || first.holdback_minor <= 0) return [];
  // Without late bills this is empty, and no charged cost can then be taken off.
  const late = apa?.late_bills?.map(({ bill }) => billQzid(bill)) ?? [];
  // Say statement 1 holds back 500. An uncharged bill is offered, and once charged it stays on
  // offer as long as it is among the late bills. A cost that is charged but not among them is not
  // offered, nor is an uncharged payment that isn't a bill.
  return costs.filter(({ target, charged }) => (charged ? late.includes(target) : target.startsWith('qz:bill:')));
}

/**
 * Tests the same conditions as `changeableCosts`, in the same order. Change them together, or an
 * empty sheet gives the wrong reason.
 */
function noneWords([first, second]: readonly Statement[]): string {
  if (!first) return 'Nothing was spent on these days.';
  return second || first.holdback_minor <= 0
    ? 'The statement is sent, and what it charges stands.'
    : 'The statement stands. An invoice for what it holds back is offered once it is approved.';
}

async function readCosts({ mcId, fy }: YearContext, { period, apa }: CharterCard) {
  const costs = await bridge.budget2AdvanceCosts(mcId, fy, period.qzid);
  const charter = await bridge.provCharter(mcId, period.qzid);
  if (charter.ok) return { costs: changeableCosts(costs, charter.detail), statements: charter.detail.statements };
  // Without the charter's detail nobody can tell whether a statement was sent. For an advance past
  // "planned" and "open" the sheet fails, rather than offer costs that may already stand. With no
  // advance, or an earlier state, every cost is offered as if no statement existed.
  if (apa && !isOneOf(apa.state, ['planned', 'open'])) throw new Error(charter.error);
  return { costs, statements: [] };
}

function openCostsSheet(ctx: YearContext, each: CharterCard): void {
  openAside(ctx, {
    kind: 'sheet',
    title: `What the APA pays · ${weekName(each, 'the charter')}`,
    build(body, _close, signal) {
      // The read starts when the sheet is built, not when the card is drawn, so the list is fresh
      // each time. `draw` gets the statements along with the costs, to say why none is offered.
      const load = loadInto(body, {
        signal,
        read: () => readCosts(ctx, each),
        draw({ costs, statements }) {
          const rows = costs.map((cost) => costRow(ctx, each, cost));
          return rows.length > 0 ? [note(WORDS), list(rows)] : emptyState({ text: noneWords(statements) });
        },
      });
      void load();
    },
  });
}
