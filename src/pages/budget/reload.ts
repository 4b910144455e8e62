/** Reads a year into the context: first what this Mac holds, then what only the network service knows. */
import type { Band } from '#pages/charts/geometry/budget';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { debounced } from '#pages/kit/lifetime';
import { toastError } from '#pages/kit/toast';
import { fiscalYearOn } from '#shared/budget/engine/calendar';
import type { BudgetReport } from '#shared/budget/report/records';
import { nowIso } from '#shared/clock';
import { dayOf, localZone } from '#shared/zones';
import { threadWords } from './banners';
import type { BudgetContext } from './frame/context';
import { cardsRead } from './frame/kept-reads';
import { seasonOnScreen, yearWindow } from './frame/windows';
import { isFilterGone } from './words/seasons';

const NEWS_PAUSE_MS = 200;

type Read = Partial<BudgetContext>;
type Landing = { fields: Read; memory: Partial<BudgetContext['ui']> };

/** Only the year's own report is needed: any other read that fails counts as nothing. */
async function orNothing<Answer>(read: () => Promise<Answer>): Promise<Answer | null> {
  try {
    return await read();
  } catch {
    return null;
  }
}

/**
 * Answers the screen's reload, which is told whether the person waits for it. The newest reload wins: one that it overtakes changes
 * nothing, and answers when the newest has landed.
 */
export function yearReader(ctx: BudgetContext, paintUnasked: () => void): (isAsked: boolean) => Promise<void> {
  // While the person waits for another year, what is held belongs to the one before.
  const paintNews = debounced(ctx.s.signal, NEWS_PAUSE_MS, () => ctx.page.ariaBusy === 'true' || paintUnasked());
  let newest = 0;
  let landing = Promise.resolve();

  async function read(turn: number): Promise<void> {
    const isWanted = () => turn === newest && !ctx.s.signal.aborted;
    const landed = await (ctx.deptSeat ? readDepartment(ctx) : readYear(ctx)).catch((error: unknown) => {
      if (isWanted()) toastError(error);
      return { fields: { report: null, failure: ipcErrorText(error) }, memory: {} };
    });
    if (turn !== newest) return landing;
    if (!isWanted()) return;
    land(ctx, landed);
    if (isFilterGone(ctx)) {
      ctx.season = 'all';
      return read(turn);
    }
    const isAwaited = ctx.page.ariaBusy === 'true';
    ctx.page.ariaBusy = null;
    if (isAwaited) ctx.paint();
    else paintUnasked();
    // The figures first: the core would otherwise work on all of it at a time.
    void cardsRead().then(() => isWanted() && !ctx.failure && readFromService(ctx, isWanted, paintNews));
  }

  return (isAsked) => {
    newest += 1;
    if (isAsked) ctx.page.ariaBusy = 'true';
    landing = read(newest).catch(toastError);
    return landing;
  };
}

async function readDepartment({ mcId, fy, dept, season, basis }: BudgetContext): Promise<Landing> {
  const answer = await bridge.b0250Dept(mcId, fy, dept, { season, basis });
  if (!answer.ok) return { fields: { report: null }, memory: { dept: null, deptError: answer.error } };
  return {
    fields: { report: answer.report, readAt: answer.at ?? nowIso() },
    memory: { dept: answer, deptError: null },
  };
}

async function readYear(ctx: BudgetContext): Promise<Landing> {
  const { mcId, fy, basis } = ctx;
  const season = seasonOnScreen(ctx);
  const isYacht = ctx.st.kind === 'vessel';
  const reading = bridge.budget2Report(mcId, fy, { basis, season });
  const [report, detail, next, bands] = await Promise.all([
    reading,
    orNothing(() => bridge.budget2Plan(mcId, fy)),
    isYacht ? orNothing(() => bridge.budget2Report(mcId, fy + 1, { basis, season: 'all' })) : null,
    orNothing(async () => bandsOf(mcId, await reading)),
  ]);
  return { fields: { report, detail, next }, memory: { bands: bands ?? [] } };
}

async function bandsOf(mcId: number, report: BudgetReport | null): Promise<Band[]> {
  if (!report) return [];
  const { from, to } = yearWindow(report.plan);
  const periods = await bridge.b0250Periods(mcId, from, to);
  return periods
    .filter(({ body }) => body.status !== 'cancelled')
    .map(({ qzid, body: { kind, status, name, starts_on, ends_on } }) => ({
      period: qzid,
      kind,
      status,
      name,
      from: starts_on,
      to: ends_on,
    }));
}

function land(ctx: BudgetContext, { fields, memory }: Landing): void {
  const isSamePlan = fields.report && fields.report.plan.qzid === ctx.report?.plan.qzid;
  Object.assign(ctx, { failure: null, readAt: nowIso(), reads: ctx.reads + 1 } satisfies Read, fields);
  Object.assign(ctx.ui, memory);
  // The screen may have been left open overnight.
  ctx.st.today = dayOf(nowIso(), ctx.report?.plan.time_zone ?? localZone());
  if (ctx.report) ctx.st.currentFy = fiscalYearOn(ctx.st.today, ctx.report.plan.start_month);
  // What the service said of the same plan stands until it has answered again.
  if (!isSamePlan) {
    ctx.facts = null;
    ctx.charters = null;
    ctx.ui.nextAsk = null;
  }
  if (!ctx.report) return;
  if (!ctx.st.years.includes(ctx.fy)) ctx.st.years.push(ctx.fy);
  if (ctx.win && (ctx.win.kind === 'year' || ctx.win.fy !== ctx.report.plan.fiscal_year)) ctx.win = null;
}

/**
 * Each of these may wait half a minute for the network, so none waits for another. Only news are painted, and those that
 * come together in one go.
 */
function readFromService(ctx: BudgetContext, isWanted: () => boolean, paint: () => void): void {
  const { mcId, fy, report, next } = ctx;
  /** `take` keeps an answer and says whether it differs from what was held. */
  async function follow<Answer>(read: () => Promise<Answer>, take: (answer: Answer | null) => boolean): Promise<void> {
    const answer = await orNothing(read);
    if (isWanted() && take(answer)) paint();
  }

  const isPeopleKnown = Object.keys(ctx.people).length > 0;
  const readPeople = async () => (isPeopleKnown ? ctx.people : bridge.b0250People(mcId));
  const peopleRead = follow(readPeople, (people) => replace(ctx, 'people', people ?? {}));
  if (ctx.deptSeat) return;

  const readAsk = () => peopleRead.then(() => (next?.plan.status === 'proposed' ? threadWords(ctx, next) : null));
  void follow(readAsk, (words) => replace(ctx.ui, 'nextAsk', words));
  if (ctx.st.kind === 'vessel') {
    const readCharters = () => bridge.budget2Charters(mcId, fy);
    void follow(readCharters, (charters) => replace(ctx, 'charters', charters));
  }
  if (!report) return;
  if (ctx.st.kind === 'vessel' && !ctx.marketRates) {
    const readMarket = () => bridge.budget2Market(report.plan.profile ?? {}, fy);
    // Only an open line shows them.
    void follow(readMarket, (market) => replace(ctx, 'marketRates', market?.rates ?? null) && ctx.openLine !== null);
  }
  const readFacts = () => bridge.b0250Facts(mcId, fy);
  void follow(readFacts, (answer) => replace(ctx, 'facts', answer?.ok ? answer.facts : null));
  if (report.plan.status === 'proposed' || report.plan.status === 'revising') {
    const readCounts = () => bridge.budget2CommentCounts(mcId, fy);
    void follow(readCounts, (counts) =>
      report.lines.map((line) => replace(line, 'comments', counts?.[line.qzid] ?? line.comments)).includes(true),
    );
  }
}

/** Sets a field, and says whether that changed anything. */
function replace<Holder, Key extends keyof Holder>(holder: Holder, key: Key, value: Holder[Key]): boolean {
  const isNew = JSON.stringify(holder[key] ?? null) !== JSON.stringify(value);
  holder[key] = value;
  return isNew;
}
