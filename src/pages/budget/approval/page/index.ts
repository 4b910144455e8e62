/** For those who prepare a budget: what the owner sees of it, and what follows from their decision. It only reads. */
import { banner } from '#pages/kit/banner';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import { capitalize, joinPresent } from '#shared/text';
import { type BudgetContext, type Head, hasReport } from '../../frame/context';
import { note } from '../../parts/text';
import { screenMoney0 } from '../../words/money';
import { askedBanner } from '../story';
import { askSheet } from './ask-sheet';
import { seenCard } from './seen-card';
import { refusalRows, type Scene, sceneOf, totalSetWords, waitingWords } from './words';

/**
 * The one gate for the head, the note and the view, so the three agree on whether there is
 * anything to show. It is null without a report, and also when sceneOf turns the plan down. The
 * hasReport check has to come first, since sceneOf reads the report at once.
 */
function approvalScene(ctx: BudgetContext): Scene | null {
  return hasReport(ctx) ? sceneOf(ctx) : null;
}

export function approvalHead(ctx: BudgetContext): Head | null {
  const scene = approvalScene(ctx);
  return scene && { crumbs: ['Budget', `Budget ${scene.fy}`, `${scene.Owner}’s approval`] };
}

/**
 * A draft that reaches this point has been proposed before, because sceneOf returns null
 * otherwise. An approved plan or one under revision gets no note.
 */
export function approvalNote(ctx: BudgetContext): string | null {
  const scene = approvalScene(ctx);
  if (scene?.isDraft) return joinPresent([`Budget ${scene.fy} is a draft`, scene.request && 'changes asked']);
  return scene?.ctx.report.plan.status === 'proposed' ? `Budget ${scene.fy} waits for ${scene.owner}` : null;
}

/**
 * The plan's state picks the cards. A proposed plan gets the waiting banner and the possible
 * outcomes, a draft with a request gets the steps that answer it, and a decided plan loses the
 * "What follows" card. The cards about the set total need a plan that is no draft and has had its
 * total set.
 */
export function approvalView(ctx: BudgetContext): Content {
  const scene = approvalScene(ctx);
  if (!scene) return card({}, emptyState({ text: `Budget ${ctx.fy} has not been proposed to the owner yet.` }));
  // The flag works once. It is cleared before the sheet opens, so a later paint does not open it
  // again. Without a scene the view has already returned, and the flag stays set for a later
  // paint.
  if (ctx.ui['approval.ask']) {
    ctx.ui['approval.ask'] = undefined;
    askSheet(scene);
  }
  const { fy, isDraft, decided, request, totalSet } = scene;
  // The request is null for every plan that is not a draft, so a proposal on its way to the owner
  // takes the outcomes branch.
  const follows = list(request ? afterRequest(scene, request) : outcomes(scene));
  return [
    askedBanner(
      scene.ctx,
      `Budget ${fy} is a draft again. Nothing is approved. Change it, then propose it to them again.`,
    ),
    ctx.report?.plan.status === 'proposed' && banner({ tone: 'busy', ...waitingWords(scene) }),
    el(
      'div',
      { class: 'b2-columns' },
      seenCard(scene),
      stack(
        { gap: 4 },
        !decided && card({ title: 'What follows · on the Thistlecomb', flush: true }, follows),
        !isDraft && totalSet && totalSetCards(scene, totalSet),
        factsCard(scene),
      ),
    ),
  ];
}

function step(title: string, subtitle: Content, end?: Content): HTMLElement {
  return listRow({ title, subtitle, end, wrap: true });
}

/**
 * Three steps in order: what was asked, what to do in the draft, and the new proposal. A requested
 * total changes the second step to setting that total and the chip of the third to match.
 */
function afterRequest(scene: Scene, request: NonNullable<Scene['request']>): HTMLElement[] {
  const { ctx, ccy, owner, Owner, time } = scene;
  const line = ctx.report.lines.find(({ qzid }) => qzid === request.line);
  // Three cases: no line in the request means the whole budget, a line still in the report goes by
  // its name, and a line that is no longer there reads "a line".
  const subject = request.line ? (line?.name ?? 'a line') : 'the whole budget';
  // False when the request gave no number, which selects the general wording in the two places
  // below that test it.
  const target = typeof request.target_total_minor === 'number' && screenMoney0(request.target_total_minor, ccy);
  const openDraft = button('Open the draft', { onClick: () => ctx.goTo('planned') });
  return [
    step(`${Owner}’s request`, [
      `Ask for changes… · ${time(request)} · ${subject} · “${request.comment}”.`,
      el(
        'div',
        {},
        linkButton('Ask for changes… · what they sent', () => askSheet(scene)),
      ),
    ]),
    target
      ? step(
          'Next · Set the total',
          `Set the draft to ${target} from the draft; the open lines move, the locked lines keep their reasons.`,
          openDraft,
        )
      : step('Next · Change the draft', 'Change the lines they asked about in the draft.', openDraft),
    step(
      'Then · Propose to the owner…',
      `With a note; ${owner} is asked again and approves the new figures.`,
      chip(target ? 'after Set the total' : 'after the changes'),
    ),
  ];
}

function outcomes({ fy, version, Owner, proposer, isProposer }: Scene): HTMLElement[] {
  // Starts in lower case because the second row uses it in mid-sentence; the first row capitalizes
  // it. For the proposer it reads "you are told", for others the name followed by "is told".
  const told = `${isProposer ? 'you are' : `${proposer} is`} told: “Your budget was decided”`;
  const approved = `Approved v${version}`;
  return [
    step(`${Owner} approves`, `Budget ${fy} becomes ${approved}. ${capitalize(told)}.`, chip(approved, 'ok')),
    step(
      `${Owner} asks for changes`,
      `The plan goes back to a draft with their words; ${told}, with the change they asked.`,
    ),
  ];
}

/**
 * Shown only when a total was set, because the refusal rows take the total before that step as the
 * figure the owner had open.
 */
function totalSetCards(scene: Scene, set: NonNullable<Scene['totalSet']>): HTMLElement[] {
  const refusals = refusalRows(scene).map(({ code, sentence, when }) =>
    listRow({ start: chip(code, 'warn'), title: sentence, subtitle: when, wrap: true }),
  );
  return [
    card(
      { title: 'How the total was set', actions: chip(`Set · ${scene.time(set)}`) },
      note(totalSetWords(scene, set)),
    ),
    card({ title: 'If an approval is refused', flush: true }, list(refusals)),
  ];
}

function factsCard(scene: Scene): HTMLElement {
  const { isDraft, decided, proposal, request, proposer, requester, fullOwner, day, time } = scene;
  // The order matters: a request exists only on a draft and wins, then comes the word for a
  // decided plan. When both are missing, the row names the owner as the one waited for.
  const now = request ? 'Draft · nothing approved' : decided;
  // A draft gives only the day of its proposal, other plans the time as well. The fingerprint row
  // is left out for a draft, whose figures can still be edited.
  return card(
    { title: isDraft ? 'This plan' : 'This proposal' },
    keyValues([
      ['Proposed by', `${proposer} · ${isDraft ? day(proposal) : time(proposal)}`],
      request && ['Changes asked by', `${requester} · owner · ${time(request)}`],
      now ? ['Now', now] : ['Waiting for', `${fullOwner} · owner`],
      ['Rule', 'The owner approves the budget'],
      !isDraft && ['Fingerprint', `the exact figures of ${time(proposal)}`],
    ]),
  );
}
