/** The overview while an approved budget is being revised because the yacht's calendar changed. */
import '../calendar.css';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { row, stack, withAside } from '#pages/kit/layout';
import { listRow } from '#pages/kit/list';
import { type Step, stepRow } from '#pages/kit/steps';
import { eyebrow } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { PlanTotals } from '#shared/budget/plan/records';
import { planTotals } from '#shared/budget/plan/versions';
import { calendarChangedWords } from '#shared/budget/words/calendar-changes';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { maxBy } from '#shared/collections';
import { parseStamp } from '#shared/stamps';
import { capitalize, joinPresent } from '#shared/text';
import { changesAskedBanner } from '../../banners';
import { isViewOnly, type YearContext } from '../../frame/context';
import { setAsideIn } from '../../frame/plan-lines';
import { bigMoney, figureRow, figureTile } from '../../parts/figures';
import { asOfLine, note } from '../../parts/text';
import { BUCKET_WORDS } from '../../words/lines';
import { sgn } from '../../words/money';
import { ownerName } from '../../words/people';
import { kindInSentence } from '../periods';
import { mayEdit } from '../rights';
import { calendarCard, monthsCard, versionsCard } from './cards';
import { belowThresholdWords, type Change, changeWords, feeWords, movedRows, namedSpan, sourceWords } from './model';
import { type Scene, sceneOf } from './scene';

const { calendar: WORDS } = WORDS_0250;

export function isRevisingPage({ report: { plan }, detail, facts }: YearContext): boolean {
  // Either sign is enough: the opening stored with the plan, or a calendar change found by the
  // service. The detail or the facts may be absent, and that counts as no sign. A revision opened
  // for another cause does not get this page.
  const hasCalendarChanged = Boolean(detail?.plan.body.revision?.opened_from || facts?.calendar_changed);
  return plan.kind === 'vessel' && plan.status === 'revising' && hasCalendarChanged;
}

export function revisingView(ctx: YearContext): HTMLElement[] {
  const scene = sceneOf(ctx);
  // The panel is made before the blocks because the banner needs the finished element: its button
  // scrolls to it. The same element is then placed in the aside, so it must not be built twice.
  const panel = revisionPanel(scene);
  const nextStep = card(
    { title: 'Next step' },
    row({ justify: 'space-between' }, scene.nextWords, chip(scene.endWords, 'ok')),
  );
  const blocks = [
    asOfLine(ctx),
    isViewOnly(ctx) ? null : changesAskedBanner(ctx),
    changeBanner(scene, panel),
    steps(scene),
    totals(scene),
    withAside([calendarCard(scene), monthsCard(scene), versionsCard(scene), nextStep], panel, { width: 280 }),
  ];
  // The banners can be null when there is nothing to say; they are taken out here so that the
  // caller receives elements only.
  return blocks.filter((block) => block !== null);
}

function changeBanner({ ctx, months, cause, opened, time, when }: Scene, panel: HTMLElement): HTMLElement | null {
  const changed = months.answer?.revision?.changed;
  // The words made from the revision's own changes go first, since they can name fees in the
  // budget's currency. Until the months are there, the words that came with the facts stand in;
  // with neither there is no banner.
  const title = (changed && calendarChangedWords(changed, ctx.ccy())) ?? ctx.facts?.calendar_changed?.words;
  if (!title) return null;
  const prepare = button(WORDS.prepare_revision, {
    attributes: { 'aria-pressed': 'true' },
    // With "nearest" the page stays still when the panel is already in full view.
    onClick: () => panel.scrollIntoView({ behavior: 'smooth', block: 'nearest' }),
  });
  return banner({
    tone: 'busy',
    title,
    text: cause && `${sourceWords(cause)}, ${when(cause.at)}: ${changeWords(cause, ctx.ccy())}.`,
    actions: [prepare, opened && chip(`opened ${time(opened.at)}`)],
  });
}

function steps({ changes, opened, version, endWords, time }: Scene): HTMLElement {
  // The latest change is found by its parsed time, because changesOf orders by fate and not by
  // time. When there are no changes the first step is left out.
  const latest = maxBy(changes, ({ at }) => parseStamp(at));
  const all: (Step | null | undefined)[] = [
    latest && { label: `Calendar changed · ${time(latest.at)}`, state: 'done' },
    opened && { label: `${WORDS.prepare_revision} · ${time(opened.at)}`, state: 'done' },
    { label: `Revising v${version}`, state: 'current' },
    { label: WORDS.apply_revision, state: 'todo' },
    { label: endWords, state: 'todo' },
  ];
  // Numbers are given after the absent steps are dropped. With neither a change nor an opening,
  // the revising step is number 1 and not 3.
  const numbered = all.flatMap((step) => step ?? []).map((step, index) => ({ ...step, number: String(index + 1) }));
  return stepRow('Where the revision is', numbered);
}

function totals({ ctx, years, version, was }: Scene): HTMLElement {
  const ccy = ctx.ccy();
  const sums = planTotals(ctx.detail?.lines.map(({ body }) => body) ?? []);
  // The reserve from the lines is replaced by what setAsideIn works out, which needs the other
  // sums, so this follows planTotals. The three bucket tiles and the total read from this one
  // object.
  sums.reserve_minor = setAsideIn(ctx, sums);
  // The last argument is true when the amount has cents: 123450 % 100 is 50, while 120000 leaves
  // 0.
  const amount = (figure: keyof PlanTotals) => bigMoney(sums[figure], ccy, sums[figure] % 100 !== 0);
  // A figure that is 0 and a comparison that is not there both read as "unchanged".
  const change = (figure: keyof PlanTotals) =>
    years?.[figure] ? `${sgn(years[figure], ccy)} against v${was}` : 'unchanged';
  // The total alone would not do here: it can stand still while two lines trade money, and then
  // the sentence about every line would be untrue. In that case the tile says "unchanged" for the
  // total.
  const ofTheYear = years?.keepsEveryYear ? 'Every line keeps its year. Only the months move.' : change('total_minor');
  return figureRow([
    figureTile(`Budget ${ctx.fy} · Revising v${version}`, amount('total_minor'), ofTheYear, { lead: true }),
    ...(['planned', 'operational', 'reserve'] as const).map((bucket) =>
      figureTile(BUCKET_WORDS[bucket], amount(`${bucket}_minor`), change(`${bucket}_minor`)),
    ),
  ]);
}

function causeRow(change: Change, ccy: string): HTMLElement {
  const { kind, status } = change;
  // For kinds other than a charter this is false and drops out of the subtitle.
  const source = kind === 'charter' && 'from the Charter module';
  const subtitle = joinPresent([capitalize(kindInSentence(kind)), status, feeWords(change, ccy), source]);
  return listRow({ title: namedSpan(change), subtitle, wrap: true, end: chip(status) });
}

function revisionPanel(scene: Scene): HTMLElement {
  const { ctx, opened, openedBy, cause, needsOwner, isPastThresholds, owner, version, nextWords, time } = scene;
  const box = (words: string) => el('div', { class: 'b2-box' }, words);
  // This is shown just when the owner must decide, and there are two ways to that: the thresholds
  // are passed, or the owner asked for changes on a revision that stays below them.
  const reason = isPastThresholds ? 'Above the owner’s thresholds' : 'The owner asked for changes';
  // Follows the thresholds and not needsOwner. After a request for changes the owner approves, yet
  // the text still tells how little the budget moves.
  const why = isPastThresholds
    ? 'The total or a bucket moves past the owner’s thresholds.'
    : belowThresholdWords(scene.years, ctx.ccy());
  const panel = card(
    { title: WORDS.prepare_revision },
    stack(
      { gap: 1 },
      eyebrow('Why revise?'),
      box(opened?.reason || '—'),
      note(`${capitalize(owner)} reads it ${needsOwner ? 'before approving' : 'when they are told'}.`),
    ),
    cause && stack({ gap: 0 }, eyebrow('From the calendar'), causeRow(cause, ctx.ccy())),
    stack(
      { gap: 1 },
      eyebrow('Who decides'),
      box(needsOwner ? `${reason}: ${owner} approves` : 'Below the owner’s thresholds: told'),
      note(
        `${why} Next: ${nextWords}. Applying it makes ${ctx.fy} ${needsOwner ? 'Proposed' : 'Approved'} v${version}.`,
      ),
    ),
    opened && note(`Revising v${version} opened ${time(opened.at)} by ${openedBy}`),
    mayEdit(ctx) && [
      button(WORDS.apply_revision, { kind: 'primary', onClick: () => applyRevision(scene) }),
      button(WORDS.cancel_revision, { off: 'Not available at this moment' }),
    ],
  );
  // The label is set on the finished card and repeats its title, so that assistive technology can
  // name the region to which the banner's button leads.
  panel.setAttribute('aria-label', WORDS.prepare_revision);
  return panel;
}

/**
 * The order matters: the months are shaped first, then the plan is proposed, and the page is read
 * again at the end. A refusal at either call throws, so a failed shaping never leads to a proposal
 * and no toast claims success.
 */
async function applyRevision({ ctx, months, opened, version }: Scene): Promise<void> {
  const { mcId, fy } = ctx;
  // Pressed before the dry run has answered, it still takes the months along.
  const mayMove = months.answer ? movedRows(months.answer).length > 0 : !months.error;
  // An answer without moved rows skips the shaping, and so does a dry run that failed; the
  // proposal is then made with the months as they stand.
  if (mayMove) {
    const shaped = await bridge.b0250Shape(mcId, fy, false);
    if (!shaped.ok) throw new Error(shaped.error);
  }
  const answer = await bridge.budget2Propose(mcId, fy, opened?.reason ?? '');
  if (!answer.ok) throw new Error(answer.error);
  // The names may have come since the page was drawn.
  const owner = ownerName(ctx);
  // The version number in the answer is preferred to the one on the page, which may have been
  // drawn earlier.
  const applied = `${fy} is Approved v${answer.version ?? version} · ${owner} is told, with the reason`;
  // The answer decides which words are shown, not the page's own view of the thresholds: the
  // service may have applied the revision or passed it on to the owner.
  toast(answer.applied ? applied : `Proposed to ${owner}`);
  await ctx.reload();
}
