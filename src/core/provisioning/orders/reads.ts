/** One order with all that its page and its approver need around it. */
import { movesOf, planOfLine } from '#core/budget/store';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { openMinor } from '#shared/budget/rules/move-months';
import { mayReadAllergens } from '#shared/provisioning/order/access';
import { reportFor } from '#shared/provisioning/order/check';
import type { OrderBody } from '#shared/provisioning/records';
import { isOneOf, isPresent } from '#shared/values';
import { serverAllergens, serverOrder, serverOwnerFile, serverSuppliers } from '../client/routes';
import { type OrderData, orderDataNow, orderDataOf, recordDataOf, stockDataOf } from '../data-set';
import { companyNames } from '../heard';
import { everybodyOf } from '../members';
import { askBriefly, whoOf } from '../state';
import { onHandOf, stockOf } from '../stock/levels';
import { orderOf, pendingProv, suppliersOf } from '../store/records';
import { approvalStale } from './approval';
import { order as orderAnswer } from './views';

export type OrderDetail = NonNullable<Awaited<ReturnType<typeof order>>>;

function lineFacts({ qzid, name, head, budget_minor, spent_minor, committed_minor, left_minor }: ReportLine) {
  return { qzid, name, head, budget_minor, paid_minor: spent_minor, committed_minor, left_minor };
}

/** The lines that could give money, the one with most left first. */
function movesFrom(plan: BudgetReport['plan'], lines: readonly ReportLine[], checked: string | undefined) {
  return lines
    .filter(
      ({ qzid, bucket, left_minor }) => qzid !== checked && !isOneOf(bucket, ['reserve', 'apa']) && left_minor > 0,
    )
    .map(({ qzid, name, head, dept, budget_minor, left_minor, monthly_minor }) => ({
      qzid,
      name,
      head,
      dept,
      budget_minor,
      left_minor,
      movable_minor: Math.min(left_minor, openMinor({ ...plan, monthly_minor })),
    }))
    .sort((a, b) => b.left_minor - a.left_minor);
}

/** The moves into the line that no other order has claimed. */
function movesAsked(mcId: number, lines: readonly ReportLine[], line: string, qzid: string) {
  return movesOf(mcId, planOfLine(line) ?? '')
    .filter(
      ({ body }) => body.to === line && isOneOf(body.state, ['asked', 'applied']) && (body.order ?? qzid) === qzid,
    )
    .map(({ qzid: move, body }) => {
      const { from, amount_minor, state, reason, asked, decided } = body;
      const source = lines.find((other) => other.qzid === from);
      return {
        qzid: move,
        from,
        from_name: source?.name ?? null,
        from_head: source?.head ?? null,
        amount_minor,
        state,
        reason: reason ?? null,
        at: asked?.at ?? null,
        by: asked?.by ?? null,
        decided: decided ? { at: decided.at, received_at: decided.received_at ?? null, by: decided.by } : null,
      };
    });
}

/** The lines for critical spares that are below their minimum now. */
async function criticalLines(data: OrderData, body: OrderBody) {
  const spares = body.lines.flatMap(({ n, item, qty_milli }) => {
    const { critical, par, name = '', unit = null } = data.item(item)?.body ?? {};
    return critical && isPresent(par?.min_milli) ? [{ item, n, name, unit, min_milli: par.min_milli, qty_milli }] : [];
  });
  const stock = spares.length > 0 ? stockOf(await stockDataOf(data.mcId)) : [];
  return spares.flatMap(({ item, ...spare }) => {
    const onHand = onHandOf(stock.filter((row) => row.item === item));
    return onHand !== null && onHand < spare.min_milli ? [{ ...spare, on_hand_milli: onHand }] : [];
  });
}

/** Null for an order that is unknown, or not the viewer's to see. */
export async function order(mcId: number, qzid: string) {
  const data = await orderDataOf(mcId);
  const answer = orderAnswer(data, qzid);
  if (!answer) return null;
  const { check } = answer;
  const { plan, lines = [] } = reportFor(data, answer.order) ?? {};
  const line = lines.find((planned) => check?.kind === 'line' && planned.qzid === check.line);
  return {
    answer,
    line: line ? lineFacts(line) : null,
    // No money moves while a revision is open.
    moves_from: plan?.status === 'approved' ? movesFrom(plan, lines, line?.qzid) : [],
    moves_asked: line ? movesAsked(data.mcId, lines, line.qzid, qzid) : [],
    /** Of the budget in which the order counts, and with it the moves. */
    fiscal_year: plan?.fiscal_year ?? data.fiscal_year,
    rules: data.rules ?? null,
    stale: approvalStale(answer.order, data.rules),
    queued: pendingProv(mcId).orders.has(qzid),
    people: Object.fromEntries(everybodyOf(data.mcId)),
    critical: await criticalLines(data, answer.order),
  };
}

/** Allergies are in no table, so they are asked for whenever an order for a trip is opened. */
async function askAllergens(mcId: number, qzid: string): Promise<void> {
  const period = orderOf(mcId, qzid)?.body.for?.period;
  const viewer = whoOf(mcId);
  if (!period || !mayReadAllergens(viewer)) return;
  const isOwners = (await recordDataOf(mcId)).period(period)?.body.kind === 'owner_trip';
  await askBriefly(mcId, () => {
    if (!isOwners) return serverAllergens(mcId, period);
    return viewer.abilities.includes('prov.prefs') ? serverOwnerFile(mcId) : serverOrder(mcId, qzid);
  });
}

/** The supplier's own company is known once the suppliers were read. */
async function askCompany(mcId: number, qzid: string): Promise<void> {
  const named = orderOf(mcId, qzid)?.body.supplier;
  const company = named && suppliersOf(mcId).find((supplier) => supplier.qzid === named)?.body.counterparty;
  if (company && !companyNames(mcId)(company)) await askBriefly(mcId, () => serverSuppliers(mcId));
}

export async function orderNow(mcId: number, qzid: string): Promise<OrderDetail | null> {
  await Promise.all([askAllergens(mcId, qzid), askCompany(mcId, qzid), orderDataNow(mcId)]);
  return order(mcId, qzid);
}
