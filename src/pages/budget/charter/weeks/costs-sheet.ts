/** What the yacht spent on a charter's days. A person says which of it the charterer pays. */
import type { AdvanceCost } from '#core/budget/advance-costs';
import type { CharterCard } from '#core/budget/service/charters';
import { amountText } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { list, listRow } from '#pages/kit/list';
import { emptyState, loadInto } from '#pages/kit/states';
import { dayLong } from '#shared/written-days';
import { openAside } from '../../frame/side-panel';
import { note } from '../../parts/text';
import { screenMoney2 } from '../../words/money';
import { weekName } from '../advance/week-words';
import type { ChartersContext } from './model';

const WORDS =
  'Only what is ticked is charged to the APA. The rest stays the yacht’s own cost, on the same line of the budget.';

function costRow(ctx: ChartersContext, { period }: CharterCard, cost: AdvanceCost): HTMLElement {
  const { target, what, on, amount_minor, charged } = cost;
  const tick = checkbox(what, {
    checked: charged,
    async onChange(isCharged) {
      const answer = await bridge.budget2ChargeAdvance(ctx.mcId, ctx.fy, period.qzid, [target], isCharged);
      if (!answer.ok) throw new Error(answer.error);
      await ctx.reload();
    },
  });
  return listRow({ title: tick, subtitle: dayLong(on), end: amountText(screenMoney2(amount_minor, ctx.ccy())) });
}

/** Until the charter is closed, for who may both read the ledger and change the budget. */
export function costsButton(ctx: ChartersContext, each: CharterCard): HTMLElement | null {
  const { edit, txn } = ctx.st.can;
  if (!edit || !txn || ctx.readOnly || each.period.status === 'closed') return null;
  return button('What the APA pays…', { onClick: () => openCostsSheet(ctx, each) });
}

function openCostsSheet(ctx: ChartersContext, each: CharterCard): void {
  openAside(ctx, {
    kind: 'sheet',
    title: `Costs during ${weekName(each, 'the charter')}`,
    build(body, _close, signal) {
      const load = loadInto(body, {
        signal,
        read: () => bridge.budget2AdvanceCosts(ctx.mcId, ctx.fy, each.period.qzid),
        draw(costs) {
          const rows = costs.map((cost) => costRow(ctx, each, cost));
          return rows.length > 0 ? [note(WORDS), list(rows)] : emptyState({ text: 'Nothing was spent on these days.' });
        },
      });
      void load();
    },
  });
}
