/** The charter whose days a window covers, and the charterer's advance. */
import type { TimeWindow } from '#pages/charts/windows';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { bpOf } from '#shared/budget/engine/exact';
import { USUAL_COMMISSION_BP } from '#shared/budget/rules/advance-and-stock';
import { sumBy } from '#shared/collections';
import { isDay } from '#shared/days';
import type { CharterDetail } from '#shared/provisioning/charter';
import { joinPresent } from '#shared/text';
import { integerOrNull, type JsonRecord, record, records, text } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { openCharter } from '../../calendar/periods';
import type { BudgetContext } from '../../frame/context';
import { keptRead } from '../../frame/kept-reads';
import { note } from '../../parts/text';
import { screenMoney0 } from '../../words/money';

type Charter = NonNullable<BudgetContext['charters']>['charters'][number];

const ENDED_ORDERS = ['received', 'cancelled', 'closed'];

export function periodCards(ctx: BudgetContext, { from, to }: TimeWindow): HTMLElement | null {
  const charter = ctx.charters?.charters.find(({ period }) => period.starts_on === from && period.ends_on === to);
  if (!charter) return null;
  return el(
    'div',
    { class: 'b2-cards' },
    charterCard(ctx, charter),
    charter.apa && apaCard(ctx, text(charter.period.qzid), charter.apa),
  );
}

function charterCard(ctx: BudgetContext, { period, week }: Charter): HTMLElement {
  const terms = record(period.charter);
  const fee = week?.fee_minor ?? integerOrNull(terms.fee_minor) ?? 0;
  const bp = week?.commission_bp ?? integerOrNull(terms.commission_bp) ?? USUAL_COMMISSION_BP;
  const commission = week?.commission_minor ?? bpOf(fee, bp);
  // The week is in the plan's currency. A fee alone is in the one that it was agreed in.
  const ccy = (!week && (text(terms.currency) || text(record(period).currency))) || ctx.ccy();
  const amount = (minor: number) => screenMoney0(minor, ccy);
  const number = text(record(period.source).charter_no) || text(period.ref);
  return card(
    {
      title: joinPresent(['The charter', text(period.name)]),
      subtitle: 'From the Charter module',
      actions: linkButton('Open the charter', () => openCharter(ctx, text(period.qzid))),
    },
    keyValues(
      [
        ['Charter', joinPresent([number, text(period.status)])],
        ['Guests · crew', [period.guests, period.crew].map((count) => integerOrNull(count) ?? '—').join(' · ')],
        ['Fee', amount(fee)],
        [`Commission ${(bp / 100).toFixed(bp % 100 === 0 ? 0 : 1)}%`, amount(commission)],
        ['Week result', amount(week?.result_minor ?? fee - commission)],
      ],
      { spread: true },
    ),
    week && fee > 0 && note(ownerCostWords(week)),
  );
}

function ownerCostWords({ owner_cost_bp, usual, usual_side, usual_words }: NonNullable<Charter['week']>): string {
  const bounds = usual && [usual.min_bp, usual.max_bp].map((bp) => (integerOrNull(bp) ?? 0) / 100).join('–');
  const band = bounds && `${usual_side ?? 'against'} the usual ${bounds}%`;
  return joinPresent([`Owner cost ${(owner_cost_bp / 100).toFixed(1)}%`, usual_words || band], ', ');
}

/** Null where provisioning does not answer: the card then shows only what was received. */
const provisioningOf = keptRead(async ({ mcId }, period: string) => {
  const answer = await bridge.provCharter(mcId, period).catch(() => null);
  return answer?.ok ? answer.detail : null;
});

function openOrderWords({ orders, open_orders }: CharterDetail): string {
  const named = orders
    .filter(({ funding, state, number }) => funding === 'apa' && number && !ENDED_ORDERS.includes(state))
    .map(({ number, supplier }) => joinPresent([number, supplier], ', '));
  return joinPresent(named.length > 0 ? named : open_orders.map(({ number }) => number), ', ');
}

function apaRows(apa: JsonRecord, detail: CharterDetail | null, ccy: string): HTMLElement {
  const receipts = records(detail?.apa?.received ?? apa.received);
  const figures = detail?.figures;
  const received =
    figures?.received_minor ??
    integerOrNull(apa.received_minor) ??
    sumBy(receipts, ({ minor }) => integerOrNull(minor) ?? 0);
  const firstDay = receipts[0]?.on;
  const amount = (minor: number) => screenMoney0(minor, ccy);
  const allowance =
    figures?.allowance_bp &&
    `${amount(figures.allowance_minor)} (${figures.allowance_bp / 100}%) · used ${amount(figures.allowance_used_minor)}`;
  return keyValues(
    [
      ['Received', joinPresent([amount(received), isDay(firstDay) && dayLong(firstDay)])],
      detail && ['Committed', joinPresent([amount(detail.figures.committed_minor), openOrderWords(detail)])],
      figures && ['Left', amount(figures.balance_minor)],
      allowance ? ['Allowance', allowance] : null,
    ],
    { spread: true },
  );
}

function apaCard(ctx: BudgetContext, period: string, apa: JsonRecord): HTMLElement {
  const ccy = text(apa.currency) || ctx.ccy();
  const rows = el('div', {}, apaRows(apa, null, ccy));
  if (period) void provisioningOf(ctx, period).then((detail) => fill(rows, apaRows(apa, detail, ccy)));
  return card(
    { title: 'Charter APA · apart' },
    rows,
    note('The APA is the charterer’s money, on its own ledger: never in the owner’s budget, never in these bars.'),
  );
}
