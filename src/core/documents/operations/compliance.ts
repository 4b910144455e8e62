/*
 * Exposes the documentation status of transactions, and the company's own counterparties, to the
 * bridge. Reads normalise their ids and go straight to the reports. Changes to an override or a
 * counterparty pass through `attachableBank`, and the counterparty changes also run inside
 * `changed` under the label `own funds`. A status from outside is checked against the known list
 * before it is stored.
 */
import type { Operations, Sender } from '#bridge/operations';
import type { BankId } from '#core/bank/records';
import { changed } from '#core/sharing/changed';
import { perCompany } from '#core/store/per-company';
import type { ComplianceStatus } from '#shared/bank-records';
import { clip } from '#shared/text';
import { idOf, isOneOf, text } from '#shared/values';
import { addOwnCounterparty, recomputeCompliance, removeOwnCounterparty, setComplianceOverride } from '../compliance';
import { listOwnCounterparties, type OwnCounterpartyEntry } from '../compliance/own-funds';
import {
  COMPLIANCE_STATUSES,
  type CompliancePeriod,
  complianceStatusByTransfer,
  complianceSummary,
  getTxnCompliance,
  primaryDocLabelByTransfer,
} from '../compliance/reports';
import { attachableBank } from '../rights';

/**
 * Takes `unknown` because the declared type of a bridge argument is not enforced at run time. The
 * check narrows it, so the return needs no cast.
 */
function knownStatus(status: unknown): ComplianceStatus {
  // The refused value is cut to 60 characters, so a long input cannot fill the message.
  if (!isOneOf(status, COMPLIANCE_STATUSES))
    throw new Error(`"${clip(text(status), 60)}" is not a documentation status.`);
  return status;
}

export const complianceOperations = {
  complianceGet: (_sender: Sender, id: number, transferId: BankId) => getTxnCompliance(idOf(id), text(transferId)),
  // The inner call is the imported function of the same name, not this entry. `period` may be left
  // out, and then both bounds are made from undefined.
  complianceSummary: (_sender: Sender, id: number, period?: CompliancePeriod) =>
    complianceSummary(idOf(id), { from: text(period?.from), to: text(period?.to) }),
  // An empty start is turned into null, so the report receives one form for "no start given".
  complianceSummaries: (_sender: Sender, id: number, from?: string | null) =>
    complianceStatusByTransfer(idOf(id), text(from) || null),
  complianceDocLabels: (_sender: Sender, id: number, from?: string | null) =>
    primaryDocLabelByTransfer(idOf(id), text(from) || null),
  // The order of the properties matters: they are evaluated from top to bottom, so the summary is
  // read after the recomputation. Swapped, it would describe the state before it.
  complianceRecompute: (_sender: Sender, id: number) => ({
    changed: recomputeCompliance(idOf(id)),
    summary: complianceSummary(idOf(id)),
  }),
  // A missing, null or empty status is passed as null without a check. Anything else must be a
  // known status, or the call throws before the override is set.
  complianceOverride: (_sender: Sender, id: number, transferId: BankId, status?: ComplianceStatus | null) =>
    setComplianceOverride(attachableBank(id), text(transferId), status ? knownStatus(status) : null),

  ownFundsList: perCompany((_sender: Sender, id: number) => listOwnCounterparties(idOf(id))),
  ownFundsAdd: perCompany((_sender: Sender, id: number, entry: OwnCounterpartyEntry) =>
    changed(idOf(id), 'own funds', () => addOwnCounterparty(attachableBank(id), entry ?? {})),
  ),
  ownFundsRemove: perCompany((_sender: Sender, id: number, entryId: number) =>
    changed(idOf(id), 'own funds', () => removeOwnCounterparty(attachableBank(id), idOf(entryId))),
  ),
} satisfies Operations;
