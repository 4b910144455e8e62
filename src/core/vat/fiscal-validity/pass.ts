import { emit } from '#bridge/events';
import { backgroundAfter } from '#core/base/background';
import { recomputeComplianceInTurns } from '#core/documents/compliance';
import type { DocumentRow } from '#core/documents/rows';
import { sql, transaction } from '#core/store/db';
import { recomputeClaimable } from '../assess';
import { companyOf } from '../company-identity';
import type { CompanyIdentity } from '../company-names';
import { fiscalDocOf } from '../stored-reading';
import { FISCAL_RULES_VERSION } from '../versions';
import { viesAnswer } from '../vies/answers';
import { assessFiscalInvoice } from '.';
import { DUE, remainingToCheck } from './due';

function judge(row: DocumentRow, company: CompanyIdentity): void {
  const context = { read: Boolean(row.vision_parsed_at), company, viesOf: viesAnswer };
  const { verdict, flags, checks, rulesVersion } = assessFiscalInvoice(fiscalDocOf(row), context);
  sql(`
    UPDATE parsed_invoices SET fiscal_valid = ?, fiscal_confidence = NULL, fiscal_flags = ?, fiscal_verdict = ?,
      fiscal_checks = ?, fiscal_rules_version = ?, fiscal_checked_at = CURRENT_TIMESTAMP
    WHERE id = ?
  `).run(Number(verdict === 'valid'), JSON.stringify(flags), verdict, JSON.stringify(checks), rulesVersion, row.id);
}

/** Judges every document of one managed client that is due, in one transaction. */
export async function ensureFiscalCheck(managedClientId: number): Promise<{ checked: number; remaining: number }> {
  const due = sql<DocumentRow>(`SELECT * FROM parsed_invoices WHERE ${DUE}`).all(managedClientId, FISCAL_RULES_VERSION);
  const total = due.length;
  if (total === 0) return { checked: 0, remaining: 0 };

  emit('vatProgress', { managedClientId, phase: 'checking', current: 0, total, remaining: total });
  const company = companyOf(managedClientId);
  transaction(() => {
    for (const row of due) judge(row, company);
  });
  emit('vatProgress', { managedClientId, phase: 'checking', current: total, total, remaining: 0 });

  // On a later turn, so that a caller who assesses next is the one who learns what changed.
  backgroundAfter(0, '[vat] claimable VAT', () => recomputeClaimable(managedClientId));
  backgroundAfter(0, '[vat] compliance', () => recomputeComplianceInTurns(managedClientId));
  return { checked: total, remaining: remainingToCheck(managedClientId) };
}
