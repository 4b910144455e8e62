/** What the network service does for a budget: its report, the steps of its approval, moves, comments and rates. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { signals } from '#core/base/signals';
import { budgetParts } from '#core/identity/features';
import type { Confirmation } from '#core/identity/payment-key';
import { mintQzid } from '#core/sharing/program-ids';
import type { RatesAnswer } from '#core/store/exchange-rates';
import { companyUidOf } from '#core/store/managed-clients';
import { bestEffort, textSetting } from '#core/store/settings';
import { monthsInto } from '#shared/budget/engine/calendar';
import { now } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { dayParts, hasDayShape, localDay, SECOND_MS } from '#shared/days';
import { type JsonRecord, record, records, textOrNull } from '#shared/values';
import { localZone } from '#shared/zones';
import { hasEntriesToSend, planOf } from '../store';
import { keptKey } from './kept-answers';
import { setPilotAsker } from './pilot';
import { BUDGET_CODES, refusalOfCode } from './refusals';
import { type CallResult, send, syncInBackground, unreachable } from './transport';

const MOVE_KEY_MS = 30 * SECOND_MS;
const BEGUN_BEFORE =
  'A colleague had begun this budget before yours was shared, so it is theirs now. What you had put is kept in Sync';
const MOVE_KEY = /^qz:rec:[0-9a-f-]{8,64}$/i;

export interface LineComment {
  id: string;
  line: string;
  by: string;
  name: string | null;
  role: string | null;
  text: string;
  at: string;
}

export interface MoveAsk {
  from: string;
  to: string;
  amount_minor: number;
  reason: string;
  /** The key under which the service makes the move once, however often it is asked. */
  move?: string;
}

export type MoveDecision = 'apply' | 'decline';

/** How many comments each line has, by company, as the service last told. */
const commentCounts = perRun(() => new Map<string, Map<string, number>>());
const moveKeys = perRun(() => new Map<string, { move: string; until: number }>());

/** Whether a company is in the pilot shows in how the service answers a read of its report. */
export function installBudgetClient(): void {
  setPilotAsker(serverReport);
}

/** By line. This is the live map, not a copy. */
export function knownCommentCounts(mcId: number): Map<string, number> {
  return getOrCreate(commentCounts(), companyUidOf(mcId) ?? `mc:${mcId}`, () => new Map());
}

/** It is kept: at sea, too, a delivery has its hour and a payment its day. */
function timeZoneSetting(mcId: number) {
  return bestEffort(textSetting(keptKey(mcId, 'time_zone')));
}

export function knownTimeZone(mcId: number): string | null {
  return timeZoneSetting(mcId).get();
}

/** The company's, and this computer's until it is known. */
export function timeZoneOf(mcId: number): string {
  return knownTimeZone(mcId) ?? localZone();
}

function num(value: unknown): number | null {
  if (typeof value === 'string') return /^\d+$/.test(value) ? Number(value) : null;
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}

async function read<Fields>(
  call: ReturnType<typeof send>,
  fieldsOf: (data: JsonRecord) => Fields,
): Promise<CallResult<Fields>> {
  const answer = await call;
  return answer.ok ? { ok: true, ...fieldsOf(answer.data) } : answer;
}

/**
 * For a step that works on what the service holds: an edit that arrived after it would be left out, or refused. What comes in
 * meanwhile can speak against the step.
 */
async function postAfterOwnEdits(
  mcId: number,
  route: string,
  payload: JsonRecord,
  refusalNow: () => Refusal | null = () => null,
): ReturnType<typeof send> {
  const editsWait = () => budgetParts().budgetV2 && hasEntriesToSend(mcId);
  if (editsWait()) await signals().syncWanted(mcId);
  return editsWait() ? unreachable() : (refusalNow() ?? send(mcId, 'POST', route, payload));
}

export function serverReport(mcId: number, fy: number) {
  return read(send(mcId, 'GET', `budget/${fy}`), (report) => {
    const counts = knownCommentCounts(mcId);
    const zone = textOrNull(record(report.plan).time_zone);
    if (zone && zone !== knownTimeZone(mcId)) timeZoneSetting(mcId).set(zone);
    for (const { qzid, comments: count } of records(report.lines)) {
      if (typeof qzid === 'string' && typeof count === 'number') counts.set(qzid, count);
    }
    return { report };
  });
}

/** A small revision is `applied` at once, without the owner. */
export function propose(mcId: number, fy: number, note: string) {
  const draft = () => planOf(mcId, fy)?.body.begun;
  const seen = draft();
  const ifOvertaken = () => (draft() === seen ? null : refusal(BEGUN_BEFORE, BUDGET_CODES.changedSinceSeen));
  return read(postAfterOwnEdits(mcId, `budget/${fy}/propose`, { note }, ifOvertaken), (data) => {
    const applied = data.applied === true;
    return {
      status: textOrNull(data.status) ?? (applied ? 'approved' : 'proposed'),
      applied,
      version: num(data.version),
    };
  });
}

function fingerprintOf(value: unknown): string | null {
  return typeof value === 'string' && /^[0-9a-f]{64}$/i.test(value) ? value.toLowerCase() : null;
}

/** Approves only the lines that the person saw. */
export async function approve(
  mcId: number,
  fy: number,
  version: number,
  fingerprintSeen: string,
): Promise<CallResult<{ status: string; version: number | null }>> {
  const current = await serverReport(mcId, fy);
  if (!current.ok) return current;
  const plan = record(current.report.plan);
  const held = fingerprintOf(plan.lines_sha);
  const seen = fingerprintOf(fingerprintSeen);
  if (held && seen && held !== seen) {
    log.info(
      `[budget] mc=${mcId} approve ${fy}: the server's lines_sha ${held.slice(0, 8)}… is not the one shown (${seen.slice(0, 8)}…) — pulled again, not sent`,
    );
    syncInBackground(mcId);
    return refusalOfCode(BUDGET_CODES.changedSinceSeen);
  }
  const fingerprint = held ?? seen;
  if (!fingerprint) return refusalOfCode(BUDGET_CODES.changedSinceSeen);
  const payload = { version: num(plan.pending_version) ?? version, fingerprint };
  return read(postAfterOwnEdits(mcId, `budget/${fy}/approve`, payload), (data) => ({
    status: textOrNull(data.status) ?? 'approved',
    version: num(data.version),
  }));
}

export function askChanges(mcId: number, fy: number, comment: string, line: string | null) {
  return read(postAfterOwnEdits(mcId, `budget/${fy}/changes`, { comment, ...(line && { line }) }), (data) => ({
    status: textOrNull(data.status) ?? 'draft',
  }));
}

export function revise(mcId: number, fy: number, reason: string) {
  return read(postAfterOwnEdits(mcId, `budget/${fy}/revise`, { reason }), (data) => ({
    status: textOrNull(data.status) ?? 'revising',
    version: num(data.version),
  }));
}

function identityOf(mcId: number, fy: number, { from, to, amount_minor, reason }: MoveAsk): string {
  return JSON.stringify([mcId, fy, from, to, amount_minor, reason.trim()]);
}

/** The same move, pressed again within half a minute of the last press, has the same key. */
export function moveKey(mcId: number, fy: number, ask: MoveAsk): string {
  const at = now();
  const keys = moveKeys();
  for (const [identity, { until }] of keys) if (until <= at) keys.delete(identity);
  const identity = identityOf(mcId, fy, ask);
  const move = keys.get(identity)?.move ?? mintQzid('rec');
  keys.set(identity, { move, until: at + MOVE_KEY_MS });
  return move;
}

/** The service refuses a move that comes too late like any such step. The plan tells which of them it is. */
function withReason<Answer extends CallResult<object>>(mcId: number, fy: number, answer: Answer): Answer {
  const plan = planOf(mcId, fy)?.body;
  if (answer.ok || answer.code !== BUDGET_CODES.wrongStep || !plan) return answer;
  const { year, month } = dayParts(localDay());
  if (monthsInto(plan, year, month) > 11) {
    return { ...answer, error: `${fy} is over, so no money moves between its lines any more` };
  }
  if (plan.status === 'approved') return answer;
  return { ...answer, error: `Money moves between the lines once the budget of ${fy} is approved` };
}

export async function moveMoney(mcId: number, fy: number, ask: MoveAsk) {
  const { from, to, amount_minor, reason } = ask;
  const move = ask.move && MOVE_KEY.test(ask.move) ? ask.move : moveKey(mcId, fy, ask);
  const keepKey = (until: number) => moveKeys().set(identityOf(mcId, fy, ask), { move, until });
  const post = () =>
    read(postAfterOwnEdits(mcId, `budget/${fy}/moves`, { from, to, amount_minor, reason, move }), (data) => ({
      move: textOrNull(data.move) ?? move,
      state: textOrNull(data.state) ?? 'asked',
      rule: textOrNull(data.rule),
      captain_limit_minor: num(data.captain_limit_minor),
    }));
  // Until the service says what became of it, it may have made the move: whenever it is pressed again, it is the same.
  keepKey(Number.POSITIVE_INFINITY);
  const first = await post();
  const last = !first.ok && first.offline ? await post() : first;
  if (last.ok || last.code !== null) keepKey(now() + MOVE_KEY_MS);
  return withReason(mcId, fy, last);
}

export async function decideMove(
  mcId: number,
  fy: number,
  move: string,
  decision: MoveDecision,
  note: string | null,
  confirm?: Confirmation,
) {
  const route = `budget/${fy}/moves/${encodeURIComponent(move)}/decide`;
  const post = postAfterOwnEdits(mcId, route, { decision, ...(note && { note }), confirm });
  const answer = await read(post, (data) => ({
    state: textOrNull(data.state) ?? (decision === 'apply' ? 'applied' : 'declined'),
  }));
  return withReason(mcId, fy, answer);
}

function isRate(entry: [string, unknown]): entry is [string, string] {
  const [currency, rate] = entry;
  return /^[A-Z]{3}$/.test(currency) && typeof rate === 'string' && /^\d+(\.\d+)?$/.test(rate) && /[1-9]/.test(rate);
}

export function rates(mcId: number, from: string, to: string): Promise<CallResult<RatesAnswer>> {
  return read(send(mcId, 'GET', `budget/rates?${new URLSearchParams({ from, to })}`), ({ latest, tables }) => {
    const days = Object.entries(record(tables)).flatMap(([day, row]) => {
      const sound = Object.entries(record(row)).filter(isRate);
      return hasDayShape(day) && sound.length > 0 ? [[day, Object.fromEntries(sound)] as const] : [];
    });
    return { latest: hasDayShape(latest) ? latest : null, tables: Object.fromEntries(days) };
  });
}

export function charters(mcId: number, fy: number) {
  return send(mcId, 'GET', `charters?fy=${fy}`);
}

/** A comment that names no line is taken to be on `usualLine`. */
export function commentsOf(sent: unknown, usualLine = ''): LineComment[] {
  return records(sent).flatMap(({ id, line, by, name, role, text, at }) => {
    if (typeof text !== 'string' || typeof at !== 'string') return [];
    const author = { by: textOrNull(by) ?? '', name: textOrNull(name), role: textOrNull(role) };
    return [{ id: textOrNull(id) ?? '', line: textOrNull(line) ?? usualLine, ...author, text, at }];
  });
}

export function threadRoute(fy: number, line: string): string {
  return `budget/${fy}/lines/${encodeURIComponent(line)}/comments`;
}

export function comments(mcId: number, fy: number, line: string) {
  return read(send(mcId, 'GET', threadRoute(fy, line)), (data) => ({
    line: textOrNull(data.line) ?? line,
    comments: commentsOf(data.comments),
  }));
}

export function comment(mcId: number, fy: number, line: string, text: string, commentUid: string) {
  return read(send(mcId, 'POST', threadRoute(fy, line), { text, comment_uid: commentUid }), (data) => {
    const thread = commentsOf(record(data.thread).comments);
    knownCommentCounts(mcId).set(line, thread.length);
    return { comment: commentsOf([data.comment])[0] ?? null, comments: thread, status: textOrNull(data.status) };
  });
}

export function copyCalendar(mcId: number, fy: number, fromFy: number) {
  return read(postAfterOwnEdits(mcId, `budget/${fy}/calendar/copy`, { from_fy: fromFy }), ({ periods, copied }) => ({
    copied: Array.isArray(periods) ? periods.length : (num(copied) ?? 0),
  }));
}
