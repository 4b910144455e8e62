import type { Operations, Sender } from '#bridge/operations';
import { changed } from '#core/app/changed';
import { perCompany } from '#core/app/per-company';
import type { BankId } from '#core/bank/records';
import type { ComplianceStatus } from '#shared/bank-records';
import { isOneOf, text } from '#shared/values';
import { recomputeCompliance, setComplianceOverride } from '../compliance';
import {
  addOwnCounterparty,
  listOwnCounterparties,
  type OwnCounterpartyEntry,
  removeOwnCounterparty,
} from '../compliance/own-funds';
import {
  COMPLIANCE_STATUSES,
  type CompliancePeriod,
  complianceStatusByTransfer,
  complianceSummary,
  getTxnCompliance,
  primaryDocLabelByTransfer,
} from '../compliance/reports';

function knownStatus(status: unknown): ComplianceStatus {
  if (!isOneOf(status, COMPLIANCE_STATUSES)) throw new Error(`"${text(status)}" is not a documentation status.`);
  return status;
}

export const complianceOperations = {
  complianceGet: (_sender: Sender, id: number, transferId: BankId) => getTxnCompliance(Number(id), text(transferId)),
  complianceSummary: (_sender: Sender, id: number, period?: CompliancePeriod) =>
    complianceSummary(Number(id), { from: text(period?.from), to: text(period?.to) }),
  complianceSummaries: (_sender: Sender, id: number) => complianceStatusByTransfer(Number(id)),
  complianceDocLabels: (_sender: Sender, id: number) => primaryDocLabelByTransfer(Number(id)),
  complianceRecompute: (_sender: Sender, id: number) => ({
    changed: recomputeCompliance(Number(id)),
    summary: complianceSummary(Number(id)),
  }),
  complianceOverride: (_sender: Sender, id: number, transferId: BankId, status?: ComplianceStatus | null) =>
    setComplianceOverride(Number(id), text(transferId), status ? knownStatus(status) : null),

  ownFundsList: perCompany((_sender: Sender, id: number) => listOwnCounterparties(id)),
  ownFundsAdd: perCompany((_sender: Sender, id: number, entry: OwnCounterpartyEntry) =>
    changed(id, 'own funds', () => addOwnCounterparty(id, entry ?? {})),
  ),
  ownFundsRemove: perCompany((_sender: Sender, id: number, entryId: number) =>
    changed(id, 'own funds', () => removeOwnCounterparty(id, Number(entryId))),
  ),
} satisfies Operations;
