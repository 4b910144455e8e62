/**
 * The eight families whose channel strings are fixed. Each has a table of channels and a table
 * that gives each of its operations one of them. They are served like any other operation: by
 * name, from a feature's table.
 */

/** To Pay. */
const TCH = {
  view: 'r0250:topay:view',
  bill: 'r0250:topay:bill',
  decide: 'r0250:topay:decide',
  pay: 'r0250:topay:pay',
  ask: 'r0250:topay:ask',
  link: 'r0250:topay:link',
  orders: 'r0250:topay:orders',
  incoming: 'r0250:topay:incoming',
};

/**
 * Each entry pairs the name a page calls with a string from `TCH`: `toPayView` reads `TCH.view`,
 * so the table holds 'r0250:topay:view'. The keys are spread into `FAMILY_CHANNELS`, so a key
 * renamed here changes the name under which the channel is found, while the string stays as it
 * was.
 */
const toPay0250Bridge = {
  toPayView: TCH.view,
  toPayBill: TCH.bill,
  toPayDecide: TCH.decide,
  toPayPay: TCH.pay,
  toPayAsk: TCH.ask,
  toPayLink: TCH.link,
  toPayOrders: TCH.orders,
  toPayIncoming: TCH.incoming,
};

/** The vessel. */
export const VCH = {
  profile: 'vessel:profile',
  photo: 'vessel:photo',
  addPhoto: 'vessel:addPhoto',
  addPaper: 'vessel:addPaper',
  saveTyped: 'vessel:saveTyped',
  track: 'vessel:track',
  refresh: 'vessel:refresh',
  day: 'vessel:day',
  whereAt: 'vessel:whereAt',
  changed: 'event:vesselChanged',
};

/**
 * `VCH.changed` has no entry, because it carries an event to the pages and is not an operation
 * that a page calls. Adding it would put an event's channel among the operations in
 * `FAMILY_CHANNELS`. A new vessel operation needs a line in both tables.
 */
const vesselBridge = {
  vesselProfile: VCH.profile,
  vesselPhoto: VCH.photo,
  vesselAddPhoto: VCH.addPhoto,
  vesselAddPaper: VCH.addPaper,
  vesselSaveTyped: VCH.saveTyped,
  vesselTrack: VCH.track,
  vesselRefresh: VCH.refresh,
  vesselDay: VCH.day,
  vesselWhereAt: VCH.whereAt,
};

/** Seats, the approvals inbox, rules and the payment key. */
export const SCH = {
  seatsState: 'r0250:seatsState',
  badges: 'r0250:badges',
  seatsChanged: 'r0250:seatsChanged',
  inbox: 'r0250:inbox',
  inboxDecide: 'r0250:inboxDecide',
  rules: 'r0250:rules',
  cashRules: 'r0250:cashRules',
  reserve: 'r0250:reserve',
  accounts: 'r0250:accounts',
  peopleMatrix: 'r0250:peopleMatrix',
  department: 'r0250:department',
  paymentKeyStatus: 'r0250:paymentKeyStatus',
  paymentKeySetUp: 'r0250:paymentKeySetUp',
  paymentKeyRemove: 'r0250:paymentKeyRemove',
};

/**
 * `SCH.seatsChanged` stays out, as it names a change and not a call. These operations carry no
 * family prefix: `rules`, `inbox` and `accounts` are plain words, and all families are spread into
 * one record. If another family used the same key, the table spread later would replace this
 * channel without an error, so look through the other tables before adding a short name.
 */
const r0250Bridge = {
  seatsState: SCH.seatsState,
  badges: SCH.badges,
  inbox: SCH.inbox,
  inboxDecide: SCH.inboxDecide,
  rules: SCH.rules,
  cashRules: SCH.cashRules,
  reserve: SCH.reserve,
  accounts: SCH.accounts,
  peopleMatrix: SCH.peopleMatrix,
  department: SCH.department,
  paymentKeyStatus: SCH.paymentKeyStatus,
  paymentKeySetUp: SCH.paymentKeySetUp,
  paymentKeyRemove: SCH.paymentKeyRemove,
};

/** Sales invoices. */
const ICH = {
  read: 'inv:read',
  show: 'inv:show',
  newData: 'inv:newData',
  create: 'inv:create',
  send: 'inv:send',
  payment: 'inv:payment',
  cancel: 'inv:cancel',
  pdf: 'inv:pdf',
  edit: 'inv:edit',
  topupData: 'inv:topupData',
  topup: 'inv:topup',
};

/**
 * The operation's name is `inv` and the member's name with a capital, but the string keeps the
 * member's own spelling: `invTopupData` gives 'inv:topupData'. Nothing computes one from the
 * other, so both sides are written out and must be changed by hand.
 */
const invoicesBridge = {
  invRead: ICH.read,
  invShow: ICH.show,
  invNewData: ICH.newData,
  invCreate: ICH.create,
  invSend: ICH.send,
  invPayment: ICH.payment,
  invCancel: ICH.cancel,
  invPdf: ICH.pdf,
  invEdit: ICH.edit,
  invTopupData: ICH.topupData,
  invTopup: ICH.topup,
};

/** Budget lines, periods and the calendar. */
const BCH = {
  series: 'r0250b:series',
  dept: 'r0250b:dept',
  movementsOf: 'r0250b:movementsOf',
  setYear: 'r0250b:setYear',
  setMonth: 'r0250b:setMonth',
  setLock: 'r0250b:setLock',
  setPins: 'r0250b:setPins',
  setTotal: 'r0250b:setTotal',
  addLine: 'r0250b:addLine',
  periods: 'r0250b:periods',
  savePeriod: 'r0250b:savePeriod',
  cancelPeriod: 'r0250b:cancelPeriod',
  shape: 'r0250b:shape',
  seasons: 'r0250b:seasons',
  pattern: 'r0250b:pattern',
  copyCalendar: 'r0250b:copyCalendar',
  thread: 'r0250b:thread',
  facts: 'r0250b:facts',
  people: 'r0250b:people',
};

/**
 * The strings begin with 'r0250b:', and the letter b keeps them apart from the 'r0250:' strings of
 * the seats, To Pay and cash. The keys begin with `b0250` for the same reason: `b0250People` and
 * `provPeople` can then stand side by side in the merged record, though both tables of channels
 * have a member `people`.
 */
const budget0250Bridge = {
  b0250Series: BCH.series,
  b0250Dept: BCH.dept,
  b0250MovementsOf: BCH.movementsOf,
  b0250SetYear: BCH.setYear,
  b0250SetMonth: BCH.setMonth,
  b0250SetLock: BCH.setLock,
  b0250SetPins: BCH.setPins,
  b0250SetTotal: BCH.setTotal,
  b0250AddLine: BCH.addLine,
  b0250Periods: BCH.periods,
  b0250SavePeriod: BCH.savePeriod,
  b0250CancelPeriod: BCH.cancelPeriod,
  b0250Shape: BCH.shape,
  b0250Seasons: BCH.seasons,
  b0250Pattern: BCH.pattern,
  b0250CopyCalendar: BCH.copyCalendar,
  b0250Thread: BCH.thread,
  b0250Facts: BCH.facts,
  b0250People: BCH.people,
};

/** Cash calls and ATM records. */
export const CSH = {
  cash: 'r0250:cash',
  calls: 'r0250:cashcalls',
  seat: 'r0250:cashSeat',
  draft: 'r0250:cashcallDraft',
  send: 'r0250:cashcallSend',
  cancel: 'r0250:cashcallCancel',
  atm: 'r0250:cashAtm',
  atmPick: 'r0250:cashAtmPick',
  atmRecord: 'r0250:cashAtmRecord',
  changed: 'r0250:cashChanged',
};

/**
 * The strings share the prefix 'r0250:' with `SCH`, where 'r0250:cashRules' also begins with
 * "cash". They differ only as whole strings, so a new one must be compared with both tables.
 * 'r0250:cash' is itself the beginning of several others, which is why a match on a prefix would
 * confuse them. `CSH.changed` is left out, as it tells of a change and answers no call.
 */
const cashBridge = {
  cash: CSH.cash,
  cashcalls: CSH.calls,
  cashSeat: CSH.seat,
  cashcallDraft: CSH.draft,
  cashcallSend: CSH.send,
  cashcallCancel: CSH.cancel,
  cashAtm: CSH.atm,
  cashAtmPick: CSH.atmPick,
  cashAtmRecord: CSH.atmRecord,
};

/** Provisioning. */
const PCH = {
  places: 'prov0250:places',
  placeSave: 'prov0250:placeSave',
  prefs: 'prov0250:prefs',
  prefsSave: 'prov0250:prefsSave',
  quotesAsk: 'prov0250:quotesAsk',
  quoteChoose: 'prov0250:quoteChoose',
  supplierSave: 'prov0250:supplierSave',
  counterparties: 'prov0250:counterparties',
  itemSave: 'prov0250:itemSave',
  markSent: 'prov0250:markSent',
  orderBills: 'prov0250:orderBills',
  importPick: 'prov0250:importPick',
  importRun: 'prov0250:importRun',
  people: 'prov0250:people',
  fromPrefs: 'prov0250:fromPrefs',
  count: 'prov0250:count',
};

/**
 * The keys shorten the prefix: `provPlaceSave` has the channel 'prov0250:placeSave'. A key built
 * from the string would therefore miss, and the channel has to be looked up through this table.
 */
const prov0250Bridge = {
  provPlaces: PCH.places,
  provPlaceSave: PCH.placeSave,
  provPrefs: PCH.prefs,
  provPrefsSave: PCH.prefsSave,
  provQuotesAsk: PCH.quotesAsk,
  provQuoteChoose: PCH.quoteChoose,
  provSupplierSave: PCH.supplierSave,
  provCounterparties: PCH.counterparties,
  provItemSave: PCH.itemSave,
  provMarkSent: PCH.markSent,
  provOrderBills: PCH.orderBills,
  provImportPick: PCH.importPick,
  provImportRun: PCH.importRun,
  provPeople: PCH.people,
  provFromPrefs: PCH.fromPrefs,
  provCount: PCH.count,
};

/** Maintenance, the owner report, the period lock and the fleet. */
const P3CH = {
  maint: 'p3:maint',
  priced: 'p3:priced',
  markDone: 'p3:maint-done',
  askQuotes: 'p3:maint-quotes',
  pickPhotos: 'p3:maint-photos',
  report: 'p3:report',
  reportFile: 'p3:report-file',
  reportSend: 'p3:report-send',
  exportRun: 'p3:export',
  lock: 'p3:lock',
  lockKnown: 'p3:lock-known',
  fleet: 'p3:fleet',
  setSave: 'p3:set-save',
  setPreview: 'p3:set-preview',
  setApply: 'p3:set-apply',
};

/**
 * Here neither side follows from the other. `p3MarkDone` has 'p3:maint-done', `p3PickPhotos` has
 * 'p3:maint-photos', and `p3Export` takes the member `exportRun`, whose string is 'p3:export'.
 * This table is spread last into `FAMILY_CHANNELS`, so its keys would win over equal ones from the
 * seven before it.
 */
const phase3Bridge = {
  p3Maint: P3CH.maint,
  p3Priced: P3CH.priced,
  p3MarkDone: P3CH.markDone,
  p3AskQuotes: P3CH.askQuotes,
  p3PickPhotos: P3CH.pickPhotos,
  p3Report: P3CH.report,
  p3ReportFile: P3CH.reportFile,
  p3ReportSend: P3CH.reportSend,
  p3Export: P3CH.exportRun,
  p3Lock: P3CH.lock,
  p3LockKnown: P3CH.lockKnown,
  p3Fleet: P3CH.fleet,
  p3SetSave: P3CH.setSave,
  p3SetPreview: P3CH.setPreview,
  p3SetApply: P3CH.setApply,
};

/** The channel of every family operation, by the operation's name. */
export const FAMILY_CHANNELS = {
  ...toPay0250Bridge,
  ...vesselBridge,
  ...r0250Bridge,
  ...invoicesBridge,
  ...budget0250Bridge,
  ...cashBridge,
  ...prov0250Bridge,
  ...phase3Bridge,
};
