import { placeholders, sql } from '#core/store/db';

export interface EndingPaper {
  /** Its name, or else its type. */
  name: string;
  docType: string | null;
  expiresOn: string;
}

/**
 * The companies' papers that end in the period, the earliest first. One that was renewed is left out: a paper of the
 * same type and name ends later. Papers without a name cannot be told apart, so each of them counts.
 */
export function endingPapers(
  mcIds: readonly number[],
  { from = '', to, atMost }: { from?: string; to: string; atMost: number },
): EndingPaper[] {
  const scope = `managed_client_id IN (${placeholders(mcIds)})`;
  return sql<EndingPaper>(`
    SELECT coalesce(nullif(name, ''), doc_type, '') AS name, doc_type AS docType, substr(expiry_date, 1, 10) AS expiresOn
    FROM company_documents AS paper
    WHERE ${scope} AND expiry_date <> '' AND substr(expiry_date, 1, 10) BETWEEN ? AND ? AND NOT EXISTS (
      SELECT 1 FROM company_documents AS renewal
      WHERE renewal.${scope} AND renewal.doc_type IS paper.doc_type AND renewal.name = nullif(paper.name, '')
        AND renewal.expiry_date > paper.expiry_date
    )
    ORDER BY expiry_date, paper.rowid LIMIT ?
  `).all(...mcIds, from, to, ...mcIds, atMost);
}
