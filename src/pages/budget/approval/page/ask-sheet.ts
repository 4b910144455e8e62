/** What the owner sent when they asked for changes. */
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { part, row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { roleWord } from '#shared/role-words';
import { joinPresent } from '#shared/text';
import { openAside, pills } from '../../frame/side-panel';
import { note } from '../../parts/text';
import { screenMoney0 } from '../../words/money';
import { firstName, readerRoles, readersOf } from '../../words/people';
import { commentCounts } from '../comments';
import type { Scene } from './words';

/**
 * Serves both as the value of the first pill and as the fallback when the request names no line,
 * so the two uses must stay one value for that pill to show as chosen.
 */
const WHOLE_BUDGET = '';

/**
 * Reached from approvalView through its one-time flag and from the link in afterRequest. It does
 * nothing without a request, and sceneOf gives a request only while the plan is a draft.
 */
export function askSheet({ ctx, request, fy, ccy, version, Owner, requester, time, atTime }: Scene): void {
  if (!request) return;
  const at = time(request);
  const told = readersOf(ctx);
  // With no readers this is an empty string, which makes the opening sentence drop its "as … read
  // it" clause.
  const readers = told.map(({ name }) => firstName(name)).join(' and ');
  const counts = commentCounts(ctx);
  const { lines } = ctx.report;
  // The line named in the request comes first. If there is none, the first line with comments is
  // offered as the second pill, though the whole budget stays chosen. A count of 0 in counts still
  // wins over the report's own figure, because ?? passes on only null and undefined.
  const line =
    lines.find(({ qzid }) => qzid === request.line) ?? lines.find((each) => counts[each.qzid] ?? each.comments);
  const choices: [string, string][] = [[WHOLE_BUDGET, 'The whole budget']];
  if (line) choices.push([line.qzid, joinPresent([line.head, line.name], ' ')]);
  // Tested below by type and not by truth, so a requested total of 0 would still get its sentence,
  // while null or undefined leaves it out.
  const target = request.target_total_minor;

  // The role and label go on the parent of the body, so the body must already sit in its container
  // when build is called; without a parent both lines are skipped.
  const build = (body: HTMLElement, close: () => void) => {
    body.parentElement?.setAttribute('role', 'dialog');
    body.parentElement?.setAttribute('aria-label', 'Ask for changes');
    fill(
      body,
      eyebrow(`Budget ${fy} · Ask for changes · ${at}`),
      note(`${Owner} asked ${atTime(request)}. This is what they sent${readers && `, as ${readers} read it`}.`),
      part(
        'Which line?',
        pills(choices, request.line ?? WHOLE_BUDGET, close, () => true),
        muted(`Optional: they chose ${request.line ? 'a line' : 'the whole budget'}.`),
      ),
      part(
        'What should change?',
        el('blockquote', { class: 'b2-quote' }, `“${request.comment}”`),
        muted(`${requester} · owner · ${at}`),
      ),
      part(
        `Sent to ${readerRoles(ctx)}`,
        list(
          told.map(({ name, role }) =>
            listRow({ title: name, subtitle: `${roleWord(role)} · edits the budget`, end: chip(`Told · ${at}`, 'ok') }),
          ),
        ),
      ),
      part(
        'What follows',
        el('div', {}, strong(`Proposed v${version} → Draft`), muted(` ${Owner} asked for changes`)),
        note(
          `Budget ${fy} goes back to a draft until it is proposed to them again. Nothing is approved.`,
          typeof target === 'number' &&
            ` In the draft, set the total to ${screenMoney0(target, ccy)}, then propose it with a note.`,
        ),
      ),
      row(
        { justify: 'end' },
        button('Close', { onClick: close }),
        button('Open the draft', { kind: 'primary', onClick: () => ctx.goTo('planned') }),
      ),
    );
  };
  openAside(ctx, { kind: 'sheet', title: `${Owner} asked for changes`, build });
}
