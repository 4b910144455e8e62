/** What a person typed of a document while a colleague, or a reader, made the same generation of its reading. */
import { validate } from '#core/ai/reading/validate';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { getResult } from '#core/ai/results';
import { shaOfSubject } from '#core/ai/results/jobs';
import { log } from '#core/base/log';
import { setFigures } from '#core/documents/ingest/by-hand';
import { shownFigures } from '#core/documents/ingest/figures';
import { readingOfRow } from '#core/documents/rows';
import type { LogEntry } from '#core/network/entry';
import { type CompanyContext, ctxOf } from '#core/sharing/context';
import { differences, joinRows } from '#core/sharing/join';
import { joinRulesOf } from '#core/sharing/join-rules';
import type { LostChange } from '#core/sharing/lost-changes';
import { aiReadObject } from '#core/sharing/outbox/hooks';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { sql } from '#core/store/db';
import { errorText } from '#shared/errors';
import { type JsonRecord, numberOr, parseJson, record, recordOrNull, text } from '#shared/values';
import { joinFolded } from '../appliers/documents/readings';
import { docRowOf, keeperOf } from '../appliers/documents/rows';

type Sent = Pick<OutboxRow, 'body' | 'base'>;

function figuresIn(reading: unknown): JsonRecord {
  return shownFigures(validate(record(reading)));
}

/** What was typed here last, which may be later than what the entry took the place of. Null when only a reader was at work. */
function typedHere({ companyUid }: CompanyContext, { gen, subject, tv, out }: JsonRecord): JsonRecord | null {
  const stored = getResult(companyUid, 'read.doc', text(subject));
  const isLater = stored?.version === TYPED_VERSION && stored.gen > numberOr(gen, 0);
  if (isLater) return figuresIn(parseJson(stored.out));
  return tv === TYPED_VERSION ? figuresIn(out) : null;
}

/** Both sides have seen theirs now, so what was typed here after that generation is judged as made on it. */
function noteSeen({ companyUid }: CompanyContext, { subject, gen }: JsonRecord, theirs: JsonRecord): void {
  const next = aiReadObject(companyUid, 'read.doc', text(subject), numberOr(gen, 0) + 1);
  sql(
    `UPDATE entries_outbox INDEXED BY idx_entries_outbox_object SET base = ?
     WHERE company_uid = ? AND object = ?`,
  ).run(JSON.stringify(theirs), companyUid, next);
}

/**
 * The log keeps one reading of each generation. Where it has taken another's, the figures that were typed here go out
 * again as the next one: all of them over a reader's, and joined with a colleague's. So do a colleague's, where a reader has
 * been at work here several times before they were heard of.
 */
export function typeAgain(ctx: CompanyContext, { object, evt, body }: LogEntry): void {
  const sent = sql<Sent>(
    `SELECT body, base FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND evt IS NOT ?`,
  ).get(ctx.companyUid, object, evt);
  const [mine, theirs] = [record(parseJson(sent?.body)), record(parseJson(body))];
  const sha = shaOfSubject(text(mine.subject));
  const [isTypedHere, isTypedThere] = [mine, theirs].map(({ tv }) => tv === TYPED_VERSION);
  if (!sha || !(isTypedHere || isTypedThere)) return;
  const base = recordOrNull(parseJson(sent?.base));
  const seen = base ?? (isTypedHere ? {} : figuresIn(mine.out));
  const opened = isTypedThere ? seen : undefined;
  const figures = figuresIn(theirs.out);
  // Two devices that have folded the same papers tell the same of them, and would answer each other for ever.
  if (isTypedHere && differences(figuresIn(mine.out), figures).length === 0) return;
  const document = docRowOf(ctx, sha);
  const invoice = document ?? keeperOf(ctx, sha);
  if (!invoice) return;
  if (!document && !isTypedHere) {
    joinFolded(invoice, sha, seen, figures);
    noteSeen(ctx, mine, figures);
    return;
  }
  // What was typed here of a folded paper was typed of the invoice, which may say more by now.
  const typed = document ? (typedHere(ctx, mine) ?? figures) : figuresIn(readingOfRow(invoice));
  try {
    setFigures(invoice.id, { ...typed, opened }, figures);
    noteSeen(ctx, mine, figures);
  } catch (error) {
    log.warn(`[sync] document ${invoice.id}: the figures typed here were not joined — ${errorText(error, 200)}`);
  }
}

/** A document's figures as they stand, and as they would with a change that gave way to a colleague's. */
export function wishInFigures({ companyUid, kind, object, stands, wished: mine }: LostChange) {
  const ctx = ctxOf(companyUid);
  const document = docRowOf(ctx, object) ?? keeperOf(ctx, object);
  const now = document && figuresIn(readingOfRow(document));
  const { wished } = joinRows({ seen: stands, mine, theirs: now }, joinRulesOf(kind));
  return { document, now, wished, fields: differences(now, wished, joinRulesOf(kind)) };
}

/** False when there is nothing left to change. */
export function typeLostAgain(change: LostChange): boolean {
  const { document, wished, fields } = wishInFigures(change);
  if (!document || fields.length === 0) return false;
  return setFigures(document.id, wished) !== null;
}
