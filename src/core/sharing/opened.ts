/**
 * A form holds a whole row, and others may change the row while it is open. So it sends what it was opened with beside
 * what it holds now, and only the difference is saved:
 *
 *     body = savedFrom({ companyUid, kind: 'rec.asset', object }, { opened, typed: body, now: stored });
 *
 * Give all three the same shape: that in which the row travels in the log, or the columns of a table that people type in.
 * Where no table holds them, `now` is `rowNow` (`outbox/overtaken.ts`). Where others changed the same field meanwhile,
 * theirs stands, and the person is told at once and in Sync. Call it in the transaction of the write. Pages use `sinceOpened`.
 * A prompt that holds one field of the row, or a few, saves it with `savedFields`.
 */
import { emit } from '#bridge/events';
import type { JsonRecord } from '#shared/values';
import { joinRows, type Row } from './join';
import { joinRulesOf } from './join-rules';
import { type LostChange, tellLost } from './lost-changes';
import { isTyped, joinRulesOf as joinRulesOfTable, withJson, withoutJson } from './typed-tables';

interface Thing extends Pick<LostChange, 'kind' | 'object'> {
  /** Null for a company that is not shared. */
  companyUid: string | null;
}

interface Versions {
  /** Left out by whoever saves the whole row. */
  opened: Row | undefined;
  typed: JsonRecord;
  /** None for a new row, or one that others have deleted. */
  now: Row | undefined;
}

export function savedFrom({ companyUid, kind, object }: Thing, { opened, typed, now }: Versions): JsonRecord {
  if (!companyUid || !opened || !now) return typed;
  const isInTable = isTyped(kind);
  const rules = isInTable ? joinRulesOfTable(kind) : joinRulesOf(kind);
  const [seen = null, mine = null, theirs = null] = [opened, typed, now].map((row) => withoutJson(row, rules));
  const { row, wished, lost } = joinRows({ seen, mine, theirs }, rules);
  const stored = (joined: Row) => (isInTable ? withJson(joined, rules) : joined);
  if (lost.length > 0) {
    tellLost({ companyUid, kind, object, stands: stored(row), wished: stored(wished) });
    emit('changeGaveWay', 'sync');
  }
  return stored(row) ?? typed;
}

/** As `savedFrom`, where `opened` and `typed` name only the fields that were typed in. The others stay as they are `now`. */
export function savedFields(thing: Thing, { opened, typed, now }: Versions): JsonRecord {
  return savedFrom(thing, { opened: opened && { ...now, ...opened }, typed: { ...now, ...typed }, now });
}
