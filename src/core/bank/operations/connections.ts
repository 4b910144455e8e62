import type { Operations, Sender } from '#bridge/operations';
import { keysBeingFetched } from '#core/identity/provided-keys';
import { bankSetupInfo } from '#core/identity/provided-keys/banks';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { keysForConnectSheet } from '#core/sharing/pass/company-keys';
import { isDisconnected } from '#core/store/companies/disconnected';
import { loadConnectorSecrets } from '#core/store/secret-files';
import { idOf, numberOrNull, record, text } from '#shared/values';
import { bankEntityOverview, paymentSources } from '../entity';
import { addConnection, disconnectConnection } from '../entity/connections';
import type { CertificateOptions, ConnectorStatus } from '../records';
import { connectorStatus, generateBankCertificate, getCapabilities } from '../router';
import { holdersBank } from './cards';
import { offeredProfiles } from './profiles';

export interface ConnectorFacts extends ConnectorStatus {
  /** The bank's keys are being fetched. */
  checking?: true;
  /** The person disconnected it here, and no key arrives until they connect it again. */
  disconnected?: true;
  /** When the maker set the bank up, and whether that was at this person's own hand. */
  setupAt: string | null;
  setupByYou: boolean;
  /** The time of the consent given at Revolut, in milliseconds since the epoch. */
  authorisedAt: number | null;
}

async function connectorFacts(mcId: number): Promise<ConnectorFacts> {
  const status = await connectorStatus(mcId);
  const disconnected = !status.connected && isDisconnected(mcId);
  const checking = !status.configured && !disconnected && (keysForConnectSheet(mcId) || keysBeingFetched(mcId));
  const setup = status.setupByTolvik ? bankSetupInfo(mcId) : null;
  const authorisedAt = numberOrNull(record(loadConnectorSecrets(mcId)?.revolut).consentAt);
  return {
    ...status,
    ...(checking && { checking }),
    ...(disconnected && { disconnected }),
    setupAt: setup?.setAt ?? null,
    setupByYou: setup?.self ?? false,
    authorisedAt,
  };
}

function addBank(mcId: number, kind: string) {
  const added = addConnection(mcId, kind);
  if (added.ok) markKeyringDirtyLazy('roster');
  return added;
}

/** What a company's bank connections are and can do. */
export const bankConnectionOperations = {
  bankEntityOverview: (_sender: Sender, id: number) => bankEntityOverview(idOf(id)),
  paymentSources: (_sender: Sender, id: number) => paymentSources(idOf(id)),
  bankAddConnection: (_sender: Sender, id: number, kind: string) => addBank(idOf(id), text(kind)),
  bankDisconnectConnection: (_sender: Sender, id: number) => disconnectConnection(idOf(id)),
  bankCapabilities: (_sender: Sender, id: number) => getCapabilities(idOf(id)),
  bankConnectorStatus: (_sender: Sender, id: number) => connectorFacts(idOf(id)),
  bankProfiles: (_sender: Sender, id: number) => offeredProfiles(idOf(id)),
  bankGenerateCertificate: (_sender: Sender, id: number, options?: CertificateOptions) =>
    generateBankCertificate(holdersBank(id), options ?? {}),
} satisfies Operations;
