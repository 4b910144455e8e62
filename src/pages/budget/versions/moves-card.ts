/** The moves between lines. One that waits is decided from its row. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { errorLine } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';
import type { Tone } from '#pages/kit/tone';
import { joinPresent } from '#shared/text';
import { dayIn } from '#shared/written-days';
import { requiredWords, wordsArea } from '../approval/asking';
import type { BudgetContext } from '../frame/context';
import { bodyOf } from '../frame/plan-lines';
import { editorPlace } from '../lines/saving';
import { note } from '../parts/text';
import { quoted } from '../words/approvals';
import { mx } from '../words/money';
import { isMe } from '../words/people';
import { eventRow } from './history';
import { deciderOf, type Move, mayDecide } from './waiting-move';

/**
 * The running year's page heads its groups of moves with these same words, so a new wording here
 * shows there too.
 */
export const MOVE_CHIPS: Record<Move['state'], { word: string; tone: Tone }> = {
  asked: { word: 'Waiting', tone: 'warn' },
  applied: { word: 'Applied', tone: 'ok' },
  declined: { word: 'Declined', tone: 'neutral' },
  cancelled: { word: 'Cancelled', tone: 'neutral' },
};

/**
 * A waiting move tells who decides it and whether that is the reader; a settled one stops early
 * with the decision's note and the reason. Missing parts go to joinPresent as empty or false
 * values, so that they leave no stray separator.
 */
export function moveWords({ st, report, people }: Pick<BudgetContext, 'st' | 'report' | 'people'>, move: Move): string {
  const { asked, state, reason } = move;
  const rule = deciderOf({ st, people }, move.rule);
  const asker = isMe({ st }, asked.by) ? 'asked by you' : joinPresent(['asked', asked.role], ' by the ');
  // The decision's note is quoted for a declined or cancelled move, not for an applied one.
  if (state !== 'asked') return joinPresent([asker, state !== 'applied' && quoted(move.decided?.note), reason]);

  // The pair needs a plural verb, so it has a phrase of its own. An empty rule reads as the
  // manager.
  const decider =
    rule === 'manager+second' ? 'the manager and a second approver decide' : `the ${rule || 'manager'} decides`;
  // A captain who reads a move that waits for the manager sees "the manager decides — not you (you
  // are the captain)". Without a role this part falls away.
  const mine =
    st.role && (mayDecide({ st, people }, move) ? `you, as the ${st.role}` : `not you (you are the ${st.role})`);
  const day = asked.at && dayIn(asked.at, report?.plan.time_zone);
  return joinPresent([joinPresent([asker, day], ' on '), joinPresent([decider, mine], ' — '), reason]);
}

export function movesCard(ctx: BudgetContext): HTMLElement {
  const title = 'Moves between lines';
  const moves = ctx.detail?.moves ?? [];
  if (moves.length === 0) return card({ title }, note('No money has moved between lines.'));
  // A state that the table lacks is shown as its raw word in a neutral tone. The buttons need all
  // three: a move still waiting, a budget that is not read-only, and a reader who may decide.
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
      move.state === 'asked' && !ctx.readOnly && mayDecide(ctx, move) && decision(ctx, move),
    ),
  );
  return card({ title, flush: true }, list(rows));
}

function decision(ctx: BudgetContext, move: Move): HTMLElement {
  const { mcId, fy } = ctx;

  // A refused answer is thrown, so the toast, `done` and the reload run only after the decision
  // went through.
  async function decide(verdict: 'apply' | 'decline', why: string | null, done?: () => void): Promise<void> {
    const answer = await bridge.budget2DecideMove(mcId, fy, move.qzid, verdict, why);
    if (!answer.ok) throw new Error(answer.error);
    toast(
      verdict === 'apply'
        ? 'Applied — both lines re-phased from this month on'
        : 'Declined — the asker is told, with your note',
    );
    done?.();
    await ctx.reload();
  }

  const show = (askWhy: () => void) =>
    row(
      {},
      button('Apply', { kind: 'primary', onClick: () => decide('apply', null) }),
      button('Decline…', { onClick: askWhy }),
    );

  function form(close: () => void): HTMLElement {
    const words = wordsArea('Why — the person who asked reads it', 2);
    words.ariaLabel = 'Why you decline it';
    const error = errorLine();
    // Back to "Decline…", for "Apply" must never be one key press away.
    const cancel = () => {
      // The form closes before the query: with it open, the last button is "Cancel", and focus is
      // meant for "Decline…".
      close();
      place.querySelector<HTMLElement>('button:last-of-type')?.focus();
    };
    const send = async () => {
      // Blank words end here with the message, and nothing is sent.
      const why = requiredWords(words, error, 'Write why first');
      if (why) await decide('decline', why, cancel);
    };
    const actions = [
      button('Decline the move', { kind: 'primary', onClick: send }),
      button('Cancel', { onClick: cancel }),
    ];
    return stack({ gap: 2 }, words, error, row({}, actions));
  }

  // `cancel` reads `place` only on a click, by which time it is assigned. The move's id in the key
  // keeps the places of several waiting moves apart.
  const place = editorPlace(ctx, `move ${move.qzid}`, { show, form });
  return el('div', { class: 'b2-decision' }, place);
}
