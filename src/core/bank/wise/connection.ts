/** Wise Business. A person creates an API token in Wise and says which of its profiles the company is. */
import { clearConnectorSecrets } from '#core/store/secret-files';
import type { TransactionPage } from '#shared/bank-records';
import type { PaymentDraft } from '#shared/payment-draft';
import { joinPresent } from '#shared/text';
import { type JsonRecord, numberOrNull, text } from '#shared/values';
import { ApiConnector } from '../api-connector';
import { misconfigured } from '../api-connector/credentials';
import { WebbankError } from '../errors';
import type * as Bank from '../records';
import { WiseApi } from './api';
import { WiseBalances } from './balances';
import { rowsOfCard, WiseCards } from './balances/cards';
import { WiseLedger } from './ledger';
import { isCutShort, wiseSourcesLine } from './ledger/report';
import { WiseTransfers } from './ledger/transfers';
import { ledgerIdOf, PAY_TYPES, submitPayment } from './payments';
import { getPaymentQuote } from './payments/quotes';
import { cancelWaitingPayment, checkWaitingPayment, tracePayment } from './payments/waiting';
import { chooseProfile, describeProfile, getProfile, holderName, readProfiles } from './profiles';
import { paymentsMode, saveProfile, saveTypedToken, type WiseSecrets, wiseSecrets } from './secrets';

/**
 * Turns a missing token into an error a person can act on. Status, profile listing and
 * capabilities read the secrets directly instead, because they have an answer without one.
 */
function requireSecrets(mcId: number): WiseSecrets {
  const secrets = wiseSecrets(mcId);
  if (!secrets) throw misconfigured('Enter the Wise API token first.');
  return secrets;
}

/**
 * Joins the parts of the Wise integration behind the common connector interface. The parts share
 * one API object, and through it one record of rejected tokens, so a rejection met by any of them
 * shows in the status. What they read is cached per connection, which is why each change of token
 * or profile here ends in a reset.
 */
export class WiseConnector extends ApiConnector {
  readonly kind = 'wise';
  /**
   * Has to stay the first of these fields: initialisers run from top to bottom and the ones below
   * take it as an argument. The ledger likewise needs the balances and transfers before it.
   */
  readonly #api = new WiseApi();
  readonly #balances = new WiseBalances(this.#api);
  readonly #cards = new WiseCards(this.#api);
  readonly #transfers = new WiseTransfers(this.#api);
  readonly #ledger = new WiseLedger(this.#api, this.#balances, this.#transfers);
  protected readonly chain = this.#api.chain;

  async capabilities(mcId: number): Promise<Bank.BankCapabilities> {
    return {
      kind: this.kind,
      label: 'Wise Business',
      auth: 'token',
      cards: true,
      cardOps: false,
      attachments: false,
      transactionDetail: true,
      holderIdentity: true,
      fundingInstructions: true,
      paymentTypes: PAY_TYPES,
      paymentAuth: paymentsMode(mcId),
      environment: wiseSecrets(mcId)?.environment ?? null,
      beta: true,
    };
  }

  /**
   * Answers from stored secrets and memory without asking Wise. A connection without a token is
   * unconfigured, one without a profile needs a choice, and a rejected token overrides both the
   * connected state and the need to choose.
   */
  async status(mcId: number): Promise<Bank.ConnectorStatus> {
    const { kind } = this;
    const secrets = wiseSecrets(mcId);
    if (!secrets) {
      return { kind, configured: false, connected: false, environment: null, detail: null, expiresAt: null };
    }
    const { profileId, profileName, scaPrivateKeyPem } = secrets.wise;
    const isRejected = this.chain.isDead(mcId) !== null;
    return {
      kind,
      configured: true,
      setupByTolvik: secrets.source === 'setup',
      connected: profileId !== null && !isRejected,
      environment: secrets.environment,
      detail: isRejected
        ? 'Wise rejected the API token — create a new one and reconnect.'
        : this.#detail(mcId, secrets),
      expiresAt: null,
      needsProfileChoice: profileId === null && !isRejected,
      hasScaKey: scaPrivateKeyPem !== null,
      profileName,
      publicId: text(profileId) || null,
    };
  }

  #detail(mcId: number, { environment, wise }: WiseSecrets): string {
    if (wise.profileId === null) return 'Token accepted — choose which company this account is.';
    const report = this.#ledger.lastRefresh(mcId);
    // The warning about refusals is a forecast, so it is dropped once a refresh has shown what
    // Wise really allowed.
    const withoutKey = report ? 'no SCA key' : 'no SCA key (statements + payments may be refused)';
    return joinPresent([
      wise.profileName ? `Profile: ${wise.profileName}` : 'Token saved',
      environment,
      wise.scaPrivateKeyPem ? 'SCA key on file' : withoutKey,
      wiseSourcesLine(report, this.#cards.standing(mcId)),
    ]);
  }

  /**
   * Also forgets a refusal to list cards, so they are asked for again after a new sign-in.
   */
  #resetReads(mcId: number): void {
    for (const reads of [this.#balances, this.#cards, this.#ledger]) reads.reset(mcId);
  }

  /**
   * The caches are keyed by connection and not by profile; without the reset, the balances and
   * cards of the former profile would be shown under the new name.
   */
  #choose(mcId: number, profile: JsonRecord): void {
    saveProfile(mcId, { profileId: numberOrNull(profile.id), profileName: holderName(profile) });
    this.#resetReads(mcId);
  }

  /**
   * The order matters. Input that is refused throws before anything is reset, and the dead mark
   * has to go before the profiles are read, because while it stands no request is sent and the new
   * token would never be tried.
   */
  async configure(mcId: number, input: Bank.ConnectorInput): Promise<Bank.ConnectorStatus> {
    saveTypedToken(mcId, input);
    this.chain.clearDead(mcId);
    this.#resetReads(mcId);
    return this.authorize(mcId);
  }

  async authorize(mcId: number): Promise<Bank.ConnectorStatus> {
    requireSecrets(mcId);
    const profiles = await readProfiles(this.#api, mcId);
    if (profiles.length === 0) throw misconfigured('The token has no Wise profile — use a Business account token.');
    // The secrets are read again because they may have been cleared while Wise was answering. The
    // saved profile id goes along so that an earlier choice can be taken into account.
    const profile = chooseProfile(profiles, requireSecrets(mcId).wise.profileId);
    // Finding no clear choice is not an error: the status then asks the person to choose.
    if (profile) this.#choose(mcId, profile);
    return this.status(mcId);
  }

  override async listProfiles(mcId: number): Promise<Bank.BankProfile[]> {
    const secrets = wiseSecrets(mcId);
    if (!secrets) return [];
    // The current profile is marked by the secrets as they were before the request.
    return (await readProfiles(this.#api, mcId)).map((profile) => describeProfile(profile, secrets.wise.profileId));
  }

  override async useProfile(mcId: number, profileId: string): Promise<Bank.ConnectorStatus> {
    requireSecrets(mcId);
    // Wise's id is compared as text, so the number 7 matches the string "7". An unknown id throws
    // before anything is saved, which leaves the present profile untouched.
    const profile = (await readProfiles(this.#api, mcId)).find(({ id }) => text(id) === profileId);
    if (!profile) throw new WebbankError('That profile is not on this Wise token.', 404, 'CONFIG');
    this.#choose(mcId, profile);
    return this.status(mcId);
  }

  /** A token has no session to end. */
  logout(mcId: number): Promise<void> {
    return this.forget(mcId);
  }

  /**
   * Clears the dead mark as well, or a token entered later would inherit the rejection of this
   * one.
   */
  async forget(mcId: number): Promise<void> {
    clearConnectorSecrets(mcId);
    this.chain.clearDead(mcId);
    this.#resetReads(mcId);
  }

  /**
   * Tells what is known so far. A token revoked at Wise counts as logged in until a request meets
   * the rejection.
   */
  async isLoggedIn(mcId: number): Promise<boolean> {
    return (await this.status(mcId)).connected;
  }

  async sessionInfo(mcId: number): Promise<Bank.PortalSessionInfo> {
    return { hasToken: await this.isLoggedIn(mcId), expiresAt: null, secondsLeft: null };
  }

  /**
   * Makes a real request, unlike the login check. Any failure gives false, an outage as much as a
   * rejected token, so false alone does not mean the token is dead.
   */
  ping(mcId: number): Promise<boolean> {
    return readProfiles(this.#api, mcId).then(
      () => true,
      () => false,
    );
  }

  getProfile(mcId: number) {
    // Calls the imported function of the same name, not this method; the payment methods below do
    // likewise.
    return getProfile(this.#api, mcId);
  }

  protected fetchAccounts(mcId: number) {
    return this.#balances.fetchAccounts(mcId);
  }

  getFundingInstructions(mcId: number, accountNumber: string) {
    return this.#balances.getFundingInstructions(mcId, accountNumber);
  }

  override getCards(mcId: number) {
    return this.#cards.getCards(mcId);
  }

  override async getCardTransactions(
    mcId: number,
    cardId: Bank.BankId,
    params?: Bank.ListParams,
  ): Promise<TransactionPage> {
    // The cards are needed to translate the card id into the last four digits that payments carry.
    const cards = await this.getCards(mcId);
    // Filtered before it is cut into pages, so that a page holds this card's payments and not what
    // is left of a mixed one.
    return this.page(rowsOfCard(await this.liveWindow(mcId, params), cards, String(cardId)), params);
  }

  protected fetchTransactions(mcId: number, from: string, to: string) {
    return this.#ledger.fetchTransactions(mcId, { from, to });
  }

  protected override wasCutShort(mcId: number): boolean {
    const report = this.#ledger.lastRefresh(mcId);
    // Before the first refresh there is no report, and nothing counts as cut short.
    return report !== null && isCutShort(report);
  }

  override getPaymentQuote(mcId: number, draft: PaymentDraft) {
    return getPaymentQuote(this.#api, mcId, draft);
  }

  submitPayment(mcId: number, order: Bank.PaymentOrder) {
    return submitPayment(this.#api, this.#balances, mcId, order);
  }

  ledgerIdOf(mcId: number, draft: PaymentDraft, transferId: string) {
    return ledgerIdOf(this.#balances, mcId, draft, transferId);
  }

  tracePayment(mcId: number, payment: Bank.PaymentInDoubt) {
    return tracePayment(this.#api, this.#transfers, mcId, payment);
  }

  checkWaitingPayment(mcId: number, ref: string) {
    return checkWaitingPayment(this.#api, mcId, ref);
  }

  cancelWaitingPayment(mcId: number, ref: string) {
    return cancelWaitingPayment(this.#api, mcId, ref);
  }
}
