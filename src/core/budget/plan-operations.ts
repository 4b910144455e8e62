/** The operations of a year's plan, its lines and the yacht's calendar. A guard that fails answers; it never rejects. */

import type { Operations, Sender } from '#bridge/operations';
import { refusal } from '#core/base/refusal';
import { accessOf } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { isWholeIn } from '#shared/budget/engine/checks';
import { DEPARTMENTS } from '#shared/budget/heads';
import type { DatedItem, LineBody, LineMethod, PeriodBody, Season, TotalScope } from '#shared/budget/plan/records';
import { type SeriesQuery, seriesQueryOf } from '#shared/budget/series/view';
import { isPositiveInteger, list, numberOr, oneOf, record, recordOrNull, text, textOrNull } from '#shared/values';
import { cancelPeriod, periods, savePeriod } from './calendar/periods';
import { savePattern, saveSeasons, shape } from './calendar/shape';
import { editRefusal, readable } from './edits/gates';
import { type SeenEdit, setLock, setMonth, setPins, setTotal, setYear } from './edits/lines';
import { addLine } from './edits/new-line';
import { copyCalendar } from './network/client';
import { offList } from './network/pilot';
import { type DepartmentOptions, dept, movementsOfLines, USUAL_MOVEMENTS } from './views/department';
import { facts } from './views/facts';
import { type People, people } from './views/people';
import { series } from './views/series';
import { thread } from './views/thread';

/**
 * These types hold at compile time alone. b0250AddLine turns the value into a record and hands it
 * to addLine, and no field is checked on the way.
 */
interface AskedLine {
  name: string;
  head?: string | null;
  bucket?: 'planned' | 'operational' | 'single';
  method?: LineMethod;
  annual_minor?: number;
  dept?: string | null;
  dated?: DatedItem[];
  note?: string;
}

/**
 * Lines past this count are dropped without a word in the answer: of 70 names sent, the first 64
 * that are strings are looked up.
 */
const MOST_LINES_ASKED = 64;
const NOT_A_READER = 'Your role does not read this budget';

/**
 * A dry run needs a literal true. 1 or 'true' gives dry false, which means a real edit.
 */
const seenEdit = (dry: unknown, opened: unknown): SeenEdit => ({ dry: dry === true, opened: recordOrNull(opened) });

/**
 * The guards here refuse under one code, so a page can tell their refusals apart by the sentence
 * alone.
 */
const notAllowed = (why: string) => refusal(why, 2095);
/**
 * The guards pass on what primaryOf gives, not the id that was sent. An id that is no positive
 * integer becomes null without a lookup.
 */
const companyOf = (id: unknown) => (isPositiveInteger(id) ? primaryOf(id) : null);
const isYear = (fy: unknown) => isWholeIn(fy, 2000, 2999);
/** What is no number is refused by the edit, and never taken for 0. */
const figure = (value: unknown) => numberOr(value, Number.NaN);

/**
 * The company and the year are checked before the role, so a malformed call is told what is wrong
 * with it. The read runs last and gets the mapped company. offList is not asked here; a read that
 * depends on it asks in its own callback.
 */
function readingPlan<Answer>(id: number, fy: number, department: unknown, read: (mcId: number) => Answer) {
  const mcId = companyOf(id);
  if (!mcId || !isYear(fy)) return notAllowed('Not a company or a year');
  return readable(mcId, department) ? read(mcId) : notAllowed(NOT_A_READER);
}

/**
 * One sentence answers a wrong company, a wrong year and a missing role alike. Here readable is
 * asked without a department, unlike in readingPlan.
 */
function askingService<Answer>(id: number, fy: number, ask: (mcId: number) => Answer) {
  const mcId = companyOf(id);
  return mcId && isYear(fy) && readable(mcId) ? ask(mcId) : notAllowed(NOT_A_READER);
}

/**
 * The order matters: the company and year, then the role, then offList, and last the edit. Each
 * step can end the call, so an edit never starts for a user whose role may not make it.
 */
function editingPlan<Answer>(id: number, fy: number, edit: (mcId: number) => Answer) {
  const mcId = companyOf(id);
  if (!mcId || !isYear(fy)) return notAllowed('Not a company or a year');
  const refused = editRefusal(mcId, 'Your role reads the budget; the captain or the manager changes it');
  // Whatever offList answers other than null or undefined takes the place of the edit, which then
  // does not run.
  return refused ? notAllowed(refused) : (offList(mcId) ?? edit(mcId));
}

/**
 * The same steps as editingPlan but without a year, since a period is addressed by its own id and
 * not by a plan.
 */
function editingCalendar<Answer>(id: number, edit: (mcId: number) => Answer) {
  const mcId = companyOf(id);
  if (!mcId) return notAllowed('Not a company');
  const refused = editRefusal(mcId, 'Your role reads the calendar; the captain or the manager changes it');
  return refused ? notAllowed(refused) : (offList(mcId) ?? edit(mcId));
}

/**
 * No operation uses its sender; what the user may do is judged by the guards from the company id.
 * Arguments arrive as their types promise or not, so they pass through text, figure, list or
 * record before an edit sees them.
 */
export const planOperations = {
  b0250Series: (_sender: Sender, id: number, year: number, query?: SeriesQuery) =>
    readingPlan(id, year, query?.dept, (mcId) => offList(mcId) ?? series(mcId, year, seriesQueryOf(record(query)))),

  b0250Dept: (_sender: Sender, id: number, year: number, department: string | null, options?: DepartmentOptions) =>
    readingPlan(
      id,
      year,
      department,
      (mcId) => offList(mcId) ?? dept(mcId, year, oneOf(department, DEPARTMENTS), seriesQueryOf(record(options))),
    ),

  // The array check must come before the filter, which would throw on anything else, and a guard
  // here has to answer instead.
  b0250MovementsOf(_sender: Sender, id: number, year: number, lines: string[], limit?: number) {
    if (!Array.isArray(lines)) return notAllowed('Not a company or a year');
    const asked = lines.filter((line) => typeof line === 'string').slice(0, MOST_LINES_ASKED);
    // The gate answers at once, while the read gives a promise. A limit that is missing, no number
    // or 0 becomes 0 and then falls through to USUAL_MOVEMENTS.
    return readingPlan(id, year, null, async (mcId) => ({
      ok: true as const,
      ...(await movementsOfLines(mcId, year, asked, numberOr(limit, 0) || USUAL_MOVEMENTS)),
    }));
  },

  b0250Thread: (_sender: Sender, id: number, year: number, line: string) =>
    askingService(id, year, (mcId) => thread(mcId, year, text(line))),

  b0250Facts: (_sender: Sender, id: number, year: number) =>
    askingService(id, year, (mcId) => offList(mcId) ?? facts(mcId, year)),

  // Answers with an empty record in place of a refusal, so a caller cannot tell a company without
  // access from one without people. It asks accessOf and not readable, and no year is involved.
  async b0250People(_sender: Sender, id: number): Promise<People> {
    const mcId = companyOf(id);
    return mcId && accessOf(mcId) ? people(mcId) : {};
  },

  b0250SetYear: (
    _sender: Sender,
    id: number,
    year: number,
    line: string,
    amount: number,
    dry?: boolean,
    opened?: LineBody | null,
  ) => editingPlan(id, year, (mcId) => setYear(mcId, year, text(line), figure(amount), seenEdit(dry, opened))),

  b0250SetMonth: (
    _sender: Sender,
    id: number,
    year: number,
    line: string,
    month: number,
    amount: number,
    dry?: boolean,
    opened?: LineBody | null,
  ) =>
    editingPlan(id, year, (mcId) => {
      // The month goes through figure as well, so a missing month reaches setMonth as NaN and
      // cannot pass for a real one.
      const pin = { month: figure(month), minor: figure(amount) };
      return setMonth(mcId, year, text(line), pin, seenEdit(dry, opened));
    }),

  // Anything but a literal true unlocks the line.
  b0250SetLock: (_sender: Sender, id: number, year: number, line: string, locked: boolean) =>
    editingPlan(id, year, (mcId) => setLock(mcId, year, text(line), locked === true)),

  // A bad month stays in its place as NaN, so setPins can see it; filtering it out would quietly
  // pin fewer months than were asked for.
  b0250SetPins: (_sender: Sender, id: number, year: number, line: string, months: number[]) =>
    editingPlan(id, year, (mcId) => setPins(mcId, year, text(line), list(months).map(figure))),

  b0250SetTotal: (
    _sender: Sender,
    id: number,
    year: number,
    target: number,
    scope: TotalScope,
    dry?: boolean,
    opened?: Record<string, number> | null,
  ) =>
    editingPlan(id, year, (mcId) => {
      // A scope that is missing or unknown means the whole plan, just as 'plan' itself does.
      const part = oneOf(scope, ['planned', 'operational']) ?? 'plan';
      return setTotal(mcId, year, figure(target), part, seenEdit(dry, opened));
    }),

  b0250AddLine: (_sender: Sender, id: number, year: number, newLine: AskedLine) =>
    editingPlan(id, year, (mcId) => addLine(mcId, year, record(newLine))),

  b0250Shape: (_sender: Sender, id: number, year: number, dry?: boolean) =>
    editingPlan(id, year, (mcId) => shape(mcId, year, dry === true)),

  // An empty list of opened seasons stays an empty list and is not the same as null, which stands
  // for nothing sent.
  b0250Seasons: (_sender: Sender, id: number, year: number, seasons: Season[], opened?: Season[] | null) =>
    editingPlan(id, year, (mcId) => saveSeasons(mcId, year, list(seasons), Array.isArray(opened) ? opened : null)),

  b0250Pattern: (_sender: Sender, id: number, year: number, pattern: string) =>
    editingPlan(id, year, (mcId) => savePattern(mcId, year, text(pattern))),

  b0250CopyCalendar: (_sender: Sender, id: number, year: number, fromFy: number) =>
    editingPlan(id, year, (mcId) => copyCalendar(mcId, year, figure(fromFy))),

  // Gives an empty list where the company is unknown or may not be read, so the calendar page
  // always has a list to show.
  b0250Periods: (_sender: Sender, id: number, from: string, to: string) => {
    const mcId = companyOf(id);
    return mcId && readable(mcId) ? periods(mcId, text(from), text(to)) : [];
  },

  // An empty id becomes null as well, so savePeriod meets one form of "no id" and not two.
  b0250SavePeriod: (_sender: Sender, id: number, periodId: string | null, period: PeriodBody) =>
    editingCalendar(id, (mcId) => savePeriod(mcId, textOrNull(periodId) || null, record(period))),

  b0250CancelPeriod: (_sender: Sender, id: number, periodId: string) =>
    editingCalendar(id, (mcId) => cancelPeriod(mcId, text(periodId))),
} satisfies Operations;
