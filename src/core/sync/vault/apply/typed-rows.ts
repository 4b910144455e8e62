/** Joins rows of the tables that people type in. They come as they travel, with their JSON columns as text. */
import { columnsThatOutrank } from '#core/company/profile/facts';
import { differences, type JoinedRow, joinRows, type LostField, type Row, type Versions } from '#core/sharing/join';
import { joinRulesOf, withJson, withoutJson } from '#core/sharing/typed-tables';
import { stableStringify } from '#shared/stable-json';
import { type JsonRecord, numberOr, record, text } from '#shared/values';
import { rowHash } from '../parts';
import { agreedRow, type Shadow } from '../shadow';

/** What outranks typing on one device outranks it on the others too: a paper's fact stands, whichever came first. */
function withoutOutranked({ seen, mine, theirs }: Versions): Versions {
  const [agreed, ours, others] = [seen, mine, theirs].map((row) => record(row?.sources));
  const columns = columnsThatOutrank(record(ours), record(others)).filter(
    (column) => stableStringify(agreed?.[column]) !== stableStringify(ours?.[column]),
  );
  if (columns.length === 0) return { seen, mine, theirs };
  const asAgreed = (row: Row | undefined) => Object.fromEntries(columns.map((column) => [column, row?.[column]]));
  return { seen, mine, theirs: { ...theirs, ...asAgreed(seen), sources: { ...others, ...asAgreed(agreed) } } };
}

/** A joined row is as new as the newer of the two, so that older versions of the app take it. */
function asNewAs(row: JsonRecord, mine: JsonRecord, theirs: JsonRecord): JsonRecord {
  return {
    ...row,
    ...('updated_at' in row && { updated_at: [mine, theirs].map((each) => text(each.updated_at)).sort()[1] }),
    ...('rev' in row && { rev: Math.max(numberOr(mine.rev, 0), numberOr(theirs.rev, 0)) + 1 }),
  };
}

export function joinTyped(table: string, versions: Versions): JoinedRow {
  const rules = joinRulesOf(table);
  const { seen, mine, theirs } = versions;
  const sides = { seen: withoutJson(seen, rules), mine: withoutJson(mine, rules), theirs: withoutJson(theirs, rules) };
  const { row, wished, lost } = joinRows(table === 'company_profile' ? withoutOutranked(sides) : sides, rules);
  const isNew = row && mine && theirs && row !== sides.theirs;
  return { row: withJson(isNew ? asNewAs(row, mine, theirs) : row, rules), wished: withJson(wished, rules), lost };
}

/** What would change if `wished` took the place of `stands`. */
export function typedDifferences(table: string, stands: Row, wished: Row): LostField[] {
  const rules = joinRulesOf(table);
  return differences(withoutJson(stands, rules), withoutJson(wished, rules), rules);
}

/** Whether the row differs from the agreed one. A row that was merely saved again does not. */
export function hasChanged(table: string, row: JsonRecord, shadow: Shadow | null): boolean {
  if (rowHash(row) === shadow?.hash) return false;
  const agreed = agreedRow(shadow);
  return agreed === null || typedDifferences(table, agreed, row).length > 0;
}
