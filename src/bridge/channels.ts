/**
 * Which channel each operation and event travels on. Both ends of the bridge read it here; pages
 * and features use names and never see a channel.
 */
import { CSH, FAMILY_CHANNELS, SCH, VCH } from './families';

/** The main table. A name is its own channel unless it is listed here or in a family. */
const CH = {
  // The event of the same name keeps the channel "vaultProgress".
  vaultProgress: 'vaultProgressGet',
};

const OPERATION_CHANNELS = new Map(Object.entries({ ...CH, ...FAMILY_CHANNELS }));

const EVENT_CHANNELS = new Map([
  ['vesselChanged', VCH.changed],
  ['seatsChanged', SCH.seatsChanged],
  ['cashCallsChanged', CSH.changed],
]);

export function operationChannel(name: string): string {
  return OPERATION_CHANNELS.get(name) ?? name;
}

export function eventChannel(name: string): string {
  return EVENT_CHANNELS.get(name) ?? name;
}

/** The operation that answers nothing, not even a failure. */
export const ONE_WAY = 'rendererLog';

/** Every listener of the bridge, with the events that it hears. */
export const LISTENERS = {
  onAiRecheckProgress: ['aiRecheckProgress'],
  onAskProgress: ['askProgress'],
  onBankAccessChanged: ['bankAccessChanged'],
  onBankBudget: ['bankBudget'],
  onBankCategorized: ['bankCategorized'],
  onBankIdentified: ['bankIdentified'],
  onBankLeaseChanged: ['bankLeaseChanged'],
  onBankNotLive: ['bankNotLive'],
  onBankSweepProgress: ['bankSweepProgress'],
  onBankSyncState: ['bankSyncState'],
  onBillsChanged: ['billsChanged'],
  onBudgetChanged: ['budgetChanged'],
  onCashChanged: ['cashChanged', 'cashCallsChanged'],
  onChangeGaveWay: ['changeGaveWay'],
  onCompanyCardChanged: ['companyCardChanged'],
  onCompanyRefreshChanged: ['companyRefreshChanged'],
  onComplianceChanged: ['complianceChanged'],
  onCounterpartiesChanged: ['counterpartiesChanged'],
  onDextImportProgress: ['dextImportProgress'],
  onDextWizardProgress: ['dextWizardProgress'],
  onDocChecked: ['docChecked'],
  onDocHostChanged: ['docHostChanged'],
  onFeaturesChanged: ['featuresChanged'],
  onFocusTransaction: ['focusTransaction'],
  onImportDone: ['importDone'],
  onImportFocus: ['importFocus'],
  onImportProgress: ['importProgress'],
  onInternalTransfersChanged: ['internalTransfersChanged'],
  onLanternwickPublishProgress: ['lanternwickPublishProgress'],
  /** What a company's figures add up: its bank lines, by how they are filed and documented, its bills and its cash. */
  onMoneyChanged: ['bankSyncState', 'bankCategorized', 'complianceChanged', 'billsChanged', 'cashChanged'],
  onNetworkEventsChanged: ['networkEventsChanged'],
  onNetworkSyncChanged: ['networkSyncChanged'],
  onNotesChanged: ['notesChanged'],
  onOperatorKeyringChanged: ['operatorKeyringChanged'],
  onPasskeyHandoff: ['passkeyHandoff'],
  onPaymentKeyWanted: ['paymentKeyWanted'],
  onPayreqsChanged: ['payreqsChanged'],
  onPersonalChanged: ['personalChanged'],
  onReaderState: ['readerState'],
  onReconcileChanged: ['reconcileChanged'],
  onReconcileStrictProgress: ['reconcileStrictProgress'],
  onReconcileSyncProgress: ['syncReconcileProgress'],
  onRecordsChanged: ['recordsChanged'],
  onRecordsWanted: ['recordsWanted'],
  onRestoreProgress: ['restoreProgress'],
  onSeatsChanged: ['seatsChanged'],
  onSessionChanged: ['sessionChanged'],
  onSigninHandoff: ['signinHandoff'],
  onSigninQr: ['signinQr'],
  onStepUpChanged: ['stepUpChanged'],
  onStepUpOpen: ['stepUpOpen'],
  onSyncAllProgress: ['syncAllProgress'],
  onSyncEvent: ['syncEvent'],
  onSyncLogChanged: ['syncLogChanged'],
  onUpdateRequired: ['updateRequired'],
  onVatProgress: ['vatProgress'],
  onVatUpdated: ['bankVatUpdated'],
  onVaultProgress: ['vaultProgress'],
  onVesselChanged: ['vesselChanged'],
} as const;
