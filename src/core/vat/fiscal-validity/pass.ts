import { emit } from '#bridge/events';
import { attempt, backgroundAfter } from '#core/base/background';
import { recomputeComplianceInTurns } from '#core/documents/compliance';
import type { DocumentRow } from '#core/documents/rows';
import { entityMcIds } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { textSetting } from '#core/store/settings';
import { localDay } from '#shared/days';
import { parseJson, records, text } from '#shared/values';
import { recomputeClaimable } from '../assess';
import { companyOf } from '../company-identity';
import type { CompanyIdentity } from '../company-names';
import { fiscalDocOf } from '../stored-reading';
import { FISCAL_RULES_VERSION } from '../versions';
import { viesAnswer } from '../vies/answers';
import { assessFiscalInvoice, viesAnswerIn } from '.';
import { DAY_HAS_COME, DUE, remainingToCheck } from './due';
import type { KnownViesAnswer } from './record';

/** How the company was known when a managed client's documents were last judged. */
const judgedFor = (managedClientId: number) => textSetting(`fiscal_company:${managedClientId}`);

/**
 * This computer's, or that of the document's last check, on whichever it was made. This one may have asked long ago or never, and what
 * it finds would count on all others. A supplier who has left VIES since was in it when this invoice came.
 */
function viesAnswerFor({ fiscal_checks, issue_date }: DocumentRow, vatId: string): KnownViesAnswer | null {
  const [own, told] = [viesAnswer(vatId), viesAnswerIn(records(parseJson(fiscal_checks)), vatId)];
  if (told?.valid && text(told.checkedAt) >= text(issue_date)) return told;
  return own && own.checkedAt.slice(0, 10) >= text(told?.checkedAt) ? own : told;
}

/**
 * A row that comes out as before stays untouched, or every device would share it anew. Otherwise its VAT is marked as out of date:
 * a run judges the papers of earlier returns again only where they are.
 */
function judge(row: DocumentRow, company: CompanyIdentity): void {
  const isRead = Boolean(row.vision_parsed_at) || row.document_type === 'photo';
  const context = { read: isRead, company, viesOf: (vatId: string) => viesAnswerFor(row, vatId) };
  const { verdict, flags, checks, rulesVersion } = assessFiscalInvoice(fiscalDocOf(row), context);
  const found = JSON.stringify(checks);
  if (row.fiscal_checked_at && row.fiscal_rules_version === rulesVersion && row.fiscal_checks === found) return;
  sql(`
    UPDATE parsed_invoices SET fiscal_valid = ?, fiscal_confidence = NULL, fiscal_flags = ?, fiscal_verdict = ?,
      fiscal_checks = ?, fiscal_rules_version = ?, fiscal_checked_at = CURRENT_TIMESTAMP, vat_claim_computed_at = NULL
    WHERE id = ?
  `).run(Number(verdict === 'valid'), JSON.stringify(flags), verdict, found, rulesVersion, row.id);
}

/**
 * Judges every document of one managed client that is due, in one transaction. All of them are when the company's names or
 * VAT numbers have changed: they tell whom a document is addressed to, and are often learnt after the first were judged.
 */
export async function ensureFiscalCheck(managedClientId: number): Promise<{ checked: number; remaining: number }> {
  const company = companyOf(managedClientId);
  const [before, now] = [judgedFor(managedClientId).get(), JSON.stringify(company)];
  // Earlier versions noted nothing, and knew a company by one number.
  const isNewlyKnown = before ? before !== now : company.vatIds.length > 1;
  const standing = isNewlyKnown ? null : FISCAL_RULES_VERSION;
  // The inner query finds them in an index; the rows of all the others are long, and stay unread.
  const due = sql<DocumentRow>(`
    SELECT * FROM parsed_invoices WHERE id IN (
      SELECT id FROM parsed_invoices WHERE ${DUE} UNION ALL SELECT id FROM parsed_invoices WHERE ${DAY_HAS_COME}
    )
  `).all(managedClientId, standing, managedClientId, localDay());
  const total = due.length;
  if (total > 0) emit('vatProgress', { managedClientId, phase: 'checking', current: 0, total, remaining: total });
  transaction(() => {
    for (const row of due) judge(row, company);
    if (before !== now) judgedFor(managedClientId).set(now);
  });
  if (total === 0) return { checked: 0, remaining: 0 };
  emit('vatProgress', { managedClientId, phase: 'checking', current: total, total, remaining: 0 });

  // On a later turn, so that a caller who assesses next is the one who learns what changed.
  backgroundAfter(0, '[vat] compliance', async () => {
    // A document whose VAT is deducted counts for its payment.
    await attempt('[vat] claimable VAT', () => recomputeClaimable(managedClientId));
    for (const bank of entityMcIds(managedClientId)) await recomputeComplianceInTurns(bank);
  });
  return { checked: total, remaining: remainingToCheck(managedClientId) };
}
