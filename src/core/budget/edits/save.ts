/** A person's changes to a year's lines, use and phasing. Each answers its refusal, and has then written nothing. */
import { type Refusal, refusal } from '#core/base/refusal';
import { savedFields } from '#core/sharing/opened';
import { mintQzid } from '#core/sharing/program-ids';
import { transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { isCurve } from '#shared/budget/engine/checks';
import { withFigures } from '#shared/budget/engine/phasing';
import { mmdd, seasonsCheck } from '#shared/budget/engine/seasons';
import { BUCKET_ORDER, lineBody, lineRefusal, moneyEditable } from '#shared/budget/plan/bodies';
import type { Funding, Keyed, LineBody, LineMatch, PlanBody, PlanUse, SeasonWindow } from '#shared/budget/plan/records';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { isOneOf, type JsonRecord, record, texts } from '#shared/values';
import { BUDGET_CODES } from '../network/refusals';
import { BudgetWriteError } from '../refusal';
import { lineOf, linesOf, planOfLine } from '../store';
import { placeByHand, writeAlloc, writePlan } from '../store/writers';
import { attempt, CARRIED_UNTIL_SYNC, editablePlan, overtakenRefusal } from './gates';
import { changedLines } from './lines';
import { planFromForm } from './plan-from-form';
import { checkFigures, writeLine } from './write-line';

const NOTE_LENGTH = 2000;
const MOST_RULES = 20;
const TOO_MANY_RULES = `A rule takes at most ${MOST_RULES} names, and as many categories and words — leave some out`;
const RECORD_ID = /^qz:rec:[0-9a-f-]{8,64}$/;

type Saved = { ok: true } | Refusal;
type SavedLine = { ok: true; qzid: string } | Refusal;

export function notInBudget(): Refusal {
  return refusal('That line is not in this budget', BUDGET_CODES.notInBudget);
}

/** An id that no line has yet may name a new one. */
function mayNameLineOf(planQzid: string, lineQzid: string): boolean {
  const holder = planOfLine(lineQzid);
  return holder ? holder === planQzid : RECORD_ID.test(lineQzid);
}

function editedBody(plan: Keyed<PlanBody>, before: LineBody | null, change: Partial<LineBody>): LineBody {
  const { fiscal_year, kind } = plan.body;
  const place = { plan: plan.qzid, fiscal_year };
  const after = { ...(before ?? lineBody({ ...place, kind, head: change.head })), ...change, ...place, v: 1 as const };
  if (typeof after.name !== 'string' || !isOneOf(after.bucket, BUCKET_ORDER)) {
    throw new BudgetWriteError('A budget line needs a name and a bucket');
  }
  return after;
}

/** Without an id the line is new; without a change it is deleted. `opened` is the line as the form was opened with it. */
export function saveLine(
  mcId: number,
  fiscalYear: number,
  lineQzid: string | null,
  change: Partial<LineBody> | null,
  opened: JsonRecord | null = null,
): SavedLine {
  return attempt((): SavedLine => {
    const plan = editablePlan(mcId, fiscalYear, CARRIED_UNTIL_SYNC);
    if (lineQzid === null ? !change : !mayNameLineOf(plan.qzid, lineQzid)) return notInBudget();
    const qzid = lineQzid ?? mintQzid('rec');
    const stored = linesOf(mcId, plan.qzid);
    const before = stored.find((line) => line.qzid === qzid)?.body ?? null;
    const overtaken = before && change && opened && overtakenRefusal(plan.body, before, change, opened);
    if (overtaken) return overtaken;
    const body = change && editedBody(plan, before, change);
    const refused = lineRefusal(plan.body, before, body);
    if (refused) return refusal(refused.message, refused.code);
    if (body || before) writeLine(mcId, plan.body, stored, { qzid, body });
    return { ok: true, qzid };
  });
}

/** Where others have written since the person began, as `opened` tells, theirs stands. */
function changeLiveLine(
  mcId: number,
  fiscalYear: number,
  lineQzid: string,
  typed: Partial<LineBody>,
  opened: Partial<LineBody> | undefined,
): SavedLine {
  return transaction(() => {
    const now = lineOf(mcId, lineQzid);
    if (!now) return notInBudget();
    const thing = { companyUid: companyUidOf(mcId), kind: 'rec.budget_line', object: lineQzid };
    return saveLine(mcId, fiscalYear, lineQzid, savedFields(thing, { opened, typed, now: { ...now.body } }));
  });
}

/** A note is not money, so an approved plan takes it too. An empty one clears it. */
export function saveNote(
  mcId: number,
  fiscalYear: number,
  lineQzid: string,
  { note, by, opened }: { note: string; by: string; opened?: LineBody['variance_note'] },
): SavedLine {
  const text = note.trim().slice(0, NOTE_LENGTH);
  const variance_note = text ? { text, by, at: nowIso(), spoken: false } : null;
  return changeLiveLine(
    mcId,
    fiscalYear,
    lineQzid,
    { variance_note },
    opened === undefined ? undefined : { variance_note: opened },
  );
}

function rulesOf(sent: unknown): string[] {
  return unique(texts(sent).flatMap((rule) => rule.trim() || []));
}

export function saveMatch(
  mcId: number,
  fiscalYear: number,
  lineQzid: string,
  sent: JsonRecord,
  opened?: LineMatch | null,
): SavedLine {
  const { counterparties, categories, keywords } = sent;
  const match = {
    counterparties: rulesOf(counterparties),
    categories: rulesOf(categories),
    keywords: rulesOf(keywords),
  };
  if (Object.values(match).some((rules) => rules.length > MOST_RULES)) return refusal(TOO_MANY_RULES);
  return changeLiveLine(mcId, fiscalYear, lineQzid, { match }, opened === undefined ? undefined : { match: opened });
}

function withUse(stored: PlanUse | null | undefined, use: PlanUse): PlanUse {
  const done = use.done ? { done: { ...record(stored?.done), ...record(use.done) } } : {};
  return { ...stored, ...use, ...done };
}

/** The same counts, each without a value. */
function blankUse(use: PlanUse): PlanUse {
  const blank = (counts: PlanUse) => Object.fromEntries(Object.keys(counts).map((key) => [key, null]));
  return { ...blank(use), ...(use.done ? { done: blank(record(use.done)) } : {}) };
}

/** Whether a new use would change the money of a plan in which that is fixed. */
export function movesFixedMoney(mcId: number, plan: Keyed<PlanBody>, body: PlanBody): boolean {
  if (moneyEditable(plan.body)) return false;
  const stored = linesOf(mcId, plan.qzid);
  // The stored figures carry the moves too, so only the old use tells what the new one changes.
  const underOldUse = withFigures(stored, plan.body);
  return withFigures(stored, body).some(
    (line, index) => line.body.annual_minor !== underOldUse[index]?.body.annual_minor,
  );
}

/** `opened` are the same counts as the person was shown them. Those that had no value may be missing. */
export function saveUse(mcId: number, fiscalYear: number, use: PlanUse, opened: PlanUse | null = null): Saved {
  return attempt((): Saved => {
    const plan = editablePlan(mcId, fiscalYear, CARRIED_UNTIL_SYNC);
    const seen = opened && { use: withUse(withUse(plan.body.use, blankUse(use)), opened) };
    const body = planFromForm(mcId, plan, { use: withUse(plan.body.use, use) }, seen);
    if (moneyEditable(body)) {
      const stored = linesOf(mcId, plan.qzid);
      const figured = withFigures(stored, body);
      const changed = changedLines(stored, figured);
      for (const line of changed) checkFigures(line, body, figured);
      writePlan(mcId, { qzid: plan.qzid, body }, changed);
      return { ok: true };
    }
    if (movesFixedMoney(mcId, plan, body)) {
      const words = 'The use drives money on the lines: on an approved budget change it in a revision';
      return refusal(words, BUDGET_CODES.moneyFixed);
    }
    writePlan(mcId, { qzid: plan.qzid, body });
    return { ok: true };
  });
}

/** The main season is also the first of the list, where the plan has one. */
function withSeason(plan: PlanBody, { from, to }: SeasonWindow): PlanBody {
  for (const day of [from, to]) mmdd(day);
  const [first, ...rest] = plan.seasons ?? [];
  if (!first) return { ...plan, season: { from, to } };
  const seasons = [{ ...first, from, to }, ...rest];
  seasonsCheck(seasons);
  return { ...plan, season: { from, to }, seasons };
}

/** `phasing` is twelve shares in basis points, and `opened` those that the form was opened with. */
export function savePhasing(
  mcId: number,
  fiscalYear: number,
  phasing: unknown,
  season: SeasonWindow | null,
  opened: unknown = null,
): Saved {
  return attempt((): Saved => {
    const plan = editablePlan(mcId, fiscalYear, CARRIED_UNTIL_SYNC);
    if (!moneyEditable(plan.body)) {
      return refusal('The phasing of an approved budget changes in a revision', BUDGET_CODES.moneyFixed);
    }
    if (phasing !== null && !isCurve(phasing))
      return refusal('The twelve months must add up to 100%', BUDGET_CODES.badFigures);
    const seen = isCurve(opened) ? { phasing_bp: opened } : null;
    const phased = phasing
      ? planFromForm(mcId, plan, { phasing_bp: phasing, phasing_from: 'person' }, seen)
      : plan.body;
    const body = season ? withSeason(phased, season) : phased;
    const stored = linesOf(mcId, plan.qzid);
    // Written again as it was, a line would undo what a colleague changes on it meanwhile.
    writePlan(mcId, { qzid: plan.qzid, body }, changedLines(stored, withFigures(stored, body)));
    return { ok: true };
  });
}

/** Puts one payment, bill or cash move on a line by hand. Without a line the rules place it again. */
export function placeAt(
  mcId: number,
  target: string,
  line: string | null,
  funding: Funding | null,
  amountMinor: number,
  currency: string,
): Saved {
  return attempt((): Saved => {
    if (line === null) {
      writeAlloc(mcId, target, null);
      return { ok: true };
    }
    const head = lineOf(mcId, line)?.body.head ?? null;
    const placed = { target, currency, amount_minor: amountMinor };
    placeByHand(mcId, placed, [{ line, head, funding: funding ?? 'owner', amount_minor: amountMinor }]);
    return { ok: true };
  });
}
