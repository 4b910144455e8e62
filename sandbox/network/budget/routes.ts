/** The budget's routes, and the handle by which other families, tests and the demo take the same steps. */
import { BudgetError } from '#shared/budget/engine/checks';
import { deptOfLine } from '#shared/budget/heads';
import { linesFingerprint } from '#shared/budget/plan/versions';
import { seriesQueryOf } from '#shared/budget/series/view';
import { isOneOf, text, trimmedOrNull } from '#shared/values';
import { requireConfirmation } from '../confirmations';
import { hashHex } from '../crypto';
import type { CompanyCall, Network, PersonCall } from '../network';
import { refuse, requiredText } from '../refusals';
import { approve, askChanges, type ChangesAsk, type Means, migrate, propose, revise } from './approval';
import { type Actor, Budgets, CODES, lineIn, type Year } from './budgets';
import { chartersOf, copyCalendar } from './calendar';
import { addComment, threadOf } from './comments';
import { nextVersion, servedReport, servedVersions } from './facts';
import { guardBudgets } from './guards';
import { askMove, cancelMove, decideMove, type MoveAsk, moveToDecide } from './moves';
import type { BudgetPilot } from './pilot';
import { departmentReportOf, inForceOf, inputOf, type ReportOptions, reportOf, seriesOf } from './report';

const READERS = ['budget.read', 'budget.edit'] as const;
const CHARTER_READERS = [...READERS, 'apa.close', 'prov.request'] as const;
const DEPARTMENT_READERS = ['prov.request', 'prov.receive', 'prov.manage'] as const;
const NOT_YOUR_DEPARTMENT = 2179;

/** These change with every read, or with any entry of the log, and say nothing new. */
const NOT_IN_TAG = ['as_of_at', 'as_of_seq'];

const ON_A_MAC: Means = { device_app: { app: 'thistlecomb', class: 'mac' }, proof: null };
const ON_THE_PHONE: Means = { device_app: { app: 'lanternwick', class: 'iphone' }, proof: { kind: 'face_id' } };

type Need = Parameters<Network['companyRoute']>[2];

export type BudgetService = ReturnType<typeof budgetRoutes>;

/**
 * The tag is a hash of the data without the `NOT_IN_TAG` keys, which are left out at every depth;
 * the body that is sent still has them. Two reads a minute apart thus share a tag if nothing else
 * changed, and the second is answered with an empty 304. The header is compared as a whole string,
 * so a list of tags or a weak tag gets the full answer.
 */
export function withTag({ headers: sent }: PersonCall, data: unknown): Response {
  const content = JSON.stringify(data, (key, value: unknown) => (NOT_IN_TAG.includes(key) ? undefined : value));
  const headers = { etag: `"${hashHex(content).slice(0, 32)}"` };
  if (sent.get('if-none-match') === headers.etag) return new Response(null, { status: 304, headers });
  return Response.json({ message: 'OK', data }, { headers });
}

/**
 * `can` is passed bare to `some`, so it has to work without its `this`.
 */
function readsAll(call: CompanyCall): boolean {
  return READERS.some(call.can);
}

/**
 * Passes whoever reads the whole budget, or whoever holds a department ability and belongs to one
 * of the departments named. One match is enough: with lines of departments A and B, a member of B
 * passes. A person without a department never matches, not even a line that has none.
 */
function requireDepartment(call: CompanyCall, departments: readonly unknown[]): void {
  const own = DEPARTMENT_READERS.some(call.can) && call.membership?.department?.dept;
  if (readsAll(call) || (own && departments.includes(own))) return;
  refuse(403, NOT_YOUR_DEPARTMENT, 'Your role reads only your own department’s budget.');
}

/** To someone who may not read the whole of it, the year has no budget. */
function requireReader(call: CompanyCall): void {
  // An empty `dept` counts as none, so the whole budget is what is being asked for and the
  // stricter test below applies.
  if (call.query.dept) requireDepartment(call, [call.query.dept]);
  else if (!readsAll(call)) refuse(404, CODES.notFound, 'This year has no budget that you may read.');
}

function addRoutes(budgets: Budgets, pilot: BudgetPilot): void {
  const { network } = budgets;

  // Each budget route goes through here: the pilot check comes first, reads get a tag, and the
  // engine's errors become a 422 without their prefix, while other errors pass on as they are. An
  // answer must be ready at once. A promise would be tagged and sent as an empty object, and its
  // rejection would miss the catch.
  function route(method: 'GET' | 'POST', path: string, need: Need, answer: (call: CompanyCall) => unknown): void {
    network.companyRoute(method, path, need, (call) => {
      pilot.requirePilot(call);
      try {
        return method === 'GET' ? withTag(call, answer(call)) : answer(call);
      } catch (error) {
        if (error instanceof BudgetError) refuse(422, error.code, error.message.replace(/^budget engine: /, ''));
        throw error;
      }
    });
  }

  // The migration runs before the lookup, so the year is read as the migration left it. The paths
  // let in digits only, but the charters take `fy` from the query, and without it the number here
  // is NaN.
  function yearOf({ company }: CompanyCall, named: string | undefined): Year {
    migrate(budgets, company.uid, Number(named));
    return budgets.year(company.uid, Number(named));
  }

  // The reader is checked before the year is looked up, so someone without access is refused
  // before any migration runs. `need` is the outer door only; `requireReader` decides again
  // inside.
  function read(path: string, answer: (year: Year, call: CompanyCall) => unknown, need: Need = READERS): void {
    route('GET', `budget/:fy{[0-9]+}${path}`, need, (call) => {
      requireReader(call);
      return answer(yearOf(call, call.param('fy')), call);
    });
  }

  // The membership is checked before the year is fetched and before the actor is made. `take` can
  // therefore count on a person who belongs to the company.
  function step(path: string, need: Need, take: (year: Year, by: Actor, call: CompanyCall) => unknown): void {
    route('POST', `budget/:fy{[0-9]+}/${path}`, need, (call) => {
      if (!call.membership) refuse(403, CODES.ownerOnly, 'Only the company’s own people take a step of its budget.');
      return take(yearOf(call, call.param('fy')), budgets.actor(call.company.uid, call.person.uid), call);
    });
  }

  // The door stands open to everyone who reads the budget, so that a reader who may not approve
  // gets the refusal below, with its own code and words.
  function ownersStep(path: string, take: Parameters<typeof step>[2]): void {
    step(path, READERS, (year, by, call) => {
      if (!call.can('budget.approve')) refuse(403, CODES.ownerOnly, 'Only the owner approves the budget.');
      return take(year, by, call);
    });
  }

  function report(year: Year, { query }: CompanyCall) {
    const asked = seriesQueryOf(query);
    // A department gets a report built from its own lines; without one, the year's served report
    // is the answer.
    return asked.dept ? departmentReportOf(budgets, year, asked.dept, asked) : servedReport(budgets, year, asked);
  }

  // The report and the series ask for no more than membership here, because people who read only
  // their department lack the abilities in `READERS`. `requireReader` then tells them apart.
  // Versions and comments keep the narrower default.
  read('', report, 'member');
  read('/series', (year, { query }) => seriesOf(budgets, year, seriesQueryOf(query)), 'member');
  read('/versions', (year) => servedVersions(budgets, year));
  read('/lines/:line/comments', (year, { param }) => threadOf(budgets, year, param('line')));
  // Not made with `read`, since the year comes from the query and people who only order for the
  // charters are let in too.
  route('GET', 'charters', CHARTER_READERS, (call) => {
    const answer = chartersOf(budgets, yearOf(call, call.query.fy));
    if (readsAll(call)) return answer;
    // Whoever only orders for the charters learns of their advances, not of what they earn.
    return { charters: answer.charters.map(({ period, apa, refund }) => ({ period, apa, refund })) };
  });

  step('propose', 'budget.edit', (year, by, { body }) => propose(budgets, year, by, body.note));
  step('revise', 'budget.edit', (year, by, { body }) => revise(budgets, year, by, body.reason));
  step('calendar/copy', 'budget.edit', (year, by, { body }) => copyCalendar(budgets, year, by, body.from_fy));
  ownersStep('approve', (year, by, { body }) => approve(budgets, year, by, body, ON_A_MAC));
  ownersStep('changes', (year, by, { body }) => askChanges(budgets, year, by, body));

  // The fields are worked out in order: the comment is added first, so the thread read after it
  // already holds the comment. A missing `comment_uid` is refused before anything is added.
  step('lines/:line/comments', READERS, (year, by, { body, param }) => ({
    comment: addComment(budgets, year, by, param('line'), body.text, requiredText(body, 'comment_uid')),
    thread: threadOf(budgets, year, param('line')),
    status: year.plan.body.status,
  }));

  // A department head may ask for a move if either end lies in their department, so money can go
  // out of it or come into it. Holders of `budget.edit` pass for any pair of lines.
  step('moves', ['budget.edit', 'prov.manage'], (year, by, call) => {
    const ends = [call.body.from, call.body.to].map((line) => deptOfLine(lineIn(year, line).body));
    requireDepartment(call, ends);
    return askMove(budgets, year, by, call.body);
  });

  step('moves/:move/decide', 'budget.edit', (year, by, call) => {
    const [id, { decision, note, confirm }] = [call.param('move'), call.body];
    if (!isOneOf(decision, ['apply', 'decline'])) refuse(422, CODES.invalid, 'Apply the move or decline it.');
    // `moveToDecide` runs while the act is put together, so a person who may not decide, or a move
    // that no longer waits, is refused before any confirmation is looked at. `decideMove` makes
    // the same check again for callers that do not come through this route.
    const act = {
      kind: 'move.decide',
      company_uid: year.companyUid,
      record_id: id,
      approval_record_id: moveToDecide(budgets, year, by, id).amount_minor,
      decision: decision === 'apply' ? 'approved' : 'declined',
    };
    requireConfirmation(network, call, act, confirm);
    return decideMove(budgets, year, by, id, decision === 'apply', trimmedOrNull(note));
  });

  // A year, a line or a move that is no id at all leaves the path without its usual shape.
  for (const method of ['GET', 'POST'] as const) {
    // The wildcards also cover real paths such as `2026/lines/x/comments`, so they are added after
    // the routes above. The last pattern catches what URL rules make of a line called `..`:
    // `2026/lines/../comments` arrives as `2026/comments`.
    for (const path of [
      ':fy{-[0-9]+}/*',
      ':fy{[0-9]+}/lines/*',
      ':fy{[0-9]+}/moves/*',
      ':fy{[0-9]+}/:end{comments|decide}',
    ]) {
      route(method, `budget/${path}`, 'member', () => refuse(404, CODES.notFound, 'That is not in this budget.'));
    }
  }
}

/** The steps of one person in one year. Each is refused as its route would, but asks for no ability and no key. */
function stepsOf(budgets: Budgets, companyUid: string, fiscalYear: number, personUid: string, means: Means) {
  // A function, so that each step reads the year anew. A year kept from an earlier step would not
  // show what that step wrote. The actor, by contrast, is looked up once.
  const year = () => budgets.year(companyUid, fiscalYear);
  const by = budgets.actor(companyUid, personUid);
  return {
    propose: (note?: string) => propose(budgets, year(), by, note),
    revise: (reason: string) => revise(budgets, year(), by, reason),
    // Version and fingerprint are taken from the year at the moment of the call, so the approval
    // is given for the lines as they stand then.
    approve: () =>
      approve(
        budgets,
        year(),
        by,
        { version: nextVersion(year()), fingerprint: linesFingerprint(year().lines) },
        means,
      ),
    askChanges: (ask: ChangesAsk) => askChanges(budgets, year(), by, ask),
    comment: (line: string, words: string) => addComment(budgets, year(), by, line, words),
    copyCalendar: (fromYear: number) => copyCalendar(budgets, year(), by, fromYear),
    move: (ask: MoveAsk) => askMove(budgets, year(), by, ask),
    decideMove: (move: string, decision: 'apply' | 'decline', note: string | null = null) =>
      decideMove(budgets, year(), by, move, decision === 'apply', note),
    cancelMove: (move: string) => cancelMove(budgets, year(), by, move),
  };
}

export function budgetRoutes(network: Network, pilot: BudgetPilot) {
  const budgets = new Budgets(network);
  guardBudgets(budgets);
  addRoutes(budgets, pilot);

  // Turns work on a year into a call by company and year. It goes straight to `findYear` without
  // the migration that the routes run, and hands on its null when no year is found.
  function ofYear<Answer>(work: (budgets: Budgets, year: Year, options?: ReportOptions) => Answer) {
    return (companyUid: string, fiscalYear: number, options?: ReportOptions): Answer | null => {
      const year = budgets.findYear(companyUid, fiscalYear);
      return year && work(budgets, year, options);
    };
  }

  function as(companyUid: string, fiscalYear: number, personUid: string) {
    return stepsOf(budgets, companyUid, fiscalYear, personUid, ON_A_MAC);
  }

  // The handle is the very `Budgets` object that the guards and routes use, with these added to
  // it. A name given here replaces one that the object already had.
  return Object.assign(budgets, {
    /** Each of the four answers null for a year without a plan. */
    inputOf: ofYear(inputOf),
    reportOf: ofYear(reportOf),
    inForceOf: ofYear(inForceOf),
    chartersOf: ofYear(chartersOf),
    as,
    move: (companyUid: string, fiscalYear: number, personUid: string, ask: MoveAsk) =>
      as(companyUid, fiscalYear, personUid).move(ask),
    /** The owner, deciding on the phone with Face ID. */
    ownersPhone(companyUid: string, fiscalYear: number) {
      // The owner is looked up when the handle is made, so a handle kept across a change of owner
      // still acts for the earlier one.
      const owner = network.directory.membersOf(companyUid).find(({ role }) => role === 'owner');
      return stepsOf(budgets, companyUid, fiscalYear, text(owner?.personUid), ON_THE_PHONE);
    },
  });
}
