/** Adds a line: the sheet one for a head that the plan has not yet, with its amount; the menu also a second one, empty. */
import { mintQzid } from '#core/sharing/program-ids';
import { isWholeIn, no, nonneg } from '#shared/budget/engine/checks';
import { spreadEven } from '#shared/budget/engine/spreads';
import { DEPARTMENTS } from '#shared/budget/heads';
import { HEAD_IS_RESERVED, isReservedHead, LAST_ORDER, lineBody, lineRefusal } from '#shared/budget/plan/bodies';
import type { DatedItem, LineBody, LineRow, PlanRow } from '#shared/budget/plan/records';
import { isOneOf, isPresent, type JsonRecord, numberOr, oneOf, records, text, trimmedOrNull } from '#shared/values';
import { kindOf, linesOf } from '../store';
import { attempt, CARRIED_UNTIL_SYNC, editablePlan, moneyGate } from './gates';
import { CURVE_METHODS, MONTHS_METHODS } from './line-figures';
import { writeLine } from './write-line';

const LONGEST_NOTE = 2000;

/**
 * Passes null as the earlier line, so the body is judged as a new one, and writes only when
 * nothing was refused. Both callers run this inside attempt, which turns what no raises into the
 * answer.
 */
function add(mcId: number, plan: PlanRow, stored: readonly LineRow[], body: LineBody) {
  const refused = lineRefusal(plan.body, null, body);
  if (refused) no(refused.message, refused.code);
  const qzid = mintQzid('rec');
  writeLine(mcId, plan.body, stored, { qzid, body });
  return { ok: true as const, qzid };
}

/** The first line of a head or category takes its money, so a second one comes after those that have been taking it. */
function orderAfterTwins({ head, category, order }: LineBody, lines: readonly LineRow[]): LineBody['order'] {
  // A line with a head has the lines of that head as twins. One without is matched by category
  // among lines that have no head either, so a headed line of the same category does not push it
  // back.
  const twins = lines.filter(({ body }) => (head ? body.head === head : !body.head && body.category === category));
  // Twins at orders 3 and 5 put the new line at 6, and a twin without an order counts as
  // LAST_ORDER. Without twins the order from lineBody stays, since Math.max of nothing would give
  // -Infinity.
  return twins.length > 0 ? Math.max(...twins.map(({ body }) => body.order ?? LAST_ORDER)) + 1 : order;
}

export function addEmptyLine(
  mcId: number,
  fiscal_year: number,
  head: string | null,
  name: string | null,
  category: string | null,
) {
  return attempt(() => {
    const plan = editablePlan(mcId, fiscal_year, CARRIED_UNTIL_SYNC);
    const stored = linesOf(mcId, plan.qzid);
    const body = lineBody({ plan: plan.qzid, fiscal_year, kind: plan.body.kind, head, name, category });
    return add(mcId, plan, stored, { ...body, order: orderAfterTwins(body, stored) });
  });
}

function datedItemOf({ month, day, amount_minor, what }: JsonRecord): DatedItem {
  nonneg(amount_minor, 'amount_minor');
  // A day may be left out, but one that is given must be whole and from 1 to 31. The month is not
  // looked at here, so 31 April gets past this check.
  if (isPresent(day) && !isWholeIn(day, 1, 31)) no('day');
  return {
    month: text(month),
    amount_minor: Number(amount_minor),
    ...(isPresent(day) ? { day: Number(day) } : {}),
    ...(what ? { what: text(what) } : {}),
  };
}

/** A method that has nothing to work the year out from would turn the amount given into 0. */
function keepingItsAmount(body: LineBody): LineBody {
  const { method, annual_minor } = body;
  if (method === 'monthly') return { ...body, monthly_minor: spreadEven(annual_minor) };
  // Driver and pct_of_lines have no basis here because bodyAsked takes neither components nor a
  // percentage from what was asked. A driver line asked for with 200,000 therefore becomes
  // annual_spread with 200,000, while one with 0 keeps its method.
  const hasNoBasis = method === 'dated' ? !body.dated?.length : isOneOf(method, ['driver', 'pct_of_lines']);
  return hasNoBasis && annual_minor > 0 ? { ...body, method: 'annual_spread' } : body;
}

function bodyAsked(mcId: number, plan: PlanRow, head: string | null, asked: JsonRecord): LineBody {
  const kind = kindOf(mcId);
  const method = oneOf(asked.method, [...CURVE_METHODS, ...MONTHS_METHODS]);
  if (asked.method && !method) no(`unknown method ${text(asked.method)}`);
  const body = lineBody({
    plan: plan.qzid,
    fiscal_year: plan.body.fiscal_year,
    kind,
    head,
    name: text(asked.name),
    method,
    annual_minor: numberOr(asked.annual_minor, 0),
  });
  const chosenBucket = kind === 'vessel' && !head ? oneOf(asked.bucket, ['planned', 'operational']) : null;
  // The amount is settled last because keepingItsAmount looks at dated, which is filled in only
  // here.
  return keepingItsAmount({
    ...body,
    bucket: chosenBucket ?? body.bucket,
    dept: oneOf(asked.dept, DEPARTMENTS) ?? body.dept,
    dated: method === 'dated' && asked.dated ? records(asked.dated).map(datedItemOf) : null,
    note: text(asked.note).slice(0, LONGEST_NOTE) || null,
  });
}

export function addLine(mcId: number, fiscalYear: number, asked: JsonRecord) {
  return attempt(() => {
    const plan = moneyGate(editablePlan(mcId, fiscalYear));
    const stored = linesOf(mcId, plan.qzid);
    const head = trimmedOrNull(asked.head);
    if (!trimmedOrNull(asked.name)) no('Name the line first');
    if (isReservedHead(head)) no(HEAD_IS_RESERVED, 2879);
    // Unlike addEmptyLine, this refuses a head that is taken. Lines without a head are not
    // compared.
    if (head && stored.some(({ body }) => body.head === head)) {
      no('This budget has a line under that head already — change it instead');
    }
    return add(mcId, plan, stored, bodyAsked(mcId, plan, head, asked));
  });
}
