/**
 * What each operation asks of the person who calls it. `src/bridge/rights.test.ts` fails for one that is not listed here, and
 * for one that does not ask what is stated.
 */
import type { NeededAbility } from '#shared/abilities';

/**
 * Cuts at any run of white space, so the lists below can be wrapped and indented freely. A list in
 * backquotes opens with a line break, and without the trim its first name would be an empty one.
 * Commas don't separate and would stay in the name, and a blank list gives one empty name, not
 * none. This has to stand above the lists, which call it while the module loads. Each name in
 * `ASK_FOR_MORE` stands under an ability in `BY_ABILITY` as well, so a renamed operation has to be
 * changed in both.
 */
const words = (names: string) => names.trim().split(/\s+/);

/** Refused to a member without the ability, and not to one who has no other. */
export const BY_ABILITY: Partial<Record<NeededAbility, string[]>> = {
  'docs.add': words(`
    accountProfileSuggest aiRecheckEstimate aiRecheckRun bankCategorize bankFetchTransferDocuments
    bankFetchUndocumentedDocuments bankSetCategory bankSweepRun chainResolve chainVerifyRun claudeClearKey claudeSetKey
    companyCardDocAdd companyCardDocRemove companyDocumentAdd companyDocumentRemove companyProfileEnrich
    companyProfileFromRegistry companyProfileSeedHolder companyProfileSetField counterpartiesRun dextImportStart dextPreview
    docCheckRun docLinksCreate docLinksRemove docLinksSetAllocation docLinksSetRole docLinksSupersede docPublishNow
    importAttach importAuto importCommit importCursor importDecide importDetach importDiscard importDropReceipts importFetch
    importFillIn importFilePreview importFolder importFolderLeft importHeldPreview importLine importReadFiles importSearch
    importSendReceipts inboxFolderLeft inboxFolderSettle importStart importSummary importUndo importUnpaidToPay
    invoiceDelete invoiceLink invoiceSeparate invoiceSetFigures invoiceUnlink linksAttachLocal linksLinkInvoice notesAdd
    notesDelete notesEdit ownFundsAdd ownFundsRemove readerCompanySet readerSet reconcileAuto reconcileResolve
    reconcileStrictReset reconcileStrictRun recordsDelete recordsSave rereadAll rereadRun statementsIssue syncReconcilePull
    syncReconcileRun taxesAccountantSet taxesSetHomeCountry updateManagedClient vatDocOverrideSet vatProfileSave
    vatRecompute vatRunFreeze vatSupplierRuleSet vatTxnTypeSet vesselAddPaper vesselAddPhoto`),
  'payments.execute': words('billPay paymentExecute'),
  'payments.draft': words('beneficiariesAdd beneficiariesRemove paymentAskOwner paymentCancel paymentRecordApproval'),
  'payments.request': words('payreqCreate'),
  'receipts.add': words('billAddFiles billToRecords invoiceAdd invoiceParse invoiceStoreTyped provPhoto'),
  'bank.hold': words(`
    bankAddConnection bankCardAvailableCurrencies bankCardBlock bankCardChallengeStart bankCardDetails
    bankCardLinkAccounts bankCardLinkedAccounts bankCardPin bankCardPinChange bankCardSetDefaultAccount bankCardStatus
    bankCardUnblock bankCardUnlinkAccount bankConnectorAuthorize bankConnectorConfigure bankConnectorForget
    bankCredentialsClear bankDisconnectConnection bankGenerateCertificate bankLeaseTakeover bankLoginRemove bankLogout
    bankOpenLogin bankRevolutClientId bankRevolutConnect bankRevolutCopy bankRevolutOpened bankRevolutPrepare
    bankRevolutReset bankRevolutStart bankUseProfile`),
  'people.admin': words('accountProfileSet companyCardDismiss companyCardResolve vesselSaveTyped'),
  'payroll.run': words(`
    crewCertificateDecide crewCertificateRemove crewCertificateSave crewCertificateScan crewInvite
    payrollContractExtract payrollContractRemove payrollContractSave payrollEmployeeRemove payrollEmployeeSave
    payrollItemRemove payrollItemSave payrollPayslipDropRest payrollPayslipIssue payrollPayslipOweRest
    payrollProviderRemove payrollProviderSave payrollRunApprove payrollRunCompute payrollSettlementDropRest
    payrollSettlementIssue payrollSettlementOweRest payrollVerifyPack`),
  'payroll.read': words('payrollPayslipOpen payrollPayslipPayDraft payrollSettlementOpen payrollSettlementPayDraft'),
  'crew.read': words('crewCertificateOpen'),
  'txn.read': words(`
    budget2AdvanceCosts exportCompanyStatement exportHistory periodCloseBundle statementsReveal taxesPrepareBundle`),
  'docs.read': words('companyCardDocOpen linksRevealFolder'),
  'budget.read': words(`
    b0250Dept b0250Facts b0250Series b0250Thread budget2Charters budget2Comment budget2CommentCounts budget2Comments
    budget2Migrate budget2Plan budget2Report budget2SeedStart provCharter provLineOrders provTrips`),
  'budget.edit': words(`
    b0250AddLine b0250CancelPeriod b0250CopyCalendar b0250Pattern b0250SavePeriod b0250Seasons b0250SetLock b0250SetMonth
    b0250SetPins b0250SetTotal b0250SetYear b0250Shape budget2AddLine budget2ChargeAdvance budget2DecideMove budget2Match
    budget2Move budget2Note budget2Propose budget2Revise budget2SaveLine budget2SavePhasing budget2SaveUse budget2Seed
    budgetSavePlan cashAtmRecord`),
  'budget.approve': words('budget2Approve budget2Changes'),
  'prov.request': words(`
    provAddSupplier provApprove provCounts provDiscardDraft provHome provItems provOrder provOrders provSaveDraft
    provShare provStep provStock provSubmit provSuggest provSuppliers`),
  'prov.receive': words('provReceive'),
  'prov.manage': words('provCountApprove provItemSave provPlaceSave provSupplierSave'),
  'apa.close': words('provApaStep'),
};

/** Those of the above that ask for a further ability. */
export const ASK_FOR_MORE = words(`
  accountProfileSuggest b0250Facts b0250Thread billPay budget2AdvanceCosts crewInvite paymentExecute provPhoto
  statementsIssue syncReconcileRun`);

/** The network service decides each of these, by the role that it knows. Most change nothing here unless it agrees. */
export const BY_SERVICE = words(`
  approvalDecide bankAccessDecline bankAccessSend bankIdentifyAttach billAct budget2Movements cashBankLine
  cashBoxClose cashBoxCreate cashBoxKeeper cashBoxRename cashcallCancel cashcallDraft cashcallSend cashCountAdd
  cashExchange cashMoveAdd cashMoveDecide cashMoveVoid cashRules companiesOpen department inboxDecide invCancel
  invCreate invPayment invSend invTopup p3AskQuotes p3Export p3Lock p3MarkDone p3ReportSend p3SetApply p3SetSave
  payDirectoryPublish payreqCancel payreqCompanyQr payreqSetLimit peopleCall provFromPrefs provImportRun provMarkSent
  provPrefs provPrefsSave provQuoteChoose provQuotesAsk reserve toPayAsk toPayDecide toPayLink toPayPay
  verificationsCall`);

/** The person's own sign-in, keys and account. */
export const OWN = words(`
  passkeyAdd passkeyCancel passkeyCaps passkeyList passkeyRemove passkeyReopen passkeySignIn passkeyStepUp
  paymentKeyRemove paymentKeySetUp paymentKeyStatus personalCall personalState sessionDeviceGroup sessionJoin
  sessionJoinOffer sessionOfflineRoute sessionResend sessionSignOut sessionSignOutDevice sessionStart sessionStatus
  sessionVerify signinMethods signinMethodsOffered signinMethodsOpen signinOptions signinProvider signinProviderCancel
  signinProviderReopen signinQrStart signinQrStop signupStart signupVerify stepUpStatus stepUpSubmit`);

/** The row, file or login that each is about tells whose it is, and the role is asked for then. */
export const BY_ROW = words(`
  aiForce askChoose bankCardChallengeConfirm bankCardChallengeSendOtp bankCredsMove bankLoginProgrammatic
  bankLoginSavedFinish bankLoginSavedStart bankLoginSaveRetry companyCardEdit companyCardLogo companyProfilePush
  complianceOverride copyPassword deleteAccount dextApply dextScan linksRemove setCredential syncLogDrop
  syncLogDropAll syncLogRetry syncLostAgain syncLostDrop`);

/** What concerns this Mac, and brings up to date what it keeps. Anybody who works on it may. */
export const OF_THIS_MAC = words(`
  aboutCheckUpdates addAccount addManagedClient aiCheck aiRecheckStop annotationsSyncNow archiveConfigSet archiveFlush
  bankAccessWatch bankAddDiscard bankAddFirst bankBudgetResume bankLoginSavedCancel bankPingSession bankSyncHistory
  cashProbe claudeVerifyKey companiesRefresh companyCardRefresh companyProfilePull companyRefresh complianceRecompute
  copySecret counterpartyEnrich counterpartyResolveRow deleteManagedClient dextCancel docHostConfigSet docHostFlush
  docIntegrityVerify importOpenWindow importShowRecords importsOnlyHere inboxFolderCount internalTransfersRun
  issuedInvoicesFetch lanternwickPublishConfigSet lanternwickPublishRotateFrom lanternwickPublishRun logsOpenFolder
  networkEventsMarkRead networkSyncNow openExternal operatorKeyringEnable operatorKeyringPublish
  operatorKeyringSetPassphrase paymentReadBanks paymentRefreshAtBank paymentResendOtp rendererLog rereadStop setSettings
  syncAllNow syncLogNow syncLogPrefer syncNow syncReconcileConfigSet syncRestoreMachine uploadsPoll vatRunPrepare vaultFocus
  verificationOpen vesselRefresh walletSetLayout`);

/** They answer what the person may see, as `src/bridge/roles.test.ts` holds them to. */
export const READS = words(`
  aboutInfo aboutReport accountAccessList accountProfileGet accountProfilesAll accounts aiOnceStatus aiStatus approvalsList
  archiveStatus askChat askQuery askTxnDetail askWelcome b0250MovementsOf b0250People b0250Periods badges bankAccounts
  bankAccountTransactions bankAddTargets bankAllTransactions bankCacheStaleness bankCapabilities bankCardBalance bankCards
  bankCardTransactions bankCombinedTransactions bankConnectorStatus bankCounterpartyHistory bankCredentialsStatus
  bankCredsMoveOffer bankDownloadAttachment bankEntityOverview bankFundingInstructions bankHolderIdentity bankIdentifyOffer
  bankIsLoggedIn bankLeaseStatus bankLoginSavedStatus bankLoginsList bankOwnershipState bankProfile bankProfiles
  bankRelayGet bankRequestsToSpare bankRevolutClipboard bankSessionInfo bankStoredAccounts bankStoredCards bankStoredDays
  bankStoredTransactions bankSweepCount bankSyncState bankTransactionDetail bankTransactions bankTransferAttachments
  bankUndocumentedCount bankWalletStats beneficiariesList billCautions billDocument billGet billPeople billPickFiles
  billsList billsMailAddress budget2BillBudget budget2Market budget2State budgetGetPlan budgetReport budgetSuggest cash
  cashAtm cashAtmPick cashBook cashBookPdf cashcalls cashCounts cashFleet cashLinkedLines cashMoves cashSeat cashSwitches
  chainQueue claudeStatus companyCardGet companyProfileGet companyRefreshStatus companyRegisterDiff companyRulesGet
  companyScope complianceDocLabels complianceGet complianceSummaries complianceSummary copilotQuery counterpartiesList
  counterpartyFor crewOverview crewProfile crewRenewals dashboardSummary dextImportStatus docHostStateOf docHostStatus
  docIntegrityStatus docLinksForTransfer docPreview docPreviewPath docQrSvg featureFlags getSettings importChooseDoc
  importChooseFile importChooseFolder importCompanies importRead importSessions inbox inboxReveal internalTransferFor
  internalTransferStats invEdit invNewData invoiceBriefs invoiceFindCandidates invoiceFolded invoiceGet invoiceList
  invoiceNewestBriefs invoiceOpenInQuickLook invoicePaidCopy invoiceVatSummary invPdf invRead invReadLast invShow
  invTopupData issuerGet isYetToArrive lanternwickPublishStatus linksList linksOpen linksOpenBankAttachment
  linksSearchInvoices listAccounts listInvoices listManagedClients networkEvents networkLedgerState networkStatus
  notesCounts notesList operatorKeyringQr operatorKeyringStatus overviewNeeds overviewSummary ownFundsList p3Fleet
  p3LockKnown p3Maint p3PickPhotos p3Priced p3Report p3ReportFile p3SetPreview payDirectoryResolve payDirectoryStatus
  paymentBeneficiaryLookup paymentDraftFromInvoice paymentEarlier paymentHasDecider paymentInternalRecipientLookup
  paymentList paymentPickDocument paymentProblem paymentQuote paymentRoom paymentSources paymentUnreadBanks
  payreqAttachables payreqCan payreqDocument payreqGet payreqsList payreqTargets payrollContractsList payrollEmployeesList
  payrollItemsList payrollPreview payrollProvidersList payrollRulePacks payrollRunsList peopleMatrix provBillOrder
  provCashOrders provCount provCounterparties provExpected provImportPick provOrderBills provPeople provPlaces provState
  provSwitches provWaiting qrSvg readerState reconcileQueue reconcileStrictStatus recordsList recordsListAll rereadReport
  rereadReportCsv rereadStatus roleHomeFacts rules seatsState statementsAccounts statementsIssued syncAllStatus
  syncLogStatus syncOverview syncReconcileDedupePreview syncReconcileStatus syncStatus taxesAccountantGet taxesBuildPack
  todayDigest toPayBill toPayIncoming toPayLastView toPayOrders toPaySummary toPaySwitches toPayView uploadsList
  vatDetermination vatLineAnswers vatProfileGet vatRunExport vatRunGet vatRuns vatStandardRates vatSuggest vatViesCheck
  vaultProgress vesselDay vesselPhoto vesselProfile vesselTrack vesselWhereAt walletGetLayout`);
