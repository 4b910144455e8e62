/** The moves between lines. One that waits is decided from its row. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { errorLine } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';
import type { Tone } from '#pages/kit/tone';
import { dayIn } from '#shared/budget/words/formats';
import { joinPresent } from '#shared/text';
import { requiredWords, wordsArea } from '../approval/asking';
import { bodyOf } from '../approval/set-total';
import type { BudgetContext } from '../frame/context';
import { note } from '../parts/text';
import { quoted } from '../words/approvals';
import { mx } from '../words/money';
import { isMe } from '../words/people';
import { eventRow } from './history';
import { type Move, mayDecide } from './waiting-move';

export const MOVE_CHIPS: Record<Move['state'], { word: string; tone: Tone }> = {
  asked: { word: 'Waiting', tone: 'warn' },
  applied: { word: 'Applied', tone: 'ok' },
  declined: { word: 'Declined', tone: 'neutral' },
  cancelled: { word: 'Cancelled', tone: 'neutral' },
};

export function moveWords({ st, report }: Pick<BudgetContext, 'st' | 'report'>, move: Move): string {
  const { asked, rule, state, reason } = move;
  const asker = isMe({ st }, asked.by) ? 'asked by you' : joinPresent(['asked', asked.role], ' by the ');
  if (state !== 'asked') return joinPresent([asker, state !== 'applied' && quoted(move.decided?.note), reason]);

  const decider =
    rule === 'manager+second' ? 'the manager and a second approver decide' : `the ${rule || 'manager'} decides`;
  const mine = st.role && (mayDecide(st, move) ? `you, as the ${st.role}` : `not you (you are the ${st.role})`);
  const day = asked.at && dayIn(asked.at, report?.plan.time_zone);
  return joinPresent([joinPresent([asker, day], ' on '), joinPresent([decider, mine], ' — '), reason]);
}

export function movesCard(ctx: BudgetContext): HTMLElement {
  const title = 'Moves between lines';
  const moves = ctx.detail?.moves ?? [];
  if (moves.length === 0) return card({ title }, note('No money has moved between lines.'));
  const rows = moves.map((move) =>
    el(
      'div',
      {},
      eventRow({
        ...(MOVE_CHIPS[move.state] ?? { word: move.state, tone: 'neutral' }),
        title: `${bodyOf(ctx, move.from)?.name ?? 'A line'} → ${bodyOf(ctx, move.to)?.name ?? 'a line'}`,
        detail: moveWords(ctx, move),
        amount: mx(move.amount_minor, ctx.ccy()),
      }),
      move.state === 'asked' && !ctx.readOnly && mayDecide(ctx.st, move) && decision(ctx, move),
    ),
  );
  return card({ title, flush: true }, list(rows));
}

function decision(ctx: BudgetContext, move: Move): HTMLElement {
  const { mcId, fy } = ctx;
  const host = el('div', { class: 'b2-decision' });

  async function decide(verdict: 'apply' | 'decline', why: string | null): Promise<void> {
    const answer = await bridge.budget2DecideMove(mcId, fy, move.qzid, verdict, why);
    if (!answer.ok) throw new Error(answer.error);
    toast(
      verdict === 'apply'
        ? 'Applied — both lines re-phased from this month on'
        : 'Declined — the asker is told, with your note',
    );
    await ctx.reload();
  }

  function askWhy(): void {
    const words = wordsArea('Why — the person who asked reads it', 2);
    words.ariaLabel = 'Why you decline it';
    const error = errorLine();
    const send = () => {
      const why = requiredWords(words, error, 'Write why first');
      return why && decide('decline', why);
    };
    const cancel = () => {
      fill(host, choices);
      decline.focus();
    };
    const actions = [
      button('Decline the move', { kind: 'primary', onClick: send }),
      button('Cancel', { onClick: cancel }),
    ];
    fill(host, stack({ gap: 2 }, words, error, row({}, actions)));
    words.focus();
  }

  const decline = button('Decline…', { onClick: askWhy });
  const choices = row({}, button('Apply', { kind: 'primary', onClick: () => decide('apply', null) }), decline);
  host.append(choices);
  return host;
}
